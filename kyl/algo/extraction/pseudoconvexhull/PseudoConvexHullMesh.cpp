// Moves a copy of the mesh to the origin, and lets an AlphaWrapper carve the box around it.
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullMesh.h"

#include <utility>

#include "kyl/algo/extraction/pseudoconvexhull/AlphaWrapper.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using ExitCode = PseudoConvexHullMesh::ExitCode;

constexpr double BoxGrowth = 5.0;  // of the diagonal, in units of Alpha

Result<PseudoConvexHullMesh::Output, ExitCode> Run(const PseudoConvexHullMesh::Input& iParam) {
    DebugTool::Dump().Mesh("PseudoConvexHullFromMesh_inputMesh", iParam.Mesh);
    Thermometer progress(1.0, iParam.ProgressBar);
    if (!Details::AreSizesValid(iParam.Alpha, iParam.Offset)) return {{}, ExitCode::InvalidParameters};
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::MissingSpaceTree};

    Mesh mesh = iParam.Mesh.Clone();
    PointCloud vertices;
    for (const MeshVertex* v : std::as_const(mesh).GetVertices()) vertices.AddPoint(v->Position);
    const GVector3 centroid(vertices.ComputeCentroid());
    mesh.Translate(-centroid);
    vertices.Translate(-centroid);
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    DebugTool::Dump().Mesh("inputMesh", mesh);
    DebugTool::Dump().Cloud("MeshPoints", vertices);

    const auto volume = Details::MakeStartingBox(mesh.ComputeBoundingBox(), BoxGrowth, iParam.Alpha, iParam.Offset);
    Details::AlphaWrapper wrapper(volume.get(), iParam.Alpha, iParam.Offset, iParam.UseMeshOrientation,
                                  iParam.MaxNumberOfFaces, iParam.RepairPinching, mesh, vertices, &progress);
    wrapper.CarvingSurface();

    Mesh skin = wrapper.GetSurfaceWrapped();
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
