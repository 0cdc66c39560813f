/*
 * Parts a cloud by the angle between each point's normal and one fixed direction. Compute runs Run
 * under RunAlgorithm; Run checks the input, then lets SeparateCloudByPointDirection put each point
 * into one of the two clouds by the test it is given.
 */
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingSimilarNormal.h"

#include "kyl/algo/segmentation/cloud/SeparateCloudByPointDirection_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using Separation = SeparateCloudWithPointsHavingSimilarNormal;
using ExitCode = Separation::ExitCode;

namespace {

Result<Separation::Output, ExitCode> Run(const Separation::Input& iParam) {
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (iParam.MaxAngle < 0.0) return {{}, ExitCode::NegativeAngle};
    if (!iParam.Direction.IsValid()) return {{}, ExitCode::InvalidDirection};

    const AngleTest agrees(iParam.MaxAngle, iParam.ConsiderOrientation);
    // The place of the point plays no part, as the direction to compare with is the same
    // everywhere. The final false below asks for normals, not scanning directions.
    const auto passes = [&](const GPointDouble&, const GVector3& normal) { return agrees(normal, iParam.Direction); };
    Separation::Output output;
    if (!SeparateCloudByPointDirection(passes, iParam.Cloud, output.SelectedCloud, output.RemainingCloud,
                                       iParam.ProgressBar, false))
        return {{}, ExitCode::SeparationFailed};
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Separation::Output, ExitCode> Separation::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::SeparationFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
