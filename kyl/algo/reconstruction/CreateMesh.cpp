/*
 * Turns plain arrays of points and corner indices into a linked mesh. Run checks the array sizes,
 * builds the bare triangles and links them; merging vertices and the repair work on the linked
 * mesh, so they come after. A step that fails ends the run with an empty mesh and its code.
 * Compute wraps Run and turns a stop into an empty Success, while the Mesh constructor at the end
 * keeps only the output and drops the code.
 */
#include "kyl/algo/reconstruction/CreateMesh.h"

#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = CreateMesh::ExitCode;
using MeshRepair::RepairNonManifoldMesh;
using MeshRepair::Details::MergeDoubleVertices;

namespace {

Result<Mesh, ExitCode> Run(const CreateMesh::Input& iParam) {
    if (iParam.Points.size() < 3) return {{}, ExitCode::NotEnoughPoints};
    if (iParam.Triangles.empty()) return {{}, ExitCode::NoTriangle};
    if (iParam.Triangles.size() % 3 != 0) return {{}, ExitCode::BadTriangleIndexCount};

    ProgressStages progress(iParam.ProgressBar, {1, 2, iParam.RepairNonManifold ? 2.0 : 0.0});
    Mesh mesh(MeshFromArrays(iParam.Points, iParam.Triangles, iParam.AddIndexExtraData, progress.Next()));
    BuildNeighborhood(mesh, progress.Next());
    if (iParam.MergeDoubleVertices) {
        const auto merged = MergeDoubleVertices::Compute({&mesh, Math::Utility::s_AbsoluteAccuracySquare});
        if (merged.ExitCode == MergeDoubleVertices::ExitCode::UnexpectedError) return {{}, ExitCode::UnexpectedError};
        // With any code but these two, the mesh stays as it was linked above.
        if (merged.ExitCode == MergeDoubleVertices::ExitCode::Success) mesh = merged.Output.Mesh;
    }
    if (iParam.RepairNonManifold) {
        // Neighbours may still run against each other here, since linking accepts such pairs; this
        // turns them alike before the repair.
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());
        RepairNonManifoldMesh::InOut inOut{&mesh};
        const auto repaired = RepairNonManifoldMesh::Compute({true, progress.Next()}, inOut);
        // Without this, a stop during the repair could pass a half-repaired mesh on as a result.
        // Thrown here, it ends in Compute as an empty mesh.
        ThrowIfStopped(iParam.ProgressBar);
        if (repaired.ExitCode == RepairNonManifoldMesh::ExitCode::UnexpectedError)
            return {{}, ExitCode::UnexpectedError};
        if (repaired.ExitCode != RepairNonManifoldMesh::ExitCode::NothingToRepair)
            mesh.Convert().UpdateTriUsing(Data::Surface::GPolyhedron::DeleteUnused);
    }
    return {mesh, ExitCode::Success};
}

}  // namespace

Result<Mesh, ExitCode> CreateMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, [&iParam]() -> Result<Mesh, ExitCode> {
        try {
            return Run(iParam);
        } catch (const Exception::E_Escape&) {
            // Caught within the function that RunAlgorithm calls, so that a stop isn't taken for
            // an unexpected error.
            return {{}, ExitCode::Success};
        }
    });
}

}  // namespace kyl::Algo::Reconstruction

// The constructor that does the same.
namespace kyl::Data::Surface {

// The fixed true is RepairNonManifold, so triangles may come out turned over against the given
// indices. A caller who needs to tell a failure from a stop has to use CreateMesh itself.
Mesh::Mesh(const std::vector<GPointDouble>& points, const std::vector<unsigned>& indices, bool addIndexExtraData,
           bool mergeVertices)
    : Mesh(
          Algo::Reconstruction::CreateMesh::Compute({points, indices, addIndexExtraData, true, mergeVertices}).Output) {
}

}  // namespace kyl::Data::Surface
