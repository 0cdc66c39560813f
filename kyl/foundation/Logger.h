// The log of a debug-tools manager: messages of the algorithms, for developers.
//
//     LoggerEmpty& log = DebugToolsManager::GetInstance().Log();
//     log.Log(kyl::Log::Verbosity::Progress, "Separate sharp edges");
//     log.LogFormatted(kyl::Log::Verbosity::Detail, "{} edges of {} are sharp", sharpCount, edgeCount);
//
// Levels: 1 failures, 2 warnings, 3 steps, 4 details. Messages may come from several threads; each line stays whole.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "kyl/Fwd.h"
#include "kyl/platform/Log.h"

namespace kyl::DebugTool {

class ConfigurationEmpty;
class DebugToolsManager;

// In force while the log is off: a message costs a virtual call that does nothing.
class LoggerEmpty : public AllocatedObject {
public:
    LoggerEmpty() = default;
    virtual ~LoggerEmpty() = default;
    LoggerEmpty(const LoggerEmpty&) = delete;
    LoggerEmpty& operator=(const LoggerEmpty&) = delete;

    virtual void SetVerbosityLevel(kyl::Log::Verbosity) {}
    virtual std::string GetLogVariableContent();  // what was logged in memory
    virtual void ResetLogVariableContent();
    virtual bool IsActivated() { return false; }
    virtual void Activate() {}
    virtual void Desactivate();  // also closes the outputs; the next activation opens them anew
    virtual void LogHeader() {}
    virtual kyl::Log::Verbosity LogLevel() { return {}; }
    virtual bool IsLogInConsole() { return false; }
    virtual bool IsLogInFile() { return false; }
    virtual IO::FilePath LogFilePath();
    virtual bool IsLogInVariable() { return false; }
    virtual void Log(kyl::Log::Verbosity, const char* /*text*/) {}

    // Each "{}" takes a value. Nothing is formatted while the log is off.
    template <class... Args>
    void LogFormatted(kyl::Log::Verbosity level, std::string_view format, const Args&... args) {
        if (IsActivated()) Log(level, General::KylStringUtils::FormatBraces(format, args...).c_str());
    }

protected:
    virtual void _CreateOutputDirIfNecessary() {}

    std::string m_Prefix;  // of every line, and then the indentation
    unsigned m_IndentationWidth = 3;
    unsigned m_IndentationLevel = 0;
    std::unique_ptr<kyl::Log::LoggerExtended> m_Output;  // null while closed
    std::recursive_mutex m_Mutex;                        // guards the output
};

// The working log. Its first message opens what the configuration asks for: console, file, memory.
class Logger : public LoggerEmpty {
public:
    void SetDebugToolIfNeeded(DebugToolsManager* manager);  // whose configuration counts; the first one stays

    void SetVerbosityLevel(kyl::Log::Verbosity level) override;
    bool IsActivated() override;
    void Activate() override;
    void Desactivate() override;
    void LogHeader() override;
    kyl::Log::Verbosity LogLevel() override;
    bool IsLogInConsole() override;
    bool IsLogInFile() override;
    IO::FilePath LogFilePath() override;
    bool IsLogInVariable() override;
    void Log(kyl::Log::Verbosity level, const char* text) override;

protected:
    void _CreateOutputDirIfNecessary() override;

private:
    void Open();

    DebugToolsManager* m_Manager = nullptr;
    std::atomic<bool> m_IsOpen{false};
    std::atomic<kyl::Log::Verbosity> m_Level{};  // of the output, so that dropped messages take no lock
};

}  // namespace kyl::DebugTool
