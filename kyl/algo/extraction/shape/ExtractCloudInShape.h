// Cut a cloud in two by a cylinder or a ball. Points on the surface are inside. Both parts are clones of the cloud: no
// point is copied. The octree is built if it is missing.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction::ExtractCloud_Internal_Helpers {

struct CloudParts {
    PointCloud InsideCloud;
    PointCloud OutsideCloud;
};
enum class CutExitCode : std::uint32_t {
    Success = 0,
    NotCut = 1,  // the cloud is empty, or was found to lie all on one side: the output tells which
    ExceptionRaised = 2,
};

struct ExtractCloudInCylinder {
    struct Input {
        const PointCloud& InputCloud;
        const GPointDouble& AxisStart;
        const GPointDouble& AxisEnd;  // where the two are the same, the cylinder is a ball
        double Radius = 0.0;
    };
    using Output = CloudParts;
    using ExitCode = CutExitCode;
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);

    // For callers that want one part only; the other is null. Gives GCloud::SelectedPoints, and catches nothing.
    static int Select(const Input& iParam, PointCloud* inside, PointCloud* outside);
};

struct ExtractCloudInSphere {
    struct Input {
        const PointCloud& InputCloud;
        const GPointDouble& Center;
        double Radius = 0.0;
    };
    using Output = CloudParts;
    using ExitCode = CutExitCode;
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);

    static int Select(const Input& iParam, PointCloud* inside, PointCloud* outside);  // as above
};

}  // namespace kyl::Algo::Extraction::ExtractCloud_Internal_Helpers
