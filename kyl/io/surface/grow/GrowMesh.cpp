/*
 * Makes a mesh from arrays of points and corners, and links its triangles on request. Compute runs
 * Run through RunAlgorithm, which is given the code for unexpected errors. Run checks the arrays
 * first, so that MeshFromArrays gets whole triangles.
 */
#include "kyl/io/surface/grow/GrowMesh.h"

#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/grow/MeshTopology.h"

namespace kyl::IO::Surface::Experimental {

using ExitCode = GrowMesh::ExitCode;

namespace {

Result<Mesh, ExitCode> Run(const GrowMesh::Input& iParam) try {
    // The first failed check decides the code: with both arrays missing, it is NotEnoughPoints.
    if (!iParam.Points || iParam.Points->size() < 3) return {{}, ExitCode::NotEnoughPoints};
    if (!iParam.TriangleIndices || iParam.TriangleIndices->empty()) return {{}, ExitCode::NoTriangle};
    if (iParam.TriangleIndices->size() % 3 != 0) return {{}, ExitCode::BadTriangleIndexCount};

    ProgressStages progress(iParam.TheThermometer, {2, 1});
    Mesh mesh(Algo::Reconstruction::MeshFromArrays(*iParam.Points, *iParam.TriangleIndices, iParam.AddIndexExtraData,
                                                   progress.Next()));
    progress.Next();
    // Works on the finished mesh in place. BreakNonManifold alone does nothing.
    if (iParam.BuildNeighborhood) BuildMeshTopology(mesh.Convert(), iParam.BreakNonManifold);
    return {mesh, ExitCode::Success};
} catch (const Exception::E_Escape&) {
    return {{}, ExitCode::Success};
}

}  // namespace

Result<Mesh, ExitCode> GrowMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::IO::Surface::Experimental
