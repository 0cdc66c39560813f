// How densely a cloud covers a mesh, triangle by triangle. Each point belongs to the triangle nearest to it, however
// far; the value of a triangle is the number of its points per unit of area.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct MeshCloudDensity {
    struct Input {
        const PointCloud& Cloud;  // points that aren't finite don't count
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Each triangle gets a MeshCloudDensityExtraData; 0 if it has no area. The normals of the triangles are
        // updated, and the search octree is built.
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::int32_t {
        Success = 0,
        EmptyCloud = 1,
        EmptyMesh = 2,
        InternalError = 3,  // also when the user stops it; the values are as before
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
