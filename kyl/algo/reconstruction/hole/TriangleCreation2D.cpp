/*
 * Cuts ears off the border of a hole by adding one triangle, or two that share a new vertex, and
 * updates the border cells to match. Both ways first ask whether the new triangles are admitted.
 * One helper then turns them to fit the mesh, links their neighbours and passes them on to the
 * mesh and to the lists and search trees that follow it. In a simulation no triangle is made, and
 * only the border moves on.
 */
#include "kyl/algo/reconstruction/hole/TriangleCreation2D.h"

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;
using Data::Surface::KylContTriExtCell;
using Input = TriangleCreation2D::Input;
using InOut = TriangleCreation2D::InOut;

namespace {

constexpr double ShareToCorner = 0.2;  // of the new vertex, from over its side

bool IsAdmitted(const Input& iParam, const InOut& ioParam, MeshVertex* a, MeshVertex* b, MeshVertex* c) {
    return !iParam.StopIfIntersection || iParam.IsSimulation || !ioParam.NearTriangles ||
           Data::Surface::CheckTriangleInsertion(*ioParam.NearTriangles, LooseTriangle(a, b, c));
}

// On the vertices in the order of the border, with the neighbours across a-b, b-c and c-a.
Triangle* Make(const Input& iParam, InOut& ioParam, MeshVertex* a, MeshVertex* b, MeshVertex* c, Triangle* ab,
               Triangle* bc, Triangle* ca) {
    if (iParam.IsSimulation) return nullptr;
    // Swapping b and c turns a-b-c into a-c-b. Its sides are then a-c, c-b and b-a, so the first
    // and the last neighbour change places and the middle one stays.
    if (iParam.IsHoleClockwise) {
        std::swap(b, c);
        std::swap(ab, ca);
    }
    auto made = std::make_unique<Triangle>(a, b, c);
    Triangle* const t = made.get();
    for (MeshVertex* const replaced : TriangleUtils::SetNeighbors(*t, ab, bc, ca)) {
        auto* const octree = ioParam.Mesh->GetSpaceTree(Data::Surface::Mesh::SpaceTreeWaitMode::Wait);
        if (octree && octree->RemoveVertex(replaced))
            octree->InsertVertex(t->Vertex[t->FindVertexIndexAt(replaced->Position)], 0.0, {}, nullptr, false);
    }
    TriangleCreation2D::AddTriangle(iParam, ioParam, std::move(made));
    return t;
}

}  // namespace

bool TriangleCreation2D::AddSingleTriangle(const Input& iParam, InOut& ioParam) {
    KylContTriExtCell& cell = *ioParam.Cell;
    const KylContTriExtCell &corner = *cell.Next, &after = *corner.Next;
    if (!IsAdmitted(iParam, ioParam, cell.BorderVertex, corner.BorderVertex, after.BorderVertex)) return false;
    // The old neighbour of the cell is passed on before the new triangle replaces it, as the one
    // beyond the side that the ear leaves open. In a simulation the cell gets null.
    cell.BorderTriangle =
        Make(iParam, ioParam, cell.BorderVertex, corner.BorderVertex, after.BorderVertex, cell.BorderTriangle,
             corner.BorderTriangle, iParam.IsLastTriangle ? after.BorderTriangle : nullptr);
    return true;
}

// Away from the edge that exists: a little to the front of the ear, and a fifth of the way to its corner.
GPointDouble TriangleCreation2D::GetNewCorner(const KylContTriExtCell& cell, bool isHoleClockwise) {
    const GPointDouble& a = cell.BorderVertex->Position;
    const GVector3 toCorner = cell.Next->BorderVertex->Position - a;
    const GVector3 side = cell.Next->Next->BorderVertex->Position - a;
    // With a at the origin, the corner at (0.5, 1, 0) and the third vertex at (1, 0, 0), the front
    // of a clockwise hole is along z. The point over the side is (0.5, 0, 0.05), and the result
    // (0.5, 0.2, 0.04).
    const GVector3 front = (isHoleClockwise ? Cross(side, toCorner) : Cross(toCorner, side)).Normalized();
    const GVector3 lifted = 0.5 * side + LiftOfNewVertex * side.Length() * front;
    return a + ((1.0 - ShareToCorner) * lifted + ShareToCorner * toCorner);
}

bool TriangleCreation2D::AddDoubleTriangles(const Input& iParam, InOut& ioParam) {
    KylContTriExtCell &cell = *ioParam.Cell, &corner = *cell.Next;
    MeshVertex *const a = cell.BorderVertex, *const b = corner.BorderVertex, *const c = corner.Next->BorderVertex;
    auto made = std::make_unique<MeshVertex>(GetNewCorner(cell, iParam.IsHoleClockwise));
    MeshVertex* const v = made.get();
    // Both triangles are tested before anything is added, so a refusal just frees the vertex and
    // leaves mesh and border as they were.
    if (!IsAdmitted(iParam, ioParam, a, b, v) || !IsAdmitted(iParam, ioParam, v, b, c)) return false;

    if (iParam.IsSimulation) {
        // The border will point to this vertex, so the list has to keep it alive when no mesh
        // takes it.
        ioParam.NewVertices->push_back(std::move(made));
    } else {
        ioParam.Mesh->AddVertex(made.release());
    }
    // The order matters: the first triangle is the neighbour of the second across v-b. Afterwards
    // the border runs a, v, c, with as many cells as before.
    cell.BorderTriangle = Make(iParam, ioParam, a, b, v, cell.BorderTriangle, nullptr, nullptr);
    corner.BorderTriangle = Make(iParam, ioParam, v, b, c, cell.BorderTriangle, corner.BorderTriangle, nullptr);
    corner.BorderVertex = v;
    return true;
}

void TriangleCreation2D::AddTriangle(const Input& iParam, InOut& ioParam, std::unique_ptr<Triangle> triangle) {
    Triangle* const t = ioParam.Mesh->AddTriangle(triangle.release());
    if (iParam.SetInternalAttribute) t->Flags |= Triangle::InternalFlag;
    if (iParam.Tension != 0.0 && ioParam.NewTriangles) ioParam.NewTriangles->push_back(t);
    if (ioParam.NearTriangles && !iParam.IsLastTriangle) ioParam.NearTriangles->push_back(t);
    // The mesh has told its own octree.
    TriangleSearch* const search = ioParam.TriangleSearch;
    if (search && search != ioParam.Mesh->GetSpaceTree(Data::Surface::Mesh::SpaceTreeWaitMode::Wait))
        search->InsertTriangle(t);
}

}  // namespace kyl::Algo::Reconstruction::Details
