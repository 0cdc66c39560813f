/*
 * Checks the parameters, copies the input mesh and has the adaptive remeshing of Deformation work
 * on the copy, so the caller's mesh stays as it was. Compute only traces its input and calls Run
 * through RunAlgorithm, which turns an exception into UnexpectedError.
 */
#include "kyl/algo/polish/Remesh.h"

#include <stdexcept>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/WasNegative_internal.h"

namespace kyl::Algo::Polish {
namespace {

using ExitCode = Remesh::ExitCode;

// Selects everything, whatever was selected in the input, because the whole mesh is to be
// remeshed. The free edges are marked last, on the mesh as it is without its unused vertices.
Mesh CopyOf(const Mesh& mesh) {
    Data::Surface::MeshExt copy{Mesh(GPolyhedron(mesh.Convert(), /*withOptimStruct=*/false))};
    copy.SelectAllTriangles();
    copy.SelectAllVertices();
    copy.Convert().UpdateTriUsing(MeshCore::DeleteUnused);
    copy.UpdateFreeEdgeAttrib();
    return copy;
}

Result<Remesh::Output, ExitCode> Run(const Remesh::Input& iParam) {
    DebugTool::Dump().Mesh("AlgoDuTURFU_Mesh", iParam.MeshToBeRemeshed);
    // Written as a negation so that NaN is refused too: NaN > 0.0 is false. The comparison of both
    // sizes below therefore never meets a NaN.
    if (!(iParam.MinumumEdgeSize > 0.0)) return {{}, ExitCode::InvalidMinimumEdgeSize};
    if (!(iParam.MaximumEdgeSize > 0.0)) return {{}, ExitCode::InvalidMaximumEdgeSize};
    if (iParam.MinumumEdgeSize >= iParam.MaximumEdgeSize) return {{}, ExitCode::MinimumNotBelowMaximum};
    if (!(iParam.TargetError > 0.0)) return {{}, ExitCode::InvalidTargetError};
    if (iParam.MeshToBeRemeshed.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // A caller's -1 arrives here as 4294967295. It comes after the other checks, so an empty mesh
    // is still reported as such.
    if (WasNegative(iParam.Iterations)) throw std::length_error("too many iterations");

    Mesh mesh = CopyOf(iParam.MeshToBeRemeshed);
    const Deformation::Remesh::Input adaptive{.RemeshOnFreeEdges = true,
                                              .IsProjectionNeeded = iParam.IsProjectionNeeded,
                                              .Adaptive = true,
                                              .MinEdgeLength = iParam.MinumumEdgeSize,
                                              .MaxEdgeLength = iParam.MaximumEdgeSize,
                                              .Tolerance = iParam.TargetError};
    if (Deformation::RemeshInternal::RemeshRepeatedly(adaptive, iParam.Iterations, mesh) !=
        Deformation::Remesh::ExitCode::Success)
        return {{}, ExitCode::UnexpectedError};
    return {{mesh}, ExitCode::Success};
}

}  // namespace

Result<Remesh::Output, ExitCode> Remesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.MeshToBeRemeshed, iParam.MinumumEdgeSize, iParam.MaximumEdgeSize, iParam.TargetError,
              iParam.Iterations, iParam.IsProjectionNeeded);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Polish
