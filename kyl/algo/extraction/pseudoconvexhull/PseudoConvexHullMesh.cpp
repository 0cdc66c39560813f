// Moves a copy of the mesh to the origin, enlarges it if it is small, and lets an AlphaWrapper carve the box around it.
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullMesh.h"

#include <algorithm>
#include <utility>

#include "kyl/algo/extraction/pseudoconvexhull/AlphaWrapper.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using Math::Utility::EnlargedBy;
using ExitCode = PseudoConvexHullMesh::ExitCode;

constexpr double BoxGrowth = 5.0;  // of the diagonal, in units of Alpha
// With vertices right on the mesh, all tetrahedra there would meet it, and nothing would be carved.
constexpr double LeastOffset = 1e-5;  // of the mesh's size

Result<PseudoConvexHullMesh::Output, ExitCode> Run(const PseudoConvexHullMesh::Input& iParam) {
    DebugTool::Dump().Mesh("PseudoConvexHullFromMesh_inputMesh", iParam.Mesh);
    Thermometer progress(1.0, iParam.ProgressBar);
    const bool isEndless = iParam.Alpha == 0.0 && iParam.MaxNumberOfFaces == 0;
    if (isEndless || !Details::AreSizesValid(iParam.Alpha, iParam.Offset)) return {{}, ExitCode::InvalidParameters};
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::MissingSpaceTree};

    Mesh mesh = iParam.Mesh.Clone();
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);  // those of deleted parts would widen its box
    PointCloud vertices;
    for (const MeshVertex* v : std::as_const(mesh).GetVertices()) vertices.AddPoint(v->Position);
    const GVector3 centroid(vertices.ComputeCentroid());
    mesh.Translate(-centroid);
    vertices.Translate(-centroid);
    const double enlargement = Details::EnlargementOf(mesh.ComputeBoundingBox(), iParam.Alpha);
    const double alpha = enlargement * iParam.Alpha,
                 offset = enlargement * std::max(iParam.Offset, LeastOffset * mesh.ComputeMaxDimension());
    mesh.Transform(EnlargedBy(enlargement));
    vertices.Convert() *= EnlargedBy(enlargement);
    StopGauge onlyForStop(&progress);
    Data::Surface::Details::OptimStructWithProgress(mesh.Convert(), &onlyForStop);
    DebugTool::Dump().Mesh("inputMesh", mesh);
    DebugTool::Dump().Cloud("MeshPoints", vertices);

    const auto volume = Details::MakeStartingBox(mesh.ComputeBoundingBox(), BoxGrowth, alpha, offset);
    Details::AlphaWrapper wrapper(volume.get(), alpha, offset, iParam.UseMeshOrientation, iParam.MaxNumberOfFaces,
                                  iParam.RepairPinching, mesh, vertices, &progress);
    wrapper.CarvingSurface();

    Mesh skin = wrapper.GetSurfaceWrapped();
    skin.Transform(EnlargedBy(1.0 / enlargement));
    skin.Translate(centroid);
    DebugTool::Dump().Mesh("outputMesh", skin);
    const bool isManifold = skin.IsManifold() == Mesh::ExitCodeManifold::Manifold;
    return {{skin}, isManifold ? ExitCode::Success : ExitCode::NonManifoldResult};
}

}  // namespace

Result<PseudoConvexHullMesh::Output, ExitCode> PseudoConvexHullMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
