// The entries of the ground extraction. They turn the scene upright for GCloud::GroundExtractZ, and the results back.
#include "kyl/algo/surveying/ground/ExtractGroundFromCloud.h"

#include <cmath>
#include <numbers>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Dump.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Cloud {

// Works on a copy, as turning would move the points of the caller. The copy is turned so that the
// given direction points along z, and the mesh and the clouds that come out are turned back by the
// inverse.
short GCloud::GroundExtract(GCloud* gridCloud, GCloud* groundCloud, GCloud* nonGroundCloud, GCloud* excludedCloud,
                            GPolyhedron& mesh, double step, double angleDegrees,
                            unsigned short groundExtractionStrategy, unsigned short meshingStrategy,
                            const GVector3& direction, Thermometer* progress) const {
    const bool isUpright = direction.equals(GVector3::ZDir);
    GCloud scene(*this, /*keepStructures=*/isUpright && !NormalTableGet());  // a normal table lacks points
    Matrix3x4 turn;
    if (!isUpright) {
        turn.InitLandmarkZ(direction);
        scene *= turn;
    }
    const short result = scene.GroundExtractZ(gridCloud, groundCloud, nonGroundCloud, excludedCloud, mesh, step,
                                              angleDegrees, groundExtractionStrategy, meshingStrategy, progress);
    // After any other result the outputs stay in the turned frame, so they are of use only with
    // Done. Clouds that weren't asked for are null and are skipped.
    if (result == GroundResult::Done && !isUpright) {
        const Matrix3x4 back = turn.Inverse();
        mesh *= back;
        for (GCloud* const cloud : {gridCloud, groundCloud, nonGroundCloud, excludedCloud})
            if (cloud) *cloud *= back;
    }
    return result;
}

}  // namespace kyl::Data::Cloud

namespace kyl::Algo::Surveying {
namespace {

using Ground = ExtractGroundFromCloud;
using ExitCode = Ground::ExitCode;

constexpr double LengthTolerance = 1e-9;  // normalising a vector seldom gives exactly 1

Result<Ground::Output, ExitCode> Run(const Ground::Input& iParam) {
    // Comes before the checks, so a cloud that they refuse is dumped as well.
    DebugTool::Dump().Cloud("ExtractGroundFromCloud_Mesh", iParam.Cloud);
    const double angle = iParam.AngleRad.Value;
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    // Put as a negation so that NaN is refused too: each comparison with it is false, and angle <
    // 0 || angle > pi / 2 would let it pass. The check of the direction below does the same.
    if (!(angle >= 0.0 && angle <= std::numbers::pi / 2.0)) return {{}, ExitCode::InvalidAngle};
    if (iParam.groundExtractionStrategy == Ground::GroundExtractionStrategy::NoNoiseFilter &&
        iParam.meshingStrategy == Ground::MeshingStrategy::RefineMesh)
        return {{}, ExitCode::IncompatibleStrategies};
    if (!(std::abs(iParam.VectorDirection.Length() - 1.0) <= LengthTolerance)) return {{}, ExitCode::InvalidDirection};

    Ground::Output output;
    // A null pointer tells GroundExtract to leave that cloud out. The others point into output,
    // which therefore has to stay in place until the call returns.
    const auto wanted = [](bool isWanted, PointCloud& cloud) { return isWanted ? &cloud.Convert() : nullptr; };
    // The angle is checked in radians but handed on in degrees: 0.52 becomes about 29.8. The
    // strategies go on as plain numbers, so the values of both enumerations must keep agreeing
    // with what GroundExtract expects.
    switch (iParam.Cloud.Convert().GroundExtract(
        wanted(iParam.ComputeGridCloud, output.GridCloud), wanted(iParam.ComputeGroundCloud, output.GroundCloud),
        wanted(iParam.ComputeNonGroundCloud, output.NonGroundCloud),
        wanted(iParam.ComputeExcludedCloud, output.ExcludedCloud), output.Mesh.Convert(), iParam.Step,
        angle * (180.0 / std::numbers::pi), static_cast<unsigned short>(iParam.groundExtractionStrategy),
        static_cast<unsigned short>(iParam.meshingStrategy), iParam.VectorDirection, iParam.ProgressBar)) {
        case GCloud::GroundResult::Done:
            return {std::move(output), ExitCode::Success};
        // A failure returns a new, empty output, so nothing that was filled in before it reaches
        // the caller.
        case GCloud::GroundResult::Failed:
            return {{}, ExitCode::ExtractionFailed};
        case GCloud::GroundResult::NoGrid:
            return {{}, ExitCode::NoGroundGrid};
        default:
            return {{}, ExitCode::InternalError};
    }
}

}  // namespace

Result<Ground::Output, ExitCode> ExtractGroundFromCloud::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.Step, iParam.AngleRad, iParam.groundExtractionStrategy, iParam.meshingStrategy,
              iParam.VectorDirection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::InternalError, Run, iParam);
}

}  // namespace kyl::Algo::Surveying
