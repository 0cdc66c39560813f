// In a copy of the mesh, the edges of the triangles near the box are split where they cross the plane of a face, plane
// after plane. Then every triangle lies on one side, and its centroid tells which.
//
// Tolerances grow with the coordinates, so those are taken from a point of the box near the mesh. The mesh itself isn't
// moved there and back, which would round its vertices.
#include "kyl/algo/segmentation/mesh/MeshSeparateWithBoundingBox.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/edit/SplitAlongPlane_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"

namespace kyl::Algo::Segmentation {

using Data::Surface::MeshEdit;
using Data::Surface::MeshExt;
using ExitCode = MeshSeparateWithBoundingBox::ExitCode;
using Request = MeshSeparateWithBoundingBox::SeparationRequest;

namespace {

void SplitAlongFaces(MeshExt& mesh, const GBBox& box, const GPointDouble& origin) {
    const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
    std::vector<Triangle*> near;
    for (Triangle* const t : mesh.GetTriangles()) {
        GBBox around;
        for (const MeshVertex* const v : t->Vertex) around.Update(v->Position);
        if (around.Intersects(box, false)) near.push_back(t);
    }
    for (std::size_t axis = 0; axis < 3; ++axis)
        for (const GPointDouble& corner : {box.GetLowerPt(), box.GetUpperPt()})
            near = SplitAlongPlane(mesh, std::move(near), {axis, corner[axis], origin[axis]});
}

// ---- Separating

GPointDouble NearestInBox(GPointDouble p, const GBBox& box) {
    for (std::size_t axis = 0; axis < 3; ++axis)
        p[axis] = std::min(std::max(p[axis], box.GetLowerPt()[axis]), box.GetUpperPt()[axis]);
    return p;
}

enum class Side { Inside, Outside };

Mesh KeepSide(Mesh mesh, Side side, const GBBox& box, const GPointDouble& origin) {
    const GBBox localBox = box + (GPointDouble() - origin);
    MeshCore& polyhedron = mesh.Convert();
    std::vector<Triangle*> others;
    for (Triangle* const t : polyhedron.Triangles) {
        const GVector3 centroid = ((t->Corner(0) - origin) + (t->Corner(1) - origin) + (t->Corner(2) - origin)) / 3.0;
        const bool isInside = localBox.Contains(GPointDouble(centroid)) != GBBox::Containment::Outside;
        if (isInside != (side == Side::Inside)) others.push_back(t);
    }
    const MeshEdit edit(polyhedron, MeshEdit::Octree::Drop);
    for (Triangle* const t : others) polyhedron.RemoveTriAndDel(t);
    polyhedron.UpdateTriUsing(MeshCore::DeleteUnused | MeshCore::RebuildAll);
    return mesh;
}

Result<MeshSeparateWithBoundingBox::Output, ExitCode> Run(const MeshSeparateWithBoundingBox::Input& iParam) {
    DebugTool::Dump().Mesh("MeshSeparateWithBoundingBox_Mesh", iParam.Mesh);
    const GBBox& box = iParam.BoundingBox;
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!box.IsValid()) return {{}, ExitCode::EmptyBoundingBox};

    MeshExt cut = iParam.Mesh.Clone();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(cut.Convert());  // files may have triangles turned over
    const GPointDouble origin = NearestInBox(cut.ComputeBoundingBox().GetCenter(), box);
    SplitAlongFaces(cut, box, origin);

    MeshSeparateWithBoundingBox::Output output;
    if (iParam.Request != Request::InsideOnly) {
        const bool isNeededAgain = iParam.Request != Request::OutsideOnly;
        output.OutsideMesh = KeepSide(isNeededAgain ? cut.Clone() : Mesh(cut), Side::Outside, box, origin);
    }
    if (iParam.Request != Request::OutsideOnly) output.InsideMesh = KeepSide(cut, Side::Inside, box, origin);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<MeshSeparateWithBoundingBox::Output, ExitCode> MeshSeparateWithBoundingBox::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.BoundingBox, iParam.Request, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, [&] { return Run(iParam); });
}

}  // namespace kyl::Algo::Segmentation
