// Mesh after mesh. The first projection that is found bounds the searches on the others.
#include "kyl/data/surface/query/ProjectPointOnClosestMesh.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Projection {

using Input = ProjectPointOnClosestMesh::Input;
using Output = ProjectPointOnClosestMesh::Output;
using ExitCode = ProjectPointOnClosestMesh::ExitCode;

namespace {

bool IsBetter(const GPointDouble& found, const GPointDouble& best, const Input& iParam) {
    const GVector3 toFound = found - iParam.PointToProject, toBest = best - iParam.PointToProject;
    if (!iParam.ProjDirection) return toFound.SquareLength() <= toBest.SquareLength();
    // A ray that looks both ways takes the nearer hit, as it does on a single mesh.
    if (iParam.ConsiderThePointToProjectAsTheOriginOfProjDir && iParam.ConsiderProjDirAsUnsignedDirection)
        return toFound.SquareLength() < toBest.SquareLength();
    return Dot(found - best, *iParam.ProjDirection) < 0.0;
}

Result<Output, ExitCode> ProjectOn(std::size_t i, const std::optional<GPointDouble>& previous, const Input& iParam) {
    std::vector<Graphics::GCompSelClippingPlane*> clipping;
    if (const auto* const all = iParam.ClippingPlanes; all && i < all->size()) clipping = {(*all)[i]};
    return ProjectPointOnMesh::Compute(
        {iParam.Meshes[i], iParam.PointToProject, iParam.ProjDirection,
         iParam.ConsiderThePointToProjectAsTheOriginOfProjDir, iParam.ConsiderTriangleAsSurfacePatch,
         iParam.ConsiderBothExactAndCalculatedNormals, iParam.ConsiderProjDirAsUnsignedDirection, previous,
         iParam.PointScanDir, iParam.MaxAngleWithScanningDirection, &clipping});
}

Result<Output, ExitCode> Run(const Input& iParam) {
    const auto isInvalid = [](const Mesh& mesh) { return mesh.IsEmpty() || mesh.GetVertexCount() < 3; };
    if (iParam.Meshes.empty() || std::ranges::any_of(iParam.Meshes, isInvalid)) return {{}, ExitCode::InvalidMesh};

    std::optional<GPointDouble> previous = iParam.PreviousPoint;
    std::optional<Output> best;
    for (std::size_t i = 0; i < iParam.Meshes.size(); ++i) {
        const auto [found, code] = ProjectOn(i, previous, iParam);  // which checks the rest of the input
        if (code == ExitCode::NoProjection) continue;
        if (code != ExitCode::Success) return {{}, code};
        if (!best) previous = found.ProjectedPoint;
        if (!best || IsBetter(found.ProjectedPoint, best->ProjectedPoint, iParam)) best = found;
    }
    return {best.value_or(Output()), best ? ExitCode::Success : ExitCode::NoProjection};
}

}  // namespace

Result<Output, ExitCode> ProjectPointOnClosestMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Meshes, iParam.PointToProject, iParam.ProjDirection,
              iParam.ConsiderThePointToProjectAsTheOriginOfProjDir, iParam.ConsiderTriangleAsSurfacePatch,
              iParam.ConsiderBothExactAndCalculatedNormals, iParam.ConsiderProjDirAsUnsignedDirection,
              iParam.PreviousPoint, iParam.PointScanDir, iParam.MaxAngleWithScanningDirection, iParam.ClippingPlanes);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Projection
