// Each tool has an empty form that does nothing and a full one. Switching a tool on or off exchanges the two, so that
// code which uses it never has to ask.
#include "kyl/foundation/DebugToolsManager.h"

#include <algorithm>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/Tracker.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Process.h"

namespace kyl::DebugTool {

using Data::Primitive::VertexBase;

// Defined here because the header only declares some of the tool types, and make_unique needs them
// complete. Members are initialized in the order of their declaration, so empty exists before
// current points to it. Each holder starts with the tool that does nothing.
template <class Empty, class Full>
DebugToolsManager::Holder<Empty, Full>::Holder()
    : empty(std::make_unique<Empty>()), full(std::make_unique<Full>()), current(empty.get()) {}
// Deleting through unique_ptr needs the complete types too, so this can't move to the header as it
// stands.
template <class Empty, class Full>
DebugToolsManager::Holder<Empty, Full>::~Holder() = default;

// Looks the manager up without the lock first, so that the usual call doesn't wait. If there is
// none, it looks again under the type's mutex, since another thread may have added one in between;
// without the second look two managers could be made for one type.
DebugToolsManager& DebugToolsManager::GetInstance(DebugToolType type) {
    DebugToolsManagerBase* manager = DebugToolsMemoryManager::_GetSubInstance(type);
    if (!manager) {
        std::lock_guard lock(DebugToolsMemoryManager::GetMutex(type));
        manager = DebugToolsMemoryManager::_GetSubInstance(type);
        if (!manager) {
            DebugToolsMemoryManager& registry = DebugToolsMemoryManager::GetInstance();
            auto made = std::make_unique<DebugToolsManager>(GetDebugToolName(type), registry.AreDebugToolsEnabled());
            made->Config().UpdateTools();  // before other threads can find it
            // Taken before the move, which leaves made empty.
            manager = made.get();
            registry.AddInstance(type, std::move(made));
        }
    }
    // The registry knows only the base class. The cast holds as long as what is registered under a
    // type is a DebugToolsManager.
    return static_cast<DebugToolsManager&>(*manager);
}

// A disabled manager keeps its empty configuration, and the full one is neither tied to it nor
// told to read a file. For an enabled one the manager is set before UpdateConfig, so that the
// configuration already knows whose tools it speaks to.
DebugToolsManager::DebugToolsManager(const std::string& name, bool enabled) : m_IsEnabled(enabled) {
    if (!enabled) return;
    ActivateConfig(true);
    m_Config.full->SetDebugTool(this);
    m_Config.full->UpdateConfig(name);
}

DebugToolsManager::~DebugToolsManager() = default;

bool DebugToolsManager::GetStackInclusionFilterInformation(unsigned& depth, std::string& includeFunction,
                                                           std::string& parameters) {
    return Config().GetStackInclusionFilterInformation(depth, includeFunction, parameters);
}

bool DebugToolsManager::GetStackExclusionFilterInformation(std::string& excludeFunction) {
    return Config().GetStackExclusionFilterInformation(excludeFunction);
}

// Switching off is always allowed; switching on is silently ignored when the manager is disabled.
void DebugToolsManager::ActivateConfig(bool on) {
    if (!on || m_IsEnabled) m_Config.Switch(on);
}

void DebugToolsManager::ActivateDump(bool on) {
    if (on && !m_IsEnabled) return;
    // The full tool gets its manager before it comes into force. A DumpFull without one counts as
    // not activated and writes nothing through Object.
    m_Dump.full->SetDebugToolIfNeeded(this);
    m_Dump.Switch(on);
}

void DebugToolsManager::ActivateLog(bool on) {
    if (on && !m_IsEnabled) return;
    m_Log.full->SetDebugToolIfNeeded(this);
    // Only the pointer changes and both forms live on, so a reference taken from Log() earlier
    // stays valid but still leads to the former tool.
    m_Log.Switch(on);
}

void DebugToolsManager::ActivateTracker(bool on) {
    if (on && !m_IsEnabled) return;
    m_Tracker.full->SetDebugToolIfNeeded(this);
    m_Tracker.Switch(on);
}

// Sets the base directory to folder and puts the former one back when the result dies; with "/a"
// set and "/b" given, output goes to "/b" in between. The result holds a pointer to the manager's
// configuration, so it must not outlive the manager.
ScopeRestoreValue<IO::FilePath> DebugToolsManager::SetTemporaryFolderToDump(const IO::FilePath& folder) {
    constexpr auto option = ConfigOptionsBase::Folder_OutputBaseDirectory;
    auto* config = dynamic_cast<Configuration*>(&Config());
    // The first lambda refers to locals and may run only before this function returns; the second
    // copies the pointer, as it is needed later. With the empty configuration that pointer is
    // null, and the last argument, false, has to keep the second lambda from being called.
    return ScopeRestoreValue<IO::FilePath>(
        [&] { return config ? std::get<IO::FilePath>(config->GetValue(option)) : folder; },
        [config](const IO::FilePath& path) { config->Set(option, path); }, folder, config != nullptr);
}

void DebugToolsManager::Break() const { BreakIntoDebugger(); }

void DebugToolsManager::BreakAtPosition(const GPointDouble& p, const GPointDouble& q) const {
    if (IsAtPosition(p, q.x, q.y, q.z)) Break();
}
void DebugToolsManager::BreakAtPosition(const GPointDouble& p, double x, double y, double z) const {
    if (IsAtPosition(p, x, y, z)) Break();
}
void DebugToolsManager::BreakAtVertex(const VertexBase& v, double x, double y, double z) const {
    if (IsAtVertex(v, x, y, z)) Break();
}
void DebugToolsManager::BreakAtVertexIndex(const VertexBase& v, unsigned index) const {
    if (IsAtVertexIndex(v, index)) Break();
}
void DebugToolsManager::BreakAtTriangle(const Triangle& t, const GPointDouble& a, const GPointDouble& b,
                                        const GPointDouble& c) const {
    if (IsAtTriangle(t, a, b, c)) Break();
}
void DebugToolsManager::BreakAtTriangleEdge(const Triangle& t, const GPointDouble& a, const GPointDouble& b) const {
    if (IsAtTriangleEdge(t, a, b)) Break();
}
void DebugToolsManager::BreakAtTriangleIndex(const Triangle& t, unsigned index) const {
    if (IsAtTriangleIndex(t, index)) Break();
}

// Compares squares, which spares the root. The bound itself is excluded. If the accuracy were
// 0.001, an offset of (0.0006, 0, 0.0006) would give 0.00000072, below 0.000001, and the points
// would coincide.
bool DebugToolsManager::IsAtPosition(const GPointDouble& p, double x, double y, double z) const {
    const double dx = p.x - x, dy = p.y - y, dz = p.z - z;
    return dx * dx + dy * dy + dz * dz < Math::Utility::s_AbsoluteAccuracySquare;
}

bool DebugToolsManager::IsAtVertex(const VertexBase& v, double x, double y, double z) const {
    return IsAtPosition(v.Position, x, y, z);
}

bool DebugToolsManager::IsAtVertexIndex(const VertexBase& v, unsigned index) const { return v.TableIndex == index; }

bool DebugToolsManager::IsAtTriangle(const Triangle& t, const GPointDouble& a, const GPointDouble& b,
                                     const GPointDouble& c) const {
    // For corners A, B, C and the points a, a, b: A takes the first a, B takes b, and C finds only
    // the second a, so the answer is false. Without crossing points out, a repeated point could
    // serve two corners.
    const GPointDouble* open[] = {&a, &b, &c};  // each corner takes one of them
    for (int corner = 0; corner < 3; ++corner) {
        const auto match = std::ranges::find_if(
            open, [&](const GPointDouble* p) { return p && IsAtVertex(*t.Vertex[corner], p->x, p->y, p->z); });
        if (match == std::end(open)) return false;
        *match = nullptr;
    }
    return true;
}

// The first corner at a decides, and b is then sought at the two others; for i = 2 these are
// corners 0 and 1. The corner at a isn't tried for b, so an edge from a to a is refused in a
// triangle with distinct corners.
bool DebugToolsManager::IsAtTriangleEdge(const Triangle& t, const GPointDouble& a, const GPointDouble& b) const {
    for (int i = 0; i < 3; ++i) {
        if (!IsAtVertex(*t.Vertex[i], a.x, a.y, a.z)) continue;
        return IsAtVertex(*t.Vertex[(i + 1) % 3], b.x, b.y, b.z) || IsAtVertex(*t.Vertex[(i + 2) % 3], b.x, b.y, b.z);
    }
    return false;
}

bool DebugToolsManager::IsAtTriangleIndex(const Triangle& t, unsigned index) const { return t.TableIndex == index; }

}  // namespace kyl::DebugTool
