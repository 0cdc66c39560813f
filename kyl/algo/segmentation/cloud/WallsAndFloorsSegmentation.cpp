/*
 * Labels points by the cosine between their normal and the upward direction, in parallel and in
 * place. Compute wraps Run, which checks the input, turns both angles into cosines once, and then
 * visits normal and label of each point together.
 */
#include "kyl/algo/segmentation/cloud/WallsAndFloorsSegmentation.h"

#include <cmath>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Segmentation {

using ExitCode = WallsAndFloorsSegmentation::ExitCode;

namespace {

ExitCode Run(const WallsAndFloorsSegmentation::Input& iParam, PointCloud& cloud) {
    namespace Component = Data::Cloud::Component;
    using enum Data::ExtraData::SegmentationGroup;
    DebugTool::Dump().Cloud("WallsAndFloorsSegmentation_Cloud", cloud);
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (iParam.WallDeviationAngle < 0.0 || iParam.FloorDeviationAngle < 0.0) return ExitCode::NegativeAngle;
    if (!iParam.Normal.IsValid()) return ExitCode::InvalidNormal;

    // Asked once for the whole cloud: a single point without a scanning direction turns ceilings
    // off for all. Normals that point straight down then keep their old label.
    const bool areNormalsOriented = cloud.IsScanningDirectionDefinedOnAllPoints();
    const double wallCosine = std::cos(iParam.WallDeviationAngle), floorCosine = std::cos(iParam.FloorDeviationAngle);
    const auto label = [&](const auto& point) {
        const auto& [normal, group] = point;
        if (!normal.IsValid()) return;
        const double cosine = Dot(normal, iParam.Normal);
        // Larger angles have smaller cosines, hence the "less than" for walls. With 1.2 and 0.2
        // radians the limits are about 0.36 and 0.98, so a slope of 45 degrees, at 0.71, gets no
        // label. Where the ranges overlap, Wall wins, being tested first.
        if (std::abs(cosine) < wallCosine) {
            group = Wall;
        } else if (areNormalsOriented && -cosine > floorCosine) {
            group = Ceiling;
        } else if (cosine > floorCosine) {
            group = Floor;
        }
    };
    // Assigning to group in the lambda writes to the cloud through this range.
    const Data::Cloud::CloudRange points(cloud, Component::ReadNormal,
                                         Component::WriteExtraData<Data::ExtraData::CloudSegmentationExtraData>());
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(points), label,
                                            iParam.ProgressBar);
    return ExitCode::Success;
}

}  // namespace

ExitCode WallsAndFloorsSegmentation::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.CloudToSegment, iParam.Normal, iParam.WallDeviationAngle, iParam.FloorDeviationAngle,
              iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.CloudToSegment);
}

}  // namespace kyl::Algo::Segmentation
