// The points of a cloud by their signed distance from a mesh, also those in hidden parts of the cloud. Both clouds get
// its parts.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct CloudSeparateWithMesh {
    struct Input {
        const Data::Cloud::PointCloud& InputCloud;
        const Data::Surface::Mesh& InputMesh;
        double MinDistance;  // of the points inside
        double MaxDistance;
        bool FillInsideCloud;
        bool FillOutsideCloud;
        bool IgnoreEdgeProjection = false;            // points whose foot lies on a border or a vertex are outside
        General::Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        Data::Cloud::PointCloud InsideCloud;  // empty, unless it is to be filled
        Data::Cloud::PointCloud OutsideCloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidInput = 1,  // an empty cloud, nothing to fill, or a mesh without triangles
        SelectionFailed = 2,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
