// The points of a cloud whose normals point to an axis, such as those on the wall of a bore, and the others. Points on
// the axis, and those without a normal, count as standing at a right angle to the way there.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

struct SeparateCloudWithPointsHavingNormalPointingToPosition {
    struct Input {
        const GVector3& Direction;  // of the axis, of length 1
        GPointDouble Position;      // on the axis
        const PointCloud& Cloud;
        bool ConsiderOrientation = false;  // false: those that point away from the axis are selected too
        double MaxAngle = 0.0;             // in radians; selected points make a smaller one with the way to the axis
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
        InvalidPosition = 4,
        SeparationFailed = 5,  // an exception, or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The same by the scanning directions. SeparationFailed also when some points have none.
struct SeparateCloudWithPointsHavingScanDirPointingToPosition {
    using Input = SeparateCloudWithPointsHavingNormalPointingToPosition::Input;
    using Output = SeparateCloudWithPointsHavingNormalPointingToPosition::Output;
    using ExitCode = SeparateCloudWithPointsHavingNormalPointingToPosition::ExitCode;
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
