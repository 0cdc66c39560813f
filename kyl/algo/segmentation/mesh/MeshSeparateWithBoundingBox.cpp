// In a copy of the mesh, the edges of the triangles near the box are split where they cross the plane of a face, plane
// after plane. Then every triangle lies on one side, and its centroid tells which. Those inside move to another mesh.
//
// Tolerances grow with the coordinates, so those are taken from a point of the box near the mesh. The mesh itself isn't
// moved there and back, which would round its vertices.
#include "kyl/algo/segmentation/mesh/MeshSeparateWithBoundingBox.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/edit/SplitAlongPlane_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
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
    std::vector<Data::Surface::AxisPlane> faces;
    for (std::size_t axis = 0; axis < 3; ++axis)
        for (const GPointDouble& corner : {box.GetLowerPt(), box.GetUpperPt()})
            faces.push_back({axis, corner[axis], origin[axis]});
    SplitAlongPlanes(mesh, near, faces);
}

// ---- Separating

GPointDouble NearestInBox(GPointDouble p, const GBBox& box) {
    for (std::size_t axis = 0; axis < 3; ++axis)
        p[axis] = std::min(std::max(p[axis], box.GetLowerPt()[axis]), box.GetUpperPt()[axis]);
    return p;
}

// Moves triangles into a mesh of their own, which gets copies of the vertices that others have, too. Vertices without
// triangles go.
template <class Test>
std::unique_ptr<GPolyhedron> TakeOut(GPolyhedron& mesh, const Test& isWanted) {
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    auto part = std::make_unique<GPolyhedron>();
    part->CopyTextureFrom(mesh);
    part->SetType(mesh.GetType());
    float least = 0.0f, most = 0.0f;
    if (mesh.GetGradientRange(least, most) == 0) part->SetGradientRange(least, most);

    enum Users : std::uint8_t { None, Staying, Taken, Both };
    const std::vector<MeshVertex*> vertices(mesh.Vertices.begin(), mesh.Vertices.end());
    const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
    std::vector<std::uint8_t> users(vertices.size());
    for (Triangle* const t : triangles) {
        const bool isTaken = isWanted(*t);
        t->Owner = isTaken ? part.get() : &mesh;
        for (const MeshVertex* const v : t->Vertex) users[v->TableIndex] |= isTaken ? Taken : Staying;
    }
    std::vector<std::unique_ptr<MeshVertex>> copies(vertices.size());
    for (std::size_t i = 0; i < vertices.size(); ++i) {
        if (users[i] != Both) continue;
        if (vertices[i]->GetCompressedNormalType() == MeshVertex::NormalKind::FromTriangles)
            vertices[i]->ResetCompressedNormal();
        copies[i] = std::make_unique<MeshVertex>(*vertices[i]);
    }
    part->Vertices.Reallocate(vertices.size(), /*slots=*/false);
    part->Triangles.Reallocate(triangles.size(), false);

    // From here on, nothing takes memory.
    mesh.Triangles.Clear();
    for (Triangle* const t : triangles) {
        for (Triangle*& n : t->Neighbor)
            if (n && n->Owner != t->Owner) n = nullptr;
        for (MeshVertex*& v : t->Vertex) {
            if (t->Owner != &mesh && copies[v->TableIndex]) v = copies[v->TableIndex].get();
            v->TriUsing = t;
        }
        t->Owner->Triangles.RecordNewElm(t);
    }
    mesh.Vertices.Clear();
    for (std::size_t i = 0; i < vertices.size(); ++i) {
        if (users[i] == None) delete vertices[i];
        if (users[i] & Staying) mesh.Vertices.RecordNewElm(vertices[i]);
        if (users[i] & Taken) part->Vertices.RecordNewElm(users[i] == Both ? copies[i].release() : vertices[i]);
    }
    return part;
}

Result<MeshSeparateWithBoundingBox::Output, ExitCode> Run(const MeshSeparateWithBoundingBox::Input& iParam) {
    DebugTool::Dump().Mesh("MeshSeparateWithBoundingBox_Mesh", iParam.Mesh);
    const GBBox& box = iParam.BoundingBox;
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!box.IsValid()) return {{}, ExitCode::EmptyBoundingBox};

    MeshExt cut{Mesh(GPolyhedron(iParam.Mesh.Convert(), /*withOptimStruct=*/false))};
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(cut.Convert());  // files may have triangles turned over
    const GPointDouble origin = NearestInBox(cut.ComputeBoundingBox().GetCenter(), box);
    SplitAlongFaces(cut, box, origin);

    const GBBox localBox = box + (GPointDouble() - origin);
    Mesh inside(TakeOut(cut.Convert(), [&](const Triangle& t) {
        const GVector3 centroid = ((t.Corner(0) - origin) + (t.Corner(1) - origin) + (t.Corner(2) - origin)) / 3.0;
        return localBox.Contains(GPointDouble(centroid)) != GBBox::Containment::Outside;
    }));
    MeshSeparateWithBoundingBox::Output output;
    if (iParam.Request != Request::OutsideOnly) output.InsideMesh = std::move(inside);
    if (iParam.Request != Request::InsideOnly) output.OutsideMesh = std::move(cut);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<MeshSeparateWithBoundingBox::Output, ExitCode> MeshSeparateWithBoundingBox::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.BoundingBox, iParam.Request, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, [&] { return Run(iParam); });
}

}  // namespace kyl::Algo::Segmentation
