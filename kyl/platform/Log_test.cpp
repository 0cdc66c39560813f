/*
 * Tests logs by what they leave behind: the text in memory or the content of a file is compared as
 * a whole, so a missing, extra or changed line fails. Three tests build logs of their own; the
 * others share the application log, which a fixture sets up before each test and resets after it.
 */
#include "kyl/platform/Log.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <regex>
#include <thread>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Log {
namespace {

std::string ContentOf(const std::string& path) {
    std::ifstream stream(path);
    return {std::istreambuf_iterator<char>(stream), {}};
}

TEST(Log, TakesMessagesUpToItsLevelAsTheyStand) {
    LoggerExtended made(Verbosity::Warning);
    made.ToVariable(true, true);
    made.SetPattern("[%l] %v");
    // Moved after it was set up: output, pattern and level must come along.
    LoggerExtended log(std::move(made));
    log.Log(Verbosity::Error, "100% {} %s");
    log.Log(Verbosity::Progress, "too fine");
    // A level without a name works by its number: 7 lets a message of 7 through, and the line
    // shows the number.
    log.SetVerbosityLevel(Verbosity(7));
    log.Log(Verbosity(7), "free number");
    log.SetVerbosityLevelFormat([](Verbosity level) {
        return level == Verbosity::Error ? std::optional<std::string>("Workflow") : std::nullopt;
    });
    log.Log(Verbosity::Error, "named");
    log.Log(Verbosity::Warning, "usual");
    EXPECT_EQ(log.GetLogVariable(), "[error] 100% {} %s\n[7] free number\n[Workflow] named\n[warning] usual\n");
    log.ClearLogVariable();
    EXPECT_EQ(log.GetLogVariable(), "");
}

TEST(Log, ReopenedFilesKeepWhatTheyHad) {
    const Testing::TempFolder folder;
    const std::string path = folder / "a.log";
    LoggerExtended log(Verbosity::Error);
    EXPECT_FALSE(log.ToFile(folder / "missing/a.log", true, false));
    for (const char* text : {"one", "two"}) {
        EXPECT_TRUE(log.ToFile(path, true, false));
        log.Log(Verbosity::Error, text);
    }
    const std::string start = R"(\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] \[tid:\d+\] \[error\] )";
    // Read while the log is still open, so each line must have reached the file when Log returned.
    EXPECT_TRUE(std::regex_match(ContentOf(path), std::regex(start + "one\n" + start + "two\n"))) << ContentOf(path);
}

TEST(Log, LinesOfSeveralThreadsStayWhole) {
    LoggerExtended log(Verbosity::Error);
    log.ToVariable(true);
    log.SetPattern("%v");
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 250; ++i) log.Log(Verbosity::Error, "a whole line");
        });
    for (std::thread& thread : threads) thread.join();
    // All lines are equal, so the order of the threads doesn't matter: 4 times 250 calls give 1000
    // lines.
    std::string expected;
    for (int i = 0; i < 1000; ++i) expected += "a whole line\n";
    EXPECT_EQ(log.GetLogVariable(), expected);
}

class ApplicationLogTest : public testing::Test {
protected:
    // Each test compares the whole text, so turning the variable off and on again has to leave it
    // empty.
    void SetUp() override { ApplicationLog().ToVariable(true), ApplicationLog().SetPattern("%l: %v"); }
    void TearDown() override {
        ApplicationLog().ToVariable(false);
        ApplicationLog().SetPattern("[%l] %v");
    }
};

TEST_F(ApplicationLogTest, BracesTakeValues) {
    // The double nearest to 2.55 lies slightly below it, so one decimal gives 2.5.
    Error("{} of {:.1f}%", "part", 2.55);
    Warn("a lone { without values");
    // One value for two places: the text is logged unformatted, and nothing is thrown.
    Warn("{} and {}", 1);
    Debug("not at the usual level");
    EXPECT_EQ(ApplicationLog().GetLogVariable(),
              "error: part of 2.5%\nwarning: a lone { without values\nwarning: {} and {}\n");
}

TEST_F(ApplicationLogTest, HandledExceptionsAreReportedAndStayInFlight) {
    const auto handle = [](const auto& exception) {
        try {
            try {
                throw exception;
            } catch (...) {
                HandleException();
                // Passes on what HandleException left in flight; any other type would escape the
                // outer catch and fail the test.
                throw;
            }
        } catch (const std::decay_t<decltype(exception)>&) {
        }
    };
    handle(Exception::E_Exception("lost {}"));
    handle(Exception::TopologyError());
    handle(5);
    handle(Exception::E_Escape());  // a wanted stop
    HandleException();              // nothing in flight
    EXPECT_EQ(ApplicationLog().GetLogVariable(),
              "error: kyl::Exception::E_Exception: lost {}\nerror: kyl::Exception::TopologyError\nerror: int\n");
}

}  // namespace
}  // namespace kyl::Log
