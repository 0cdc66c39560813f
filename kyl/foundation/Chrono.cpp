/*
 * Adds up the time of laps and writes the sum to a logger. Starting or continuing marks the
 * beginning of a lap, and stopping adds the time since then. The scoped versions start in their
 * constructors and write in their destructors; the forcing one changes the log's options just for
 * that message and then puts the old values back.
 */
#include "kyl/foundation/Chrono.h"

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"
#include "kyl/platform/Exception.h"

namespace kyl::DebugTool {

using std::chrono::steady_clock;
using enum ConfigOptionsBase;
using kyl::Log::Verbosity;

void ChronoBase::Start(bool keepDuration, Verbosity level) {
    if (!keepDuration) m_Duration = {};
    Continue();
    // Must follow Continue, which sets the level to 4.
    m_Level = level;
}

void ChronoBase::Continue() {
    m_IsRunning = true;
    m_Level = Verbosity(4);
    m_Start = steady_clock::now();
}

void ChronoBase::Stop() {
    // Without this, a second stop would add the same lap again.
    if (!m_IsRunning) return;
    // Each lap is cut to whole milliseconds before it is added, so two laps of 1.6 ms give 2, not
    // 3.
    m_Duration += std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - m_Start);
    m_IsRunning = false;
}

void ChronoBase::Write(LoggerEmpty& logger, const std::string& line) const {
    const auto level = std::uint32_t(m_Level);
    if (level >= 1 && level <= 5) logger.Log(level <= 3 ? Verbosity(3) : Verbosity(4), line.c_str());
}

void ChronoBase::Log(LoggerEmpty& logger, const std::string& text) const {
    Write(logger, text + " Computation time:" + std::to_string(GetDuration()) + " ms");
}

void ChronoBase::Log(const std::string& text) const { Log(DebugToolsManager::GetInstance().Log(), text); }

void ChronoBase::StopAndLog(const std::string& text) {
    Stop();
    Log(text);
}

ScopeChronoAndLog::ScopeChronoAndLog(LoggerEmpty& logger, std::string name, Verbosity level)
    : m_Name(std::move(name)), m_Logger(&logger) {
    m_Chrono.Start(false, level);
    m_Chrono.Write(logger, m_Name + " computation started.");
}

ScopeChronoAndLog::~ScopeChronoAndLog() {
    if (!m_Logger) return;
    // An exception that left a destructor would end the program.
    try {
        m_Chrono.Stop();
        m_Chrono.Log(*m_Logger, m_Name);
    } catch (...) {
        HandleException();
    }
}

ScopeChronoAndForceLog::ScopeChronoAndForceLog(std::string name)
    : ScopeChronoAndLog(DebugToolsManager::GetInstance().Log(), std::move(name), Verbosity(4)) {}

ScopeChronoAndForceLog::~ScopeChronoAndForceLog() {
    try {
        // The base destructor runs after this one; the null logger keeps it from writing the
        // duration a second time.
        m_Logger = nullptr;
        m_Chrono.Stop();
        DebugToolsManager& manager = DebugToolsManager::GetInstance();
        ConfigurationEmpty& config = manager.Config();
        std::map<ConfigOptionsBase, ConfigValue> before;
        for (const auto option : {Log_Activate, Log_Level, Log_InFile}) before[option] = config.GetValue(option);

        config.Set({{Log_Activate, true}, {Log_Level, Verbosity(4)}, {Log_InFile, true}});
        m_Chrono.Log(manager.Log(), m_Name);
        if (before[Log_Activate] == ConfigValue(false)) manager.Log().Desactivate();  // a later one opens other outputs
        config.Set(before);
    } catch (...) {
        HandleException();
    }
}

}  // namespace kyl::DebugTool
