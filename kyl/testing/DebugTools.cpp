/*
 * Switches the library's log and tracker on for the life of an object and returns what they wrote,
 * stripped of all that changes from run to run. Prepare has to come first, since it adds the
 * manager that the constructor then configures. Both outputs pass through LevelsAndMessages and
 * then Messages, which also drops the header and the levels.
 */
#include "kyl/testing/DebugTools.h"

#include <fstream>
#include <sstream>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Tracker.h"

namespace kyl::Testing {
namespace {

using namespace DebugTool;
using enum ConfigOptionsBase;

// Dropped by count, whatever they contain.
constexpr std::size_t HeaderLines = 3;

std::string Messages(const std::string& log) {
    std::string messages;
    std::istringstream stream(LevelsAndMessages(log));
    std::string line;
    // "[Info] done" becomes "done"; a line that doesn't start with a bracket is kept whole.
    for (std::size_t i = 0; std::getline(stream, line); ++i)
        if (i >= HeaderLines) messages += (line.starts_with("[") ? line.substr(line.find("] ") + 2) : line) + "\n";
    return messages;
}

}  // namespace

std::string LevelsAndMessages(const std::string& log) {
    std::string messages;
    std::istringstream stream(log);
    for (std::string line; std::getline(stream, line);) {
        const std::size_t thread = line.find("[tid:");  // the further lines of a message have none
        // The + 2 skips "] " and keeps the next bracket: "[tid:7] [Info] done" becomes "[Info]
        // done".
        messages += (thread == std::string::npos ? line : line.substr(line.find("] [", thread) + 2)) + "\n";
    }
    return messages;
}

void DebugToolsOn::Prepare() {
    kyl::Log::LoggerExtended& log = kyl::Log::ApplicationLog();
    const kyl::Log::Verbosity level = log.GetVerbosityLevel();
    log.SetVerbosityLevel(kyl::Log::Verbosity::Nothing);  // there is no configuration file, and none is missed
    DebugToolsMemoryManager::GetInstance().AddInstance(0, std::make_unique<DebugToolsManager>("SDK", true));
    // Restored only now, so that creating the manager stays silent.
    log.SetVerbosityLevel(level);
}

DebugToolsOn::DebugToolsOn() {
    DebugToolsManager::GetInstance().Config().Set({{Folder_OutputBaseDirectory, IO::FilePath(m_Folder.Path())},
                                                   {Folder_CreateSpecificSubfolder, false},
                                                   {Log_Activate, true},
                                                   {Log_Level, kyl::Log::Verbosity::Detail},
                                                   {Log_InVariable, true},
                                                   {Tracker_Activate, true},
                                                   {Tracker_Level, ETrackerVerbosity::Low},
                                                   {Tracker_InFile, true}});
}

DebugToolsOn::~DebugToolsOn() {
    DebugToolsManager& tools = DebugToolsManager::GetInstance();
    // The tools stop before m_Folder, a member, is destroyed after this body.
    tools.Log().Desactivate();
    tools.Tracker().Desactivate();
    tools.Config().Define({});
    tools.Config().UpdateTools();
}

std::string DebugToolsOn::Log() const {
    return Messages(DebugToolsManager::GetInstance().Log().GetLogVariableContent());
}

std::string DebugToolsOn::Trail() const {
    std::ifstream stream(DebugToolsManager::GetInstance().Config().TrackerFilePath().ToUtf8());
    return Messages({std::istreambuf_iterator<char>(stream), {}});
}

}  // namespace kyl::Testing
