// A first plane is fitted to the points around the seeds, grows through the octree (PlaneGrowth.h), and in the end
// drops the points that it has moved away from. One clone of the cloud holds the selection of each stage in its bits.
#include "kyl/algo/extraction/shape/ExtractPlaneFromCloud.h"

#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/algo/extraction/shape/PlaneGrowth.h"
#include "kyl/algo/extraction/shape/SeedNeighbourhood.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Extraction {
namespace {

using ExtractPlaneFromCloud_Internal_Helpers::PlaneHelpers;
using Input = ExtractPlaneFromCloud::Input;
using Output = ExtractPlaneFromCloud::Output;
using ExitCode = ExtractPlaneFromCloud::ExitCode;

constexpr double ProgressSteps = 42;  // a guess: the number of fronts isn't known before

// ComputeNew and ComputeOld hand the same bits to their fits. Each forced part adds its own bit;
// with nothing forced the value is 0 and the fit is free to choose both point and normal.
unsigned FitFlagsOf(const Input& iParam) {
    return (iParam.ForcedPoint ? GCloud::PlaneFit::KeepPoint : 0u) |
           (iParam.ForcedNormal ? GCloud::PlaneFit::KeepNormal : 0u);
}

// The selection is empty again afterwards.
std::optional<PlaneHelpers> FitSeedPlane(const Input& iParam, GCloud& selection, General::ThermProgress& progress) {
    const double radius = SelectSeedNeighbourhood(iParam.Cloud, iParam.SeedPoints, selection, &progress);
    const double reach = ReachFromSeeds(iParam.Cloud, iParam.SeedPoints, radius);
    DebugTool::Dump().Cloud("SeedCloud", selection);
    // The normal must have unit length, because ComputeNew takes the dot product with it as a
    // distance: with a forced (0, 0, 3) left as it is, a point 0.002 off the plane would count as
    // 0.006. Both limits are squares, so a radius of 0.1 gives a seed limit of 0.04, which is a
    // distance of 0.2.
    PlaneHelpers plane{.Point = iParam.ForcedPoint.value_or(GPointDouble()),
                       .Normal = iParam.ForcedNormal.value_or(GVector3()).Normalized(),
                       .Tolerance = ToleranceOrAccuracy(iParam.ExtractionTolerance),
                       .SquaredSeedDistance = 4.0 * radius * radius,
                       .SquaredConnectionDistance = reach * reach,
                       .IsNormalFixed = iParam.ForcedNormal.has_value(),
                       .IsPointFixed = iParam.ForcedPoint.has_value()};
    // Point and normal go in as well as out: a forced one must be in place before the call, since
    // the flags only tell the fit to keep it.
    const int failed = BestPlaneOf(selection, plane.Point, plane.Normal, {.Flags = FitFlagsOf(iParam)});
    // On this way out the bits stay set, but ComputeNew then returns and drops the clone with
    // them.
    if (failed || !plane.Normal.IsValid()) return {};
    if (plane.IsPointFixed && !plane.IsNormalFixed) {
        // With the seeds' own normal, a plane through a point far from them would pass beside them.
        Matrix3x3 axes;
        selection.GetInertiaOrientation(axes, &plane.Point, nullptr, nullptr);
        plane.Normal = axes.Row(2);
    }
    // The growth works on the same clone, so the points of the seed fit must not stay selected as
    // if it had taken them.
    selection.ResetBits(false);
    progress.Progress(progress.GetStep(), ProgressMode::Increment);
    return plane;
}

// If even one point lacks a scanning direction the answer is false, and the normal stays as
// fitted. A normal of (0, 0, -1) with an average direction of (0, 0, 1) gives -1 and has to turn;
// one at a right angle gives 0 and stays.
bool FacesAwayFromScanner(const GVector3& normal, const PointCloud& points) {
    return points.IsScanningDirectionDefinedOnAllPoints() &&
           Dot(normal, CloudToolbox::GetAverageScanningDirection(points)) < 0.0;
}

Result<Output, ExitCode> ComputeNew(const Input& iParam) {
    const GCloud& cloud = iParam.Cloud.Convert();
    DebugTool::Dump().Cloud("ExtractPlaneFromCloud_Cloud", cloud);
    if (cloud.GetNumber() < 3) return {{}, ExitCode::NotEnoughPoints};
    if (iParam.SeedPoints.empty()) return {{}, ExitCode::PlaneNotFound};
    const auto* const octree = cloud.GetOctree(true);
    if (!octree) return {{}, ExitCode::ExtractionFailed};

    General::ThermProgress progress(iParam.ProgressBar, ProgressSteps);
    PointCloud close = EmptySelectionOf(cloud);
    // This refers to the content of close, so whatever is selected through it shows in close too,
    // while the bits of the input stay as they are.
    GCloud& selection = close.Convert();
    const std::optional<PlaneHelpers> seedPlane = FitSeedPlane(iParam, selection, progress);
    if (!seedPlane) return {{}, ExitCode::PlaneNotFound};

    ExtractPlaneFromCloud_Internal engine(*octree, selection, *seedPlane);
    if (iParam.MaxAngleWithPointNormal) engine.CosMaxAngle = std::cos(iParam.MaxAngleWithPointNormal->Value);
    engine.Extract(iParam.SeedPoints, &progress);
    const PlaneHelpers& plane = engine.CurrentPlane;
    if (!plane.Normal.IsValid()) return {{}, ExitCode::PlaneNotFound};

    // The heights are signed, because a later turn of the normal needs the smallest as well as the
    // largest.
    const Deviations heights = KeepWithin(selection, plane.Tolerance,
                                          [&](const GPointDouble& p) { return Dot(p - plane.Point, plane.Normal); });
    if (heights.Count == 0) return {{}, ExitCode::PlaneNotFound};

    const bool turns = FacesAwayFromScanner(plane.Normal, close);
    Output output;
    output.Plane.Init(plane.Point, turns ? -plane.Normal : plane.Normal);
    // Turning the normal changes the sign of every height: with heights from -0.003 to 0.002 the
    // largest becomes 0.003. The root mean square is the same either way.
    output.MaxDistance = turns ? -heights.Min : heights.Max;
    output.RmsDistance = heights.GetRootMeanSquare();
    if (iParam.FillFarCloud) {
        output.FarCloud = iParam.Cloud.Clone();
        output.FarCloud.Convert() -= selection;
        output.FarCloud.Convert().AutoCompact();
    }
    if (iParam.FillCloseCloud) {
        // The turned plane is used here, so that the stored values have the same signs as
        // MaxDistance.
        if (iParam.StoreDistancesInCloseCloud) StoreDeviations(selection, output.Plane);
        output.CloseCloud = close;
    }
    return {std::move(output), ExitCode::Success};
}

Result<Output, ExitCode> ComputeOld(const Input& iParam) {
    // The table takes pointers to points that aren't const, hence the copy. The vector must not
    // change its size until ExtractPlane has returned.
    std::vector<GPointDouble> seedPoints = iParam.SeedPoints;
    Collection::TableSimpleOf<GPointDouble> seeds;
    for (GPointDouble& seed : seedPoints) seeds.Add(&seed);
    GPointDouble point = iParam.ForcedPoint.value_or(GPointDouble());
    GVector3 normal = iParam.ForcedNormal.value_or(GVector3());
    const double leastCosine = iParam.MaxAngleWithPointNormal ? std::cos(iParam.MaxAngleWithPointNormal->Value) : 0.0;

    Output output;
    PointCloud cloud = iParam.Cloud;
    const int result = cloud.Convert().ExtractPlane(
        iParam.ExtractionTolerance, seeds, FitFlagsOf(iParam), point, normal, output.MaxDistance, output.RmsDistance,
        iParam.FillCloseCloud ? &output.CloseCloud : nullptr, nullptr, iParam.ProgressBar, nullptr,
        iParam.FillFarCloud ? &output.FarCloud : nullptr, leastCosine);
    if (result != GCloud::ExtractResult::Done) return {{}, ExitCode::ExtractionFailed};
    output.Plane.Init(point, normal);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractPlaneFromCloud::Compute(const Input& iParam) {
    if (iParam.UseOldVersion) return ComputeOld(iParam);
    KYL_TRACE(iParam.Cloud, iParam.SeedPoints, iParam.ExtractionTolerance, iParam.FillCloseCloud, iParam.FillFarCloud,
              iParam.ForcedPoint, iParam.ForcedNormal, iParam.MaxAngleWithPointNormal);
    return RunAlgorithm(ExitCode::ExtractionFailed, ComputeNew, iParam);
}

}  // namespace kyl::Algo::Extraction
