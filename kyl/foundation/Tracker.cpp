// Writes the course of an algorithm into a file or to the console. The output is opened with the first line, so that a
// tracker which says nothing leaves no file.
#include "kyl/foundation/Tracker.h"

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::DebugTool {
namespace {

using kyl::Log::LoggerExtended;
using kyl::Log::Verbosity;

// The texts are all eight characters wide, which keeps the lines of a log aligned. Levels without
// a text give nullopt.
std::optional<std::string> LevelText(Verbosity level) {
    switch (ETrackerVerbosity(level)) {
        case ETrackerVerbosity::Workflow:
            return "Workflow";
        case ETrackerVerbosity::Algo:
            return "  Algo  ";
        case ETrackerVerbosity::Second:
            return " Second ";
        case ETrackerVerbosity::Util:
            return "  Util  ";
        case ETrackerVerbosity::Low:
            return "  Low   ";
        default:
            return {};
    }
}

}  // namespace

TrackerEmpty::TrackerEmpty() = default;
TrackerEmpty::~TrackerEmpty() = default;

void TrackerEmpty::Desactivate() {
    std::lock_guard lock(m_Mutex);
    m_Output.reset();
}

IO::FilePath TrackerEmpty::TrackerFilePath() { return {}; }

void TrackerFull::SetDebugToolIfNeeded(DebugToolsManager* manager) {
    // The first manager stays; later calls change nothing.
    if (!m_Manager) m_Manager = manager;
}

void TrackerFull::SetVerbosityLevel(ETrackerVerbosity level) {
    std::lock_guard lock(m_Mutex);
    // Before the first line there is no output to change, and Open takes the level from the
    // configuration.
    if (m_Output) m_Output->SetVerbosityLevel(Verbosity(level));
}

void TrackerFull::Track(ETrackerVerbosity level, const char* format, ...) {
    std::lock_guard lock(m_Mutex);
    // Open writes the header through Track while the lock is held, so m_Mutex must let its owner
    // lock it again. By then m_Output is set, which keeps the inner call from opening it once
    // more.
    if (!m_Output) Open();
    // An output that is already open stays so when the configuration switches tracking off, but it
    // gets no lines.
    if (!m_Output || !IsActivated()) return;
    std::va_list args;
    va_start(args, format);
    const std::string text = General::KylStringUtils::FormatStringV(format, args);
    va_end(args);
    // The prefix is added after formatting, so a percent sign in it isn't read as a format.
    m_Output->Log(Verbosity(level), m_Prefix + text);
}

bool TrackerFull::IsActivated() { return m_Manager && m_Manager->Config().IsTrackerActivated(); }

void TrackerFull::Activate() {
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Tracker_Activate, true);
}

void TrackerFull::Desactivate() {
    // The switch comes first: if the output were closed before it, another thread's Track could
    // open it again in between.
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Tracker_Activate, false);
    TrackerEmpty::Desactivate();
}

void TrackerFull::TrackHeader() {
    if (!m_Manager) return;
    Track(ETrackerVerbosity::Workflow, "====================");
    Track(ETrackerVerbosity::Workflow, "Tracking for %s", m_Manager->Config().GetDebugToolName().c_str());
    Track(ETrackerVerbosity::Workflow, "====================");
}

ETrackerVerbosity TrackerFull::TrackerLevel() {
    return m_Manager ? m_Manager->Config().TrackerLevel() : ETrackerVerbosity();
}
bool TrackerFull::IsTrackerInConsole() { return m_Manager && m_Manager->Config().IsTrackerInConsole(); }
bool TrackerFull::IsTrackerInFile() { return m_Manager && m_Manager->Config().IsTrackerInFile(); }
IO::FilePath TrackerFull::TrackerFilePath() {
    return m_Manager ? m_Manager->Config().TrackerFilePath() : IO::FilePath();
}

void TrackerFull::_CreateOutputDirIfNecessary() {
    if (m_Manager) m_Manager->Config().CreateOutputDirIfNecessary();
}

// Leaves m_Output empty while tracking is off, so the next call of Track tries again.
void TrackerFull::Open() {
    if (!IsActivated()) return;
    m_Output = std::make_unique<LoggerExtended>(Verbosity(TrackerLevel()));
    m_Output->ToConsole(IsTrackerInConsole());
    if (IsTrackerInFile()) {
        _CreateOutputDirIfNecessary();
        m_Output->ToFile(IO::FilePathToAnsiOrUtf8String(TrackerFilePath()), true, false);
    }
    // The level texts and the pattern must be set before the header is written, because its lines
    // already use them.
    m_Output->SetVerbosityLevelFormat(LevelText);
    m_Output->SetPattern("[%Y-%m-%d %T.%e] [tid:%t] [%l] %v");
    TrackHeader();
}

}  // namespace kyl::DebugTool
