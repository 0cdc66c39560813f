#include "kyl/io/surface/IndexedMesh_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::IO {

bool IndexedMesh::IsFinite() const {
    return std::ranges::all_of(Points, [](const GPointDouble& p) { return Math::Algebra::IsFinite(p); });
}

std::unique_ptr<GPolyhedron> IndexedMesh::MakeUnlinked() const {
    auto mesh = std::make_unique<GPolyhedron>();
    for (const GPointDouble& p : Points) mesh->Vertices.RecordNewElm(new MeshVertex(p.x, p.y, p.z));
    for (const Three& corners : Corners) {
        auto* const t = new Triangle;
        t->Owner = mesh.get();
        mesh->Triangles.RecordNewElm(t);
        if (std::ranges::max(corners) >= Points.size()) continue;
        for (int k = 0; k < 3; ++k) t->Vertex[k] = mesh->Vertices[corners[k]];
        Data::Surface::ClearRepeatedCorner(*t);
    }
    return mesh;
}

void DeleteTrianglesWithoutCorners(GPolyhedron& mesh) {
    for (std::uint32_t i = mesh.Triangles.size(); i-- > 0;)  // the one that moves into a gap has been seen already
        if (!mesh.Triangles[i]->Vertex[0]) mesh.RemoveTriAndDel(mesh.Triangles[i]);
}

}  // namespace kyl::IO
