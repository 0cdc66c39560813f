// The plane around the pick is cut out and laid flat; TargetSearch.cpp finds the cross there.
#include "kyl/algo/surveying/ExtractTargetCenter.h"

#include "kyl/algo/surveying/TargetPlane.h"
#include "kyl/algo/surveying/TargetSearch_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Dump.h"
#include "kyl/platform/Factory.h"

namespace kyl::Algo::Surveying {
namespace {

using ExitCode = ExtractTargetCenter::ExitCode;

// In diameters of the target.
constexpr double Reach = 2.0, PlaneTolerance = 0.25, EdgeTolerance = 0.05;

bool HasIntensities(const PointCloud& cloud, int typeId) {
    return General::IFactory::GetInstance().IsKnown(typeId) &&
           Data::ExtraData::Details::GetCloudExtraDataConversionPolicy<float>(typeId) &&
           cloud.IsExtraDataDefinedOnAllPoints(typeId);
}

Result<ExtractTargetCenter::Output, ExitCode> ExtractTargetCenterOnPlane(const ExtractTargetCenter::Input& iParam) {
    const double diameter = iParam.TargetDiameter;
    PointCloud near(iParam.Cloud.Convert().GetClone());
    GPointDouble average;
    // Written so that a diameter of NaN fails too. The clone is narrowed to the points around the
    // pick, within 0.3 for a diameter of 0.15, and the caller's cloud stays whole.
    if (!(diameter > 0.0) ||
        iParam.Cloud.Convert().GetPointAvr(iParam.Point, Reach * diameter, average, &near.Convert()) == 0)
        return {{}, ExitCode::TargetNotFound};
    near.Convert().Compact(true);  // else each window would cost a bit for every point of the scan

    // For a diameter of 0.15 the tolerance is 0.0375 here, and 0.0075 for the edges further down.
    std::optional<PointCloud> plane = ExtractBestPlaneCloud(near, iParam.Point, PlaneTolerance * diameter);
    if (!plane || plane->IsEmpty()) return {{}, ExitCode::TargetNotFound};
    const Matrix3x4 toPlane = ComputeTransformationMatrixFromWorldToPlane(*plane);
    plane->Transform(toPlane);
    DebugTool::Dump().Cloud("ExtractTargetCenter_PlanarCloud", *plane);

    // The cloud now lies in the plane's own coordinates, so the pick has to go through the same
    // matrix.
    std::optional<ExtractTargetCenter::Output> target = Details::FindTargetCenterInPlanarCloud(
        diameter, EdgeTolerance * diameter, toPlane * iParam.Point, iParam.IntensityPid, *plane);
    if (!target) return {{}, ExitCode::TargetNotFound};
    // Takes the centre and both lines back to the coordinates of the scan.
    Details::Transform(*target, toPlane.Inverse());
    return {std::move(*target), ExitCode::Success};
}

}  // namespace

// Looks at the intensities before the geometry, so a cloud without them gets NoIntensity or
// InvalidIntensityPid even if nothing lies near the pick.
Result<ExtractTargetCenter::Output, ExitCode> ExtractTargetCenter::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.Point, iParam.IntensityPid, iParam.TargetDiameter);
    DebugTool::Dump().Cloud("ExtractTargetCenter_InputCloud", iParam.Cloud);
    DebugTool::Dump().Point("ExtractTargetCenter_Point", iParam.Point);
    // The cloud's values matter just when no extra data is named; with a type id given, the cloud
    // may do without them.
    if (iParam.IntensityPid == -1) {
        if (iParam.Cloud.Convert().GetType() == GCloud::NoValue) return {{}, ExitCode::NoIntensity};
    } else if (!HasIntensities(iParam.Cloud, iParam.IntensityPid)) {
        return {{}, ExitCode::InvalidIntensityPid};
    }
    return RunAlgorithm(ExitCode::UnexpectedError, ExtractTargetCenterOnPlane, iParam);
}

}  // namespace kyl::Algo::Surveying
