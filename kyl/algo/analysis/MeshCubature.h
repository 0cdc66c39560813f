// The volumes between two surfaces, such as two surveys of one site: what was heaped up, and what was dug out.
//
//     const auto [volumes, code] = MeshCubature::Compute({.MeshA = before, .MeshB = after, .Direction = {0, 0, 1}});
//
// Both are taken as heights along the direction, and only their common footprint counts. There the volumes are exact,
// however the triangles of the two lie. One mesh may overhang, or be closed, if the other one does neither.
//
// Noise counts on both sides, also where nothing has changed: per area up to 0.4 times the noise of the difference of
// the heights above, and as much below. What is sure is the difference of the two volumes. So mesh noisy surveys
// smoothly, or cut out the area that has changed.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Analysis {

struct MeshCubature {
    struct Input {
        const Mesh& MeshA;
        const Mesh& MeshB;
        // Of any length; for terrain take {0, 0, 1}. Null: one is sought that all triangles face, and an axis of the
        // coordinates where only that covers both meshes. It is then not said which side is above.
        GVector3 Direction = {};
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {                // never negative
        double VolumeAbove = 0.0;  // where B lies on that side of A to which the direction points
        double VolumeBelow = 0.0;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoFreeBorder = 3,  // the mesh that the other one is measured against is closed
        // Also when the user stops it, without a direction that can be used, and for a vertex that isn't finite.
        UnexpectedError = 4,
        // With these two the volumes are given all the same.
        // The footprints differ. Or the borders have the same length and number of points, but lie apart: two surveys
        // on one grid get this, and their volumes are whole.
        PartialResult = 5,
        InconsistentOrientation = 6,  // both meshes overhang, so the volumes are doubtful
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
