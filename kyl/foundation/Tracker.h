// The trail of a run: which algorithms were called, with which parameters, and what milestones they report.
// Algorithms write their calls with KYL_TRACE of Algorithm.h.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "kyl/Fwd.h"
#include "kyl/platform/Memory.h"

namespace kyl::Log {
class LoggerExtended;
}

namespace kyl::DebugTool {

class DebugToolsManager;

// A message is written when its level is at most the configured one.
enum class ETrackerVerbosity : std::uint32_t { Nothing = 0, Workflow = 1, Algo = 2, Second = 3, Util = 4, Low = 5 };

// In force while the tracker is off.
class TrackerEmpty : public AllocatedObject {
public:
    TrackerEmpty();
    virtual ~TrackerEmpty();
    TrackerEmpty(const TrackerEmpty&) = delete;
    TrackerEmpty& operator=(const TrackerEmpty&) = delete;

    virtual void SetVerbosityLevel(ETrackerVerbosity) {}
    // The format is printf's: pass texts from elsewhere as arguments of "%s".
    [[gnu::format(printf, 3, 4)]] virtual void Track(ETrackerVerbosity, const char* /*format*/, ...) {}
    virtual bool IsActivated() { return false; }
    virtual void Activate() {}
    virtual void Desactivate();  // also closes the outputs; the next activation opens them anew
    virtual void TrackHeader() {}
    virtual ETrackerVerbosity TrackerLevel() { return {}; }
    virtual bool IsTrackerInConsole() { return false; }
    virtual bool IsTrackerInFile() { return false; }
    virtual IO::FilePath TrackerFilePath();

protected:
    virtual void _CreateOutputDirIfNecessary() {}

    std::string m_Prefix;                                // of every line
    std::unique_ptr<kyl::Log::LoggerExtended> m_Output;  // null while closed
    std::recursive_mutex m_Mutex;                        // guards the output
};

// The working tracker. Its first message opens what the configuration asks for: console, file.
class TrackerFull : public TrackerEmpty {
public:
    void SetDebugToolIfNeeded(DebugToolsManager* manager);  // whose configuration counts; the first one stays

    void SetVerbosityLevel(ETrackerVerbosity level) override;
    [[gnu::format(printf, 3, 4)]] void Track(ETrackerVerbosity level, const char* format, ...) override;
    bool IsActivated() override;
    void Activate() override;
    void Desactivate() override;
    void TrackHeader() override;
    ETrackerVerbosity TrackerLevel() override;
    bool IsTrackerInConsole() override;
    bool IsTrackerInFile() override;
    IO::FilePath TrackerFilePath() override;

protected:
    void _CreateOutputDirIfNecessary() override;

private:
    void Open();

    DebugToolsManager* m_Manager = nullptr;
};

}  // namespace kyl::DebugTool
