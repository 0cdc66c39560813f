// How well a cloud bears out each triangle of a mesh, from 0 to 1: it finds the triangles that were made up, across
// holes or between walls.
//
// The value is 1 - gap / spacing, and at least 0. The gap is the median distance from places on the triangle to the
// cloud; the spacing is the median distance from the points over the triangle to their 32nd nearest point. A triangle
// gets 0 when no point lies over it, or when the cloud's normals at its corners are more than 75 degrees apart. So the
// triangles should be no smaller than the distances between the points.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct ComputeTrianglesCoherency {
    struct Input {
        const PointCloud& Cloud;  // its normals are used if it has some; it gets none
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Each triangle gets a MeshTriangleCoherency, and perhaps a fresh compressed normal.
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        EmptyMesh = 2,
        UnexpectedError = 3,  // also when the user stops it; some triangles may have their new values
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
