// The measure is that of FloorFlatnessInternal.cpp; here its heights become the values of a cloud.
#include "kyl/algo/analysis/CloudFloorFlatness.h"

#include "kyl/algo/analysis/FloorFlatness_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Analysis {

using namespace Data::Cloud;
using ExitCode = CloudFloorFlatness::ExitCode;

namespace {

constexpr float RangeMargin = 1e-5f;  // of its width: the extremes stay inside, however they are rounded

void Store(const Details::Flatness& flatness, GCloud& cloud) {
    const auto [min, max] = flatness.Range.OrZero();
    // Heights from -0.02 to 0.03 get a margin of 5e-7 at each end.
    const float margin = (max - min) * RangeMargin, lower = min - margin, upper = max + margin;
    // Must be asked before SetValueType changes the type.
    const bool hasColors = cloud.GetType() == GCloud::RgbColor || cloud.GetType() == GCloud::Intensity;
    SetValueType(cloud, hasColors ? GCloud::Intensity : GCloud::FloatValue, {.Min = lower, .Max = upper});
    // Lower and upper are equal only when the range has no width, since the margin is then 0 as
    // well.
    if (lower == upper) flatness.Range.OrZero().GiveTo(cloud);  // SetType takes 0 to 0 for no range at all

    // The heights are in the order in which Run copied the points, so one step per point keeps
    // both together. Both branches must take that step.
    auto height = flatness.Heights.begin();
    for (auto& value : CloudRange(cloud, Component::WriteUntypedColor())) {
        if (hasColors)
            value.SetCompressedValue(*height++, lower, upper);
        else
            value.SetValueFloat(*height++);
    }
}

ExitCode Run(const CloudFloorFlatness::Input& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudFloorFlatness", cloud);
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (!cloud.HasSpaceTree()) return ExitCode::NoSearchTree;
    // Written as a negation so that NaN is turned down, too.
    if (!(iParam.RulerLength > 0.0)) return ExitCode::InvalidRulerLength;

    // The measuring works on a copy of the points. Nothing is written to the cloud until it has
    // succeeded, so a stop or a failure there leaves the old values alone.
    std::vector<GPointDouble> points;
    points.reserve(cloud.GetPointCount());
    for (const GPointDouble& p : std::as_const(cloud)) points.push_back(p);
    const auto flatness =
        Details::MeasureFlatness(points, iParam.RulerLength, Details::Rim::Inside, iParam.ProgressBar);
    if (!flatness) return ExitCode::InvalidRulerLength;

    Store(*flatness, cloud.Convert());
    cloud.Convert().Compact(/*force=*/true);
    cloud.Convert().AutoCompactReset();
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudFloorFlatness::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.RulerLength, iParam.ProgressBar, ioParam.Cloud);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Analysis
