#include <algorithm>
#include <unordered_set>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/ContourEdges_internal.h"

namespace kyl::Data::Surface::Details {

VertexStar GetVertexStar(const MeshVertex* v) {
    constexpr std::size_t ShortRing = 32;  // is sooner searched than hashed
    VertexStar star;
    std::unordered_set<const MeshVertex*> known;  // the ring, once it is long
    const auto isNew = [&](MeshVertex* w) {
        if (star.Ring.size() < ShortRing) return std::ranges::find(star.Ring, w) == star.Ring.end();
        if (known.empty()) known.insert(star.Ring.begin(), star.Ring.end());
        return known.insert(w).second;
    };
    Primitive::WalkFan(v->TriUsing, v, [&](Triangle& t, int) {
        star.Triangles.push_back(&t);
        for (MeshVertex* const corner : t.Vertex)
            if (corner != v && isNew(corner)) star.Ring.push_back(corner);
    });
    return star;
}

void FlagContourEdge_Private(Triangle& t, int edge) {
    if (Triangle* const across = t.Neighbor[edge])
        across->SetAttribEdge(across->GetEdge(t.Vertex[edge], t.Vertex[Primitive::NextCorner(edge)]), 1);
    t.SetAttribEdge(edge, 1);
}

bool CollapseSliverEdge_Private(GPolyhedron& mesh, Primitive::TriangleSearchOctree* search, Triangle* t, MeshVertex* a,
                                MeshVertex*& b) {
    constexpr int Checks = GPolyhedron::CollapseSparesContours | GPolyhedron::CollapseSparesNormals;
    if (mesh.CollapseEdge_Private(t, t->FindVertexIndex(b), t->FindVertexIndex(a), Checks, search) >
        GPolyhedron::CollapsedButVertexStays)
        return false;
    b = a;
    return true;
}

}  // namespace kyl::Data::Surface::Details
