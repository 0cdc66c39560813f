/*
 * Opens the log at its first message and filters messages by level before they reach the output.
 * The manager's configuration decides whether the log is on, how much it takes and where it goes;
 * it is read when the log opens. One recursive mutex guards the output, while atomic copies of its
 * state let dropped messages pass without locking.
 */
#include "kyl/foundation/Logger.h"

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::DebugTool {

using kyl::Log::LoggerExtended;
using kyl::Log::Verbosity;

std::string LoggerEmpty::GetLogVariableContent() {
    std::lock_guard lock(m_Mutex);
    return m_Output ? m_Output->GetLogVariable() : std::string();
}

void LoggerEmpty::ResetLogVariableContent() {
    std::lock_guard lock(m_Mutex);
    if (m_Output) m_Output->ClearLogVariable();
}

void LoggerEmpty::Desactivate() {
    std::lock_guard lock(m_Mutex);
    m_Output.reset();
}

IO::FilePath LoggerEmpty::LogFilePath() { return {}; }

void Logger::SetDebugToolIfNeeded(DebugToolsManager* manager) {
    if (!m_Manager) m_Manager = manager;
}

void Logger::SetVerbosityLevel(Verbosity level) {
    std::lock_guard lock(m_Mutex);
    // While closed this has no effect, as Open takes the level from the configuration.
    if (!m_Output) return;
    m_Output->SetVerbosityLevel(level);
    m_Level = level;
}

bool Logger::IsActivated() { return m_Manager && m_Manager->Config().IsLogActivated(); }

void Logger::Activate() {
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Log_Activate, true);
}

void Logger::Desactivate() {
    // Switched off first, so that a message arriving after the output is dropped doesn't open it
    // again.
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Log_Activate, false);
    std::lock_guard lock(m_Mutex);
    m_IsOpen = false;
    // Takes the mutex a second time, which works because it is recursive.
    LoggerEmpty::Desactivate();
}

void Logger::LogHeader() {
    Log(Verbosity::Progress, "===============");
    LogFormatted(Verbosity::Progress, "Log for {}", m_Manager ? m_Manager->Config().GetDebugToolName() : "");
    Log(Verbosity::Progress, "===============");
}

Verbosity Logger::LogLevel() { return m_Manager ? m_Manager->Config().LogLevel() : Verbosity(); }
bool Logger::IsLogInConsole() { return m_Manager && m_Manager->Config().IsLogInConsole(); }
bool Logger::IsLogInFile() { return m_Manager && m_Manager->Config().IsLogInFile(); }
bool Logger::IsLogInVariable() { return m_Manager && m_Manager->Config().IsLogInVariable(); }
IO::FilePath Logger::LogFilePath() { return m_Manager ? m_Manager->Config().LogFilePath() : IO::FilePath(); }

void Logger::_CreateOutputDirIfNecessary() {
    if (m_Manager) m_Manager->Config().CreateOutputDirIfNecessary();
}

void Logger::Log(Verbosity level, const char* text) {
    if (!m_IsOpen) Open();
    // Higher levels are finer: with the level at 3, a message of level 4 is dropped here.
    if (!m_IsOpen || level > m_Level) return;
    std::lock_guard lock(m_Mutex);
    // Asked again under the lock, as another thread may have closed the output since. The blanks
    // stand between prefix and text: level 2 at width 3 gives six.
    if (m_Output) m_Output->Log(level, m_Prefix + std::string(m_IndentationLevel * m_IndentationWidth, ' ') + text);
}

void Logger::Open() {
    std::lock_guard lock(m_Mutex);
    // Several threads may get here with their first message; those that waited for the lock find
    // the output made and leave.
    if (!IsActivated() || m_Output) return;
    m_Level = LogLevel();
    m_Output = std::make_unique<LoggerExtended>(m_Level);
    m_Output->ToConsole(IsLogInConsole());
    m_Output->ToVariable(IsLogInVariable());
    m_Output->SetPattern("[%Y-%m-%d %T.%e] [tid:%t] [%l] %v");
    // The configuration logs here when the folder can't be created: the other outputs are ready for that message.
    m_IsOpen = true;
    if (IsLogInFile()) {
        // Comes before ToFile, which needs the folder.
        _CreateOutputDirIfNecessary();
        m_Output->ToFile(IO::FilePathToAnsiOrUtf8String(LogFilePath()), true, false);
    }
    // Last, so that the header reaches the file too. It goes through Log, which locks again and
    // needs m_IsOpen to be set.
    LogHeader();
}

}  // namespace kyl::DebugTool
