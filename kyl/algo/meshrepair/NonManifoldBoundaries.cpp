// Traces the borders of a set of faulty triangles in a mesh, by turning around each vertex until an edge leads out of
// the set. Afterwards no triangle at that border starts another one.
#include "kyl/algo/meshrepair/NonManifoldBoundaries.h"

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/partition/PointCells_internal.h"

namespace kyl::Algo::MeshRepair::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

constexpr TriangleEdge NoEdge{nullptr, -1};

// Turns around the first vertex of the edge, through the triangles of the set.
TriangleEdge NextBoundaryEdge(const NonManifoldTriangleSet& set, const TriangleEdge& from) {
    Triangle* t = from.first;
    int corner = from.second;
    const MeshVertex* const pivot = t->Vertex[corner];
    for (;;) {
        const int edge = PreviousCorner(corner);
        Triangle* const n = t->Neighbor[edge];
        if (!n || !set.Contains(n)) return {t, std::int8_t(edge)};
        corner = n->FindVertexIndex(pivot);
        if (corner < 0 || n->Vertex[NextCorner(corner)] != t->Vertex[edge] || n->Neighbor[corner] != t) return NoEdge;
        t = n;
    }
}

// Corner k of triangle i has the number 3 i + k.
Partition::PointCells CornersByPlace(const std::vector<const Triangle*>& triangles) {
    // Number 7 is corner 1 of triangle 2. Missing corners are left out without shifting the
    // numbers, so a number found later belongs to a corner that exists.
    Partition::PointCells corners(3 * triangles.size(), Math::Utility::s_AbsoluteAccuracy);
    for (std::uint32_t i = 0; i < 3 * triangles.size(); ++i)
        if (const MeshVertex* const v = triangles[i / 3]->Vertex[i % 3]) corners.Add(i, v->Position);
    return corners;
}

}  // namespace

NonManifoldTriangleSet::NonManifoldTriangleSet(const std::vector<const Triangle*>& triangles) : Triangles(&triangles) {
    // Filled from the back, because records are taken from the end: triangle 0 has its turn first.
    for (auto i = std::uint32_t(triangles.size()); i-- > 0;) {
        Remaining.push_back({i, triangles[i]->TableIndex});
        m_MayStart[triangles[i]] = true;
    }
}

TriangleEdge GetStartingElement(NonManifoldTriangleSet& set, GPolyhedron& mesh) {
    while (!set.Remaining.empty()) {
        // The record goes even if its triangle yields an edge. So each call on a set with records
        // left shortens the list, which is what ends the loop in ExtractNonManifoldBoundaries.
        const auto [position, index] = set.Remaining.back();
        set.Remaining.pop_back();
        const Triangle* const t = (*set.Triangles)[position];
        if (!set.MayStart(t)) continue;
        for (std::int8_t k = 0; k < 3; ++k)
            if (t->Vertex[k] && t->Neighbor[k] && !set.Contains(t->Neighbor[k]))
                return {index < CoreOf(mesh).Triangles.size() ? CoreOf(mesh).Triangles[index] : nullptr, k};
    }
    return NoEdge;
}

Multiline ComputeNonManifoldBoundary(NonManifoldTriangleSet& set, const TriangleEdge& start) {
    // Also catches the null triangle of NoEdge, which is never in the set.
    if (!set.Contains(start.first)) return {};
    const MeshVertex *const first = start.first->Vertex[start.second], *previous = nullptr;
    Multiline boundary;
    boundary.InsertBack(first->Position, 0.0);
    // The line closes on the same vertex, not just the same place, and repeats its first point at
    // the end. A lone triangle entered at edge 0 gives corners 0, 2, 1, 0. When tracing fails
    // halfway, the triangles passed so far stay ruled out.
    for (TriangleEdge at = start; previous != first;) {
        at = NextBoundaryEdge(set, at);
        const auto [t, edge] = at;
        if (!t || !t->Neighbor[edge] || !t->Vertex[edge] || t->Vertex[edge] == previous) return {};
        previous = t->Vertex[edge];
        boundary.InsertBack(previous->Position, 0.0);
        set.RuleOut(t);
    }
    return boundary;
}

std::vector<Multiline> ExtractNonManifoldBoundaries(const std::vector<const Triangle*>& triangles, GPolyhedron& mesh) {
    NonManifoldTriangleSet set(triangles);
    const Partition::PointCells corners = CornersByPlace(triangles);
    std::vector<Multiline> boundaries;
    while (!set.Remaining.empty()) {
        const Multiline boundary = ComputeNonManifoldBoundary(set, GetStartingElement(set, mesh));
        if (boundary.IsEmpty()) continue;
        // Compares places, not vertices, so a triangle that touches the line with a separate
        // vertex in the same spot is ruled out too. The search may offer corners that are farther
        // off, hence the exact test.
        for (const GPointDouble& p : boundary)
            corners.ForEachNear(p, [&](std::uint32_t i) {
                const Triangle* const t = triangles[i / 3];
                if ((t->Corner(int(i % 3)) - p).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare)
                    set.RuleOut(t);
            });
        boundaries.push_back(boundary);
    }
    return boundaries;
}

bool IsTriangleDegenerated(const Triangle& t) { return Data::Surface::HasRepeatedCorner(t); }

}  // namespace kyl::Algo::MeshRepair::Details
