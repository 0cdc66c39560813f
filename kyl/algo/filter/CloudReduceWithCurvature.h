// Thins a cloud, and keeps more points where its surface bends. It is the thinning of ImproveCloud, without moving any
// point: isolated points go too, and the cloud gets normals and is compacted.
#pragma once

#include "kyl/algo/polish/cloud/ImproveCloud.h"

namespace kyl::Algo::Filter {

struct CloudReduceWithCurvature {
    struct Input {
        double SamplingDistance = 0.0;  // how far the kept points lie apart where the cloud is flat
        // The largest between the normals of a point and of those it stands for; not 0.
        Unit::Radian CompatibilityAngle = {};
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;
    };
    using ExitCode = Polish::ImproveCloud::ExitCode;
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Filter
