// Cuts the triangles of a mesh along the lines where it crosses itself, so that these become chains of edges which both
// sheets share. The surface stays within two tolerances of what it was, and no crack opens. So a tolerance near the
// thickness of a part may flatten it. Triangles that lie on each other get the same pieces there.
//
//     const auto [found, code] = ComputeSelfIntersections::Compute({&mesh});
//     const auto [split, splitCode] = TrianglesSplit::Compute({&mesh, &found.Intersections, 1e-6});
//
// A point of a cut takes the first vertex that lies within the tolerance on each axis, or becomes a new one; corners of
// the triangles that meet are such points, too. Triangles with an area below the square of the tolerance take no cuts.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/meshhealing/ComputeSelfIntersections.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

struct TrianglesSplit {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;                                   // required; only read
        const std::vector<TriangleIntersection>* Intersections = nullptr;  // required; of its triangles
        double Tolerance = 1e-6;             // a length; it is raised to the rounding error of the coordinates
        bool KeepOverlappingChunks = false;  // else the result goes through SuppressDoubleChunk
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        // A copy. The pieces of a triangle have its texture and extra data, and the first one its index; but once
        // anything is cut, the old labels of healing are gone.
        kyl::Mesh Mesh;
    };
    enum class ExitCode : std::uint8_t {
        EmptyMesh = 0,
        EmptyIntersections = 1,  // the output shares the input mesh
        Success = 2,
        ErrorRemovingOverlappingChunks = 3,
        Error = 4,  // also after a stop, for triangles of another mesh, and when one can't be cut
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
