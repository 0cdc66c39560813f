// Does work on a mesh again until it does no harm, with fewer vertices to touch each time.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct RedoRules {
    double Reach = 0.0;  // how far the surface may move
    // What was there farther than the reach from the new surface is harm, too: flaps that are gone.
    bool KeepsSurface = false;
    // No closed piece may lose a third of it, gain half of it or turn inside out, as thin plates may within the reach.
    bool KeepsVolume = false;
    Thermometer* ProgressBar = nullptr;  // is led to its end
};

// Whether any two neighbours may lie on each other: a quick look. Where they do, triangles mostly cross, too.
bool MayHaveFolds(const MeshCore& mesh);

enum class RedoResult { Harmless, Harmful, Failed };

// For work that makes a new mesh from the former one, which it gives, or null to end in failure.
//
// Calls work(stays, progress), and looks for triangles that cross or lie on each other now, and didn't before, and for
// what else the rules call harm. If there is any, the work is done again, up to six times, with ever more vertices of
// the former mesh marked by their table indices: it mustn't touch these. At first none is, and where harm comes back,
// more are than elsewhere. The last mesh that it made is the result. Harmful if nothing helped.
RedoResult RedoWithoutHarm(
    const MeshCore& former, const RedoRules& rules,
    const std::function<const GPolyhedron*(const std::vector<bool>& stays, Thermometer* progress)>& work);

}  // namespace kyl::Algo::MeshHealing::Details
