// The older smoothing as the library itself calls it.
#pragma once

#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"

namespace kyl::Algo::Polish {

// Splits no edge, and doesn't look for crossings: its callers judge their work as a whole. Gives the codes of
// OldMeshSmoothing.
inline unsigned SmoothOldWay(Data::Surface::GPolyhedron& mesh, unsigned iterations, Thermometer* progress = nullptr) {
    const MeshHealing::Details::HarmGuard judgedByCaller(mesh);
    constexpr double WholeWay = 1.0, NoLimit = 0.0;
    constexpr int Freely = 1, NoFlips = -1;
    constexpr double LowAngle = 61.0, HighAngle = 60.0;  // no angle lies between
    return OldMeshSmoothing(mesh, WholeWay, iterations, Freely, NoLimit, NoFlips, 0.0, progress, LowAngle, HighAngle);
}

}  // namespace kyl::Algo::Polish
