/*
 * Builds a GPolyhedron from index arrays, and removes the triangles that got no corners.
 * MakeUnlinked gives each point and triangle the same index as in the arrays, so that neighbours
 * can be linked by index afterwards. Bad triangles therefore stay as placeholders until
 * DeleteTrianglesWithoutCorners is called after the linking.
 */
#include "kyl/io/surface/IndexedMesh_internal.h"

#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/table/LargeTable.h"

namespace kyl::IO {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

bool IndexedMesh::IsFinite() const {
    return std::ranges::all_of(Points, [](const GPointDouble& p) { return Math::Algebra::IsFinite(p); });
}

std::unique_ptr<GPolyhedron> IndexedMesh::MakeUnlinked() const {
    auto mesh = std::make_unique<GPolyhedron>();
    ResizeLarge(mesh->Vertices, Points.size());
    ResizeLarge(mesh->Triangles, Corners.size());
    // Each step fills just its own slot. The vertices must be complete before the next loop, which
    // looks them up.
    ParallelForEach(Indices(Points), [&](std::size_t i) { mesh->Vertices.SetElm(i, new MeshVertex(Points[i])); });
    ParallelForEach(Indices(Corners), [&](std::size_t i) {
        auto* const t = new Triangle;
        t->Owner = mesh.get();
        mesh->Triangles.SetElm(i, t);
        // None is the largest index there is, so this one test finds missing corners as well as
        // those out of range.
        if (std::ranges::max(Corners[i]) >= Points.size()) return;
        for (int k = 0; k < 3; ++k) t->Vertex[k] = mesh->Vertices[Corners[i][k]];
        Data::Surface::ClearRepeatedCorner(*t);
    });
    return mesh;
}

void DeleteTrianglesWithoutCorners(MeshCore& mesh) {
    for (std::uint32_t i = mesh.Triangles.size(); i-- > 0;)  // the one that moves into a gap has been seen already
        if (!mesh.Triangles[i]->Vertex[0]) mesh.RemoveTriAndDel(mesh.Triangles[i]);
}

}  // namespace kyl::IO
