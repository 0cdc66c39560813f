// What sources that build or mend the links of a mesh share.
#pragma once

#include <atomic>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::Surface {

// For loops that make triangles on several threads, which may share a vertex: it takes the one with the lowest table
// index, whatever their order.
inline void OfferTriUsing(Primitive::MeshVertex& v, Primitive::Triangle* t) {
    const std::atomic_ref<Primitive::Triangle*> link(v.TriUsing);
    Primitive::Triangle* present = link;
    while ((!present || present->TableIndex > t->TableIndex) && !link.compare_exchange_weak(present, t)) {
    }
}

// The edge of neighbour k that is the same as edge k and leads back, in whatever direction; -1 when there is none. Then
// the link must be cut before one of the two triangles is deleted.
inline int EdgeBack(const Primitive::Triangle& t, int k) {
    const Primitive::Triangle* const n = t.Neighbor[k];
    const auto *const a = t.Vertex[k], *const b = t.Vertex[Primitive::NextCorner(k)];
    for (int j = 0; n && j < 3; ++j) {  // one with a repeated corner has two such edges
        const auto *const from = n->Vertex[j], *const to = n->Vertex[Primitive::NextCorner(j)];
        if (n->Neighbor[j] == &t && ((from == a && to == b) || (from == b && to == a))) return j;
    }
    return -1;
}

// Whether the neighbour there is turned against the triangle.
inline bool RunsLikeNeighbor(const Primitive::Triangle& t, int k) {
    const int j = EdgeBack(t, k);
    return j >= 0 && t.Neighbor[k]->Vertex[j] == t.Vertex[k];
}

// Makes edge k a free one, in the neighbour too.
inline void CutLink(Primitive::Triangle& t, int k) {
    if (const int back = EdgeBack(t, k); back >= 0) t.Neighbor[k]->Neighbor[back] = nullptr;
    t.Neighbor[k] = nullptr;
}

// Whether the ends of edge k can become one vertex, and the mesh stays as manifold as it is: no edge would get more
// than two triangles, no two triangles the same corners, and no borders meet. (GPolyhedronCollapse.cpp)
bool MayCollapse(const Primitive::Triangle& t, int k);

inline bool HasRepeatedCorner(const Primitive::Triangle& t) {
    return t.Vertex[0] == t.Vertex[1] || t.Vertex[1] == t.Vertex[2] || t.Vertex[2] == t.Vertex[0];
}

// For readers: such a triangle loses all corners, so that nothing is linked to it before it is thrown out. Whether it
// was one.
inline bool ClearRepeatedCorner(Primitive::Triangle& t) {
    if (!HasRepeatedCorner(t)) return false;
    t.Vertex[0] = t.Vertex[1] = t.Vertex[2] = nullptr;
    return true;
}

// Whether any triangle runs through an edge in the same direction as its neighbour there.
bool HasLinkRunningOneWay(const MeshCore& mesh);
// The triangles to turn over, so that each piece is oriented as most of its area is; empty when there are none.
std::vector<bool> FindTurnedTriangles(const Collection::TableIndexOf<Primitive::Triangle>& triangles);

// Where more than two triangles share both vertices of an edge, and neighbours among them run through it in the same
// direction, links those instead that run opposite ways. Triangles for which it is a free edge take part if asked to,
// and in a mesh of solids alone all others, too: each solid is then linked by itself.
void RelinkCrowdedEdges(MeshCore& mesh, bool withFreeEdges, bool areSolids = false);

}  // namespace kyl::Data::Surface
