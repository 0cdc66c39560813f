// The points of a cloud whose normals lie near a direction, and the others. Points without a normal count as standing
// at a right angle to it.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct SeparateCloudWithPointsHavingSimilarNormal {
    struct Input {
        const GVector3& Direction;  // of length 1
        const PointCloud& Cloud;
        bool ConsiderOrientation = false;  // false: normals near the opposite direction are selected too
        double MaxAngle = 0.0;             // in radians; selected normals make a smaller one
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {  // clones, which aren't compacted
        PointCloud SelectedCloud;
        PointCloud RemainingCloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidDirection = 2,
        NegativeAngle = 3,
        SeparationFailed = 4,  // an exception, or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
