/*
 * Parts a cloud by whether the direction at each point aims at the nearest place on an axis. Run
 * checks the input and hands a test for single points to SeparateCloudByPointDirection, which
 * fills both clouds. The two Compute methods share Run and differ only in the flag that chooses
 * scanning directions over normals.
 */
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingNormalPointingToPosition.h"

#include "kyl/algo/segmentation/cloud/SeparateCloudByPointDirection_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Algo::Segmentation {

using Separation = SeparateCloudWithPointsHavingNormalPointingToPosition;
using ExitCode = Separation::ExitCode;
using Outcome = Result<Separation::Output, ExitCode>;

namespace {

Outcome Run(const Separation::Input& iParam, bool useScanningDirection) {
    // With several wrong inputs the first check wins, so a negative angle hides an invalid
    // direction or position.
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (iParam.MaxAngle < 0.0) return {{}, ExitCode::NegativeAngle};
    if (!iParam.Direction.IsValid()) return {{}, ExitCode::InvalidDirection};
    if (!iParam.Position.IsValid()) return {{}, ExitCode::InvalidPosition};

    const AngleTest agrees(iParam.MaxAngle, iParam.ConsiderOrientation);
    const auto passes = [&](const GPointDouble& p, const GVector3& direction) {
        GPointDouble foot;
        // The foot is read below without a further check, so it must be written in each case. For
        // the z axis through the origin and the point (3, 4, 7) it is (0, 0, 7), and the way there
        // (-0.6, -0.8, 0).
        Math::Projection::ProjPtLine(foot, p, iParam.Position, iParam.Direction, Math::Projection::WriteFoot::Always);
        return agrees(direction, (foot - p).Normalized());
    };
    Separation::Output output;
    if (!SeparateCloudByPointDirection(passes, iParam.Cloud, output.SelectedCloud, output.RemainingCloud,
                                       iParam.ProgressBar, useScanningDirection))
        return {{}, ExitCode::SeparationFailed};
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Outcome SeparateCloudWithPointsHavingNormalPointingToPosition::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::SeparationFailed, Run, iParam, false);
}

Outcome SeparateCloudWithPointsHavingScanDirPointingToPosition::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::SeparationFailed, Run, iParam, true);
}

}  // namespace kyl::Algo::Segmentation
