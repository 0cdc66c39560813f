// How well a mesh fits a cloud, triangle by triangle. Each point belongs to the triangle nearest to it, however far;
// the value of a triangle is the root mean square of the distances of its points.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct MeshCloudRMSE {
    struct Input {
        const PointCloud& Cloud;  // points that aren't finite don't count
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Each triangle gets a MeshCloudRMSEExtraData. One without points keeps the value that it had, 0 at first.
        // The normals are updated, and the search octree is built.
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
