// Marks belong to edges, not to the place of an edge in its triangle: when triangles are changed, they move along.
#include <algorithm>
#include <utility>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

using Primitive::MeshVertex;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::Triangle;
using Primitive::TriangleFanCursor;
using Primitive::WalkFan;

namespace {

// Where the neighbour across an edge keeps its link back. The same triangle may lie across other edges too.
Triangle** LinkBack(const Triangle& t, int edge) {
    Triangle* const n = t.Neighbor[edge];
    for (int k = 0; n && k < 3; ++k)
        if (n->Neighbor[k] == &t && n->Vertex[k] == t.Vertex[NextCorner(edge)]) return &n->Neighbor[k];
    return nullptr;
}

}  // namespace

void GPolyhedron::RemoveTriFromPoly(std::vector<Triangle*>& triangles) {
    // Each triangle of this mesh once.
    const std::uint32_t going = Triangle::SearchNumInit();
    std::erase_if(triangles, [&](Triangle* t) {
        return !Triangles.IsPresent(t) || std::exchange(t->SearchNumber, going) == going;
    });
    if (triangles.empty()) return;
    if (Inserted) std::erase_if(*Inserted, [going](const Triangle* t) { return t->SearchNumber == going; });
    const bool isRelinked = RelinkVerticesBeforeRemoval(triangles);
    ResetNumberOfPieces();
    OptimStructUpdate(nullptr, &triangles, false);

    // First all links, because those of a damaged mesh may lead one way only.
    for (Triangle* const t : triangles)
        for (Triangle* const n : t->Neighbor)
            if (n) std::replace(n->Neighbor, n->Neighbor + 3, t, static_cast<Triangle*>(nullptr));
    for (Triangle* const t : triangles) {
        std::fill_n(t->Neighbor, 3, nullptr);
        Triangles.RemoveElm(t, 0);
    }
    for (Triangle* const t : triangles) delete t;
    triangles.clear();
    if (!isRelinked) UpdateTriUsing();
}

bool GPolyhedron::RelinkVerticesBeforeRemoval(const std::vector<Triangle*>& triangles) {
    const std::uint32_t going = Triangle::SearchNumInit();
    for (Triangle* const t : triangles) t->SearchNumber = going;

    for (Triangle* const t : triangles) {
        for (MeshVertex* const v : t->Vertex) {
            if (!v || v->TriUsing != t) continue;
            Triangle* staying = nullptr;
            WalkFan(t, v, [&](Triangle& other, int) {
                if (other.SearchNumber != going) staying = &other;
                return staying != nullptr;
            });
            if (!staying) return false;
            v->TriUsing = staying;
        }
    }
    return true;
}

bool GPolyhedron::FlipEdge(Triangle& t1, int edge1, Triangle& t2, int edge2) {
    if (edge1 < 0 || edge1 > 2 || edge2 < 0 || edge2 > 2 || &t1 == &t2) return false;
    // From (a, b, c) and (b, a, d), seen from the edge, to (a, d, c) and (b, c, d).
    MeshVertex *const a = t1.Vertex[edge1], *const b = t2.Vertex[edge2];
    MeshVertex *const c = t1.Vertex[PreviousCorner(edge1)], *const d = t2.Vertex[PreviousCorner(edge2)];
    const int next1 = NextCorner(edge1), next2 = NextCorner(edge2);
    if (t1.Vertex[next1] != b || t2.Vertex[next2] != a || c == d) return false;
    Triangle *const outer1 = t1.Neighbor[next1], *const outer2 = t2.Neighbor[next2];
    Triangle **const back1 = LinkBack(t1, next1), **const back2 = LinkBack(t2, next2);
    const short mark1 = t1.GetAttribEdge(next1), mark2 = t2.GetAttribEdge(next2);

    std::vector<Triangle*> changed{&t1, &t2, outer1, outer2};
    std::erase(changed, nullptr);
    const bool hasOctree = OptimStructUpdate(nullptr, &changed, false);

    t1.Vertex[next1] = d;
    t2.Vertex[next2] = c;
    t1.Neighbor[edge1] = outer2;
    t1.Neighbor[next1] = &t2;
    t2.Neighbor[edge2] = outer1;
    t2.Neighbor[next2] = &t1;
    if (back2) *back2 = &t1;
    if (back1) *back1 = &t2;
    a->TriUsing = d->TriUsing = &t1;
    b->TriUsing = c->TriUsing = &t2;

    RefreshFreeEdge(t1, edge1);
    RefreshFreeEdge(t2, edge2);
    if (outer2) t1.SetAttribEdge(edge1, mark2);
    if (outer1) t2.SetAttribEdge(edge2, mark1);
    if (hasOctree) OptimStructUpdate(nullptr, &changed, true);
    return true;
}

bool GPolyhedron::FlipEdge(Triangle& t1, Triangle& t2) {
    const auto edgeTo = [](const Triangle& from, const Triangle& to) {
        const auto* const found = std::find(from.Neighbor, from.Neighbor + 3, &to);
        return found == from.Neighbor + 3 ? -1 : int(found - from.Neighbor);
    };
    return FlipEdge(t1, edgeTo(t1, t2), t2, edgeTo(t2, t1));
}

bool GPolyhedron::FlipEdge(Triangle& t, int edge) {
    Triangle* const other = edge < 0 || edge > 2 ? nullptr : t.Neighbor[edge];
    return other && FlipEdge(t, edge, *other, other->FindVertexIndex(t.Vertex[NextCorner(edge)]));
}

void GPolyhedron::RefreshFreeEdge(Triangle& t, int edge) {
    if (edge < 0 || edge > 2) return;
    t.SetAttribEdge(NextCorner(edge), 0);
    t.SetAttribEdge(edge, !t.Neighbor[edge]);
    t.Vertex[edge]->TriUsing = &t;
    for (int k : {edge, NextCorner(edge)}) {
        MeshVertex* const v = t.Vertex[k];
        v->SetAttribFreeEdge(WalkFan(&t, v, [](Triangle&, int) {}) == TriangleFanCursor::State::Border);
    }
}

}  // namespace kyl::Data::Surface
