/*
 * Marks the points whose normals lie close enough to a direction and then drops the others in one
 * go. Compute passes Run to RunAlgorithm, and Run checks its input before it touches the cloud. A
 * missing normal doesn't stop the filter: the point stays, and a flag changes the exit code at the
 * end.
 */
#include "kyl/algo/filter/CloudFilterByNormalDirection.h"

#include <atomic>
#include <cmath>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Filter {

using ExitCode = CloudFilterByNormalDirection::ExitCode;

namespace {

ExitCode Run(const CloudFilterByNormalDirection::Input& iParam, GCloud& cloud) {
    if (!iParam.Direction.IsValid()) return ExitCode::InvalidDirection;
    if (cloud.GetNumber() == 0) return ExitCode::EmptyCloud;
    DebugTool::Dump().Cloud("CloudFilterByNormalDirection_Cloud", cloud);

    const GVector3 direction = iParam.Direction.Normalized();
    // Cosines are compared instead of angles, so closer means larger: an angle of 1.0 gives 0.54,
    // and a normal 0.5 away has 0.88 and stays.
    const double leastCosine = std::cos(iParam.MaxAngle);
    std::atomic<bool> lacksNormals = false;
    const auto stays = [&](const GVector3& normal) {
        if (normal.equals(GVector3::NullVector)) {
            if (!lacksNormals) lacksNormals = true;  // reading alone leaves the cache line shared
            return true;
        }
        const double cosine = Dot(direction, normal);
        // Written as "not less", so a cosine that is not a number keeps its point.
        return !((iParam.SignedDirection ? cosine : std::abs(cosine)) < leastCosine);
    };

    ProgressStages progress(iParam.ProgressBar, {4, 1});
    const auto marks = MarkWhere(cloud, progress.Next(), stays, Data::Cloud::Component::ReadNormal);
    progress.Next();
    cloud.AutoCompactReset();
    KeepMarked(cloud, marks);
    return lacksNormals ? ExitCode::MissingNormals : ExitCode::Success;
}

}  // namespace

ExitCode CloudFilterByNormalDirection::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam.Cloud.Convert());
}

}  // namespace kyl::Algo::Filter
