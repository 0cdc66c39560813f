// The way to the debug tools: log, tracker, dumps and chronometer of the library's own tools, or of a run's own ones.
//
//     DebugToolsManager::GetInstance().Log().Log(kyl::Log::Verbosity::Detail, "No normal");
//
// Each tool stands there twice, once working and once doing nothing; the configuration chooses. A manager that isn't
// enabled never shows a working one.
#pragma once

#include <memory>
#include <string>

#include "kyl/foundation/Chrono.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/Logger.h"
#include "kyl/Fwd.h"
#include "kyl/platform/DebugRegistry.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Primitive {
struct VertexBase;
}  // namespace kyl::Data::Primitive

namespace kyl::DebugTool {

class Configuration;
class ConfigurationEmpty;
class TrackerEmpty;
class TrackerFull;

class DebugToolsManager : public DebugToolsManagerBase {
public:
    // The manager of a type, made on first use; safe from any thread.
    static DebugToolsManager& GetInstance(DebugToolType type = 0);

    DebugToolsManager(const std::string& name, bool enabled);  // for those who keep one of their own
    ~DebugToolsManager() override;

    bool GetStackInclusionFilterInformation(unsigned& depth, std::string& includeFunction,
                                            std::string& parameters) override;
    bool GetStackExclusionFilterInformation(std::string& excludeFunction) override;

    // The tools in force.
    ConfigurationEmpty& Config() { return *m_Config.current; }
    const ConfigurationEmpty& Config() const { return *m_Config.current; }
    DumpEmpty& Dump() { return *m_Dump.current; }
    const DumpEmpty& Dump() const { return *m_Dump.current; }
    LoggerEmpty& Log() { return *m_Log.current; }
    const LoggerEmpty& Log() const { return *m_Log.current; }
    TrackerEmpty& Tracker() { return *m_Tracker.current; }
    const TrackerEmpty& Tracker() const { return *m_Tracker.current; }
    ChronoBase& Chrono() { return m_Chrono; }

    // Which of the two tools is in force. The configuration's options don't change with it: set those to switch a tool
    // on for good.
    void ActivateConfig(bool on);
    void ActivateDump(bool on);
    void ActivateLog(bool on);
    void ActivateTracker(bool on);
    void DeactivateDump() { ActivateDump(false); }
    void DeactivateLog() { ActivateLog(false); }
    void DeactivateTracker() { ActivateTracker(false); }

    // Outputs go below another folder while the result lives.
    [[nodiscard]] ScopeRestoreValue<IO::FilePath> SetTemporaryFolderToDump(const IO::FilePath& folder);

    // For code under investigation: each stops in an attached debugger when its test is true.
    void Break() const;
    void BreakAtPosition(const Math::Algebra::GPointDouble& p, const Math::Algebra::GPointDouble& q) const;
    void BreakAtPosition(const Math::Algebra::GPointDouble& p, double x, double y, double z) const;
    void BreakAtVertex(const Data::Primitive::VertexBase& v, double x, double y, double z) const;
    void BreakAtVertexIndex(const Data::Primitive::VertexBase& v, unsigned index) const;
    void BreakAtTriangle(const Data::Primitive::Triangle& t, const Math::Algebra::GPointDouble& a,
                         const Math::Algebra::GPointDouble& b, const Math::Algebra::GPointDouble& c) const;
    void BreakAtTriangleEdge(const Data::Primitive::Triangle& t, const Math::Algebra::GPointDouble& a,
                             const Math::Algebra::GPointDouble& b) const;
    void BreakAtTriangleIndex(const Data::Primitive::Triangle& t, unsigned index) const;

    // Points coincide when they are closer than the absolute accuracy.
    bool IsAtPosition(const Math::Algebra::GPointDouble& p, double x, double y, double z) const;
    bool IsAtVertex(const Data::Primitive::VertexBase& v, double x, double y, double z) const;
    bool IsAtVertexIndex(const Data::Primitive::VertexBase& v, unsigned index) const;
    bool IsAtTriangle(const Data::Primitive::Triangle& t, const Math::Algebra::GPointDouble& a,
                      const Math::Algebra::GPointDouble& b, const Math::Algebra::GPointDouble& c) const;  // any order
    bool IsAtTriangleEdge(const Data::Primitive::Triangle& t, const Math::Algebra::GPointDouble& a,
                          const Math::Algebra::GPointDouble& b) const;  // either direction
    bool IsAtTriangleIndex(const Data::Primitive::Triangle& t, unsigned index) const;

private:
    template <class Empty, class Full>
    struct Holder {
        std::unique_ptr<Empty> empty;
        std::unique_ptr<Full> full;
        Empty* current;

        Holder();
        ~Holder();
        void Switch(bool toFull) { current = toFull ? full.get() : empty.get(); }
    };

    const bool m_IsEnabled;
    Holder<DumpEmpty, DumpFull> m_Dump;
    Holder<ConfigurationEmpty, Configuration> m_Config;
    Holder<LoggerEmpty, Logger> m_Log;
    Holder<TrackerEmpty, TrackerFull> m_Tracker;
    ChronoBase m_Chrono;
};

}  // namespace kyl::DebugTool
