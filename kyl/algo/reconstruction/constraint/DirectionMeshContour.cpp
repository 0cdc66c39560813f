#include "kyl/algo/reconstruction/constraint/DirectionMeshContour.h"

#include <algorithm>

#include "kyl/algo/reconstruction/constraint/MeshPointsAlongDirection_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Reconstruction {

using Data::Surface::AlongDirection;

DirectionMeshContour::ExitCode DirectionMeshContour::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.ProgressBar, ioParam.MeshToUpgrade);
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        Mesh& mesh = *ioParam.MeshToUpgrade;
        DebugTool::Dump().Mesh("MeshCloudDensityMesh", mesh);
        if (!iParam.Cloud && iParam.Contours.empty() && mesh.IsEmpty()) return ExitCode::NothingToMesh;
        const bool hasOutline = std::ranges::any_of(iParam.Contours, &Multiline::IsClosed);
        const short mode = hasOutline ? short(AlongDirection::KeepInside) : short(GPolyhedron::ContourZone::None);
        Data::Surface::MeshPointsAlongDirection(iParam.Cloud, iParam.Direction, mesh, iParam.Contours, iParam.Tolerance,
                                                /*contourOptionA=*/1, /*contourOptionB=*/1, mode,
                                                AlongDirection::RemoveFrame, iParam.ProgressBar);
        return ExitCode::Success;
    });
}

}  // namespace kyl::Algo::Reconstruction
