// The older smoothing as the library itself calls it: what isn't usual stands by name.
#pragma once

#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"

namespace kyl::Algo::Polish {

struct OldSmoothing {
    unsigned Iterations = 1;
    double AlongNormals = 0.0;  // moves vertices along their normals only, and at most so far; 0 lets them move freely
    int FlipBudget = -1;        // below 0 no edge is flipped
    double ParallelTolerance = 0.0;
    Thermometer* Progress = nullptr;
};

// Splits no edge, and doesn't look for crossings: its callers judge their work as a whole. Gives the codes of
// OldMeshSmoothing.
inline unsigned SmoothOldWay(Data::Surface::GPolyhedron& mesh, const OldSmoothing& how) {
    enum : int { Freely = 1, AlongNormals = 2 };
    const MeshHealing::Details::HarmGuard judgedByCaller(mesh);
    constexpr double WholeWay = 1.0;
    constexpr double LowAngle = 61.0, HighAngle = 60.0;  // no angle lies between
    return OldMeshSmoothing(mesh, WholeWay, how.Iterations, how.AlongNormals > 0.0 ? AlongNormals : Freely,
                            how.AlongNormals, how.FlipBudget, how.ParallelTolerance, how.Progress, LowAngle, HighAngle);
}

}  // namespace kyl::Algo::Polish
