/*
 * Runs the stopwatches over short real sleeps and looks at their sums and messages. Sleeps may
 * take longer than asked, so durations are compared with lower bounds, and messages with patterns
 * that leave the number open. The last test reads the log's file, after the scope that writes to
 * it has ended.
 */
#include "kyl/foundation/Chrono.h"

#include <gtest/gtest.h>

#include <fstream>
#include <regex>
#include <thread>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/testing/DebugTools.h"

namespace kyl::DebugTool {
namespace {

using enum ConfigOptionsBase;
using kyl::Log::Verbosity;

// sleep_for waits at least this long, so a lap around it counts at least 2 even after being cut to
// whole milliseconds.
void Wait() { std::this_thread::sleep_for(std::chrono::milliseconds(2)); }

TEST(Chrono, AddsItsLaps) {
    ChronoBase chrono;
    Wait();
    chrono.Stop();
    EXPECT_EQ(chrono.GetDuration(), 0);  // never started
    chrono.Start(false, Verbosity::Progress);
    Wait();
    chrono.Stop();
    const long long first = chrono.GetDuration();
    EXPECT_GE(first, 2);
    Wait();
    chrono.Continue();
    EXPECT_EQ(chrono.GetDuration(), first);  // the pause doesn't count
    Wait();
    chrono.Stop();
    EXPECT_GE(chrono.GetDuration(), first + 2);
    chrono.Start(true, Verbosity::Progress);
    // The first argument keeps the old sum; the lap that has just begun isn't in it yet.
    EXPECT_GE(chrono.GetDuration(), first + 2);
    chrono.Start(false, Verbosity::Progress);
    EXPECT_EQ(chrono.GetDuration(), 0);
}

TEST(Chrono, LevelsOfItsMessages) {
    // The index is the level: 0 and 6 write nothing, 1 to 3 appear as progress, 4 and 5 as detail.
    const char* const levels[] = {"", "progress", "progress", "progress", "detail", "detail", ""};
    for (unsigned level = 0; level < std::size(levels); ++level) {
        SCOPED_TRACE(level);
        const Testing::DebugToolsOn tools;
        LoggerEmpty& log = DebugToolsManager::GetInstance().Log();
        // This message is discarded by the next line, so the content compared below comes from the
        // stopwatch alone.
        log.Log(Verbosity::Error, "opened");
        log.ResetLogVariableContent();
        { const ScopeChronoAndLog timed(log, "Growing", Verbosity(level)); }
        const std::string name = levels[level];
        const std::string expected = name.empty() ? ""
                                                  : "\\[" + name + "\\] Growing computation started.\n\\[" + name +
                                                        "\\] Growing Computation time:\\d+ ms\n";
        const std::string found = Testing::LevelsAndMessages(log.GetLogVariableContent());
        // regex_match covers the whole text, so an empty pattern accepts only an empty log.
        EXPECT_TRUE(std::regex_match(found, std::regex(expected))) << found;
    }
}

TEST(Chrono, ForcesItsDurationIntoALogThatIsOff) {
    const Testing::DebugToolsOn tools;
    DebugToolsManager& manager = DebugToolsManager::GetInstance();
    manager.Log().Desactivate();
    manager.Config().Set(Log_Level, Verbosity::Warning);
    {
        const ScopeChronoAndForceLog timed("Whole run");
        Wait();
    }
    std::ifstream stream(manager.Config().LogFilePath().ToUtf8());
    const std::string found{std::istreambuf_iterator<char>(stream), {}};
    // The first digit may not be 0, which shows that the sleep was measured, and the $ demands
    // that nothing follows the message.
    EXPECT_TRUE(std::regex_search(found, std::regex("Whole run Computation time:[1-9]\\d* ms\n$"))) << found;
    EXPECT_FALSE(manager.Config().IsLogActivated() || manager.Config().IsLogInFile());
    EXPECT_FALSE(manager.Log().IsActivated());
    EXPECT_EQ(manager.Config().LogLevel(), Verbosity::Warning);
}

}  // namespace
}  // namespace kyl::DebugTool
