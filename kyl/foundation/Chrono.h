// Stopwatches that write into the debug log.
//
//     const ScopeChronoAndLog timed(DebugToolsManager::GetInstance().Log(), "Region growing", Verbosity::Progress);
//
// Levels 1 to 3 appear in the log as 3, levels 4 and 5 as 4; other levels are not written.
#pragma once

#include <chrono>
#include <string>

#include "kyl/platform/Log.h"

namespace kyl::DebugTool {

class LoggerEmpty;

class ChronoBase {
public:
    void Start(bool keepDuration, kyl::Log::Verbosity level);
    void Continue();  // starts a lap whose time is added; at level 4
    void Stop();      // only does something while running

    long long GetDuration() const { return m_Duration.count(); }  // of the finished laps, in milliseconds

    // Writes the duration; doesn't stop. Without a logger: the log of the library's own tools.
    void Log(LoggerEmpty& logger, const std::string& text) const;
    void Log(const std::string& text) const;
    void StopAndLog(const std::string& text);

private:
    friend class ScopeChronoAndLog;
    void Write(LoggerEmpty& logger, const std::string& line) const;

    bool m_IsRunning = false;
    kyl::Log::Verbosity m_Level{4};
    std::chrono::milliseconds m_Duration{0};
    std::chrono::steady_clock::time_point m_Start;
};

// Logs its start, and its duration when it ends. The logger outlives it.
class ScopeChronoAndLog {
public:
    ScopeChronoAndLog(LoggerEmpty& logger, std::string name, kyl::Log::Verbosity level);
    ~ScopeChronoAndLog();
    ScopeChronoAndLog(const ScopeChronoAndLog&) = delete;
    ScopeChronoAndLog& operator=(const ScopeChronoAndLog&) = delete;

protected:
    std::string m_Name;
    ChronoBase m_Chrono;
    LoggerEmpty* m_Logger;  // null: the duration is written already
};

// On the log of the library's own tools. If that log is off, it is switched on for the duration, into its file.
class ScopeChronoAndForceLog : public ScopeChronoAndLog {
public:
    explicit ScopeChronoAndForceLog(std::string name = {});
    ~ScopeChronoAndForceLog();
};

}  // namespace kyl::DebugTool
