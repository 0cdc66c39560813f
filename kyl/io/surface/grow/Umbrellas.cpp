// At a vertex or an edge where a surface isn't manifold, the triangles around it form several fans, called umbrellas.
// Cutting the links between an umbrella and what lies around it leaves simple pieces that can be oriented one by one.
#include "kyl/io/surface/grow/Umbrellas.h"

#include <algorithm>
#include <unordered_set>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"

namespace kyl::IO::Surface::Experimental {

using Data::Primitive::NextCorner;
using Data::Primitive::WalkFan;

namespace {

// Both null when there is no triangle to tell.
std::pair<const MeshVertex*, const MeshVertex*> FindEnds(const DoubledEdge& edge) {
    // The key holds places, while a walk around a fan needs vertices. One triangle is enough to
    // tell them, as BuildVertexTable has left one vertex in each place. The order of the two
    // doesn't depend on which way that triangle runs.
    if (edge.Triangles.empty()) return {};
    const Triangle& t = *edge.Triangles[0];
    const int k = FindNeighbEdgeIndex(edge.Key, &t);
    if (k < 0) return {};
    const MeshVertex *const a = t.Vertex[k], *const b = t.Vertex[NextCorner(k)];
    return std::less<MeshVertex>()(*a, *b) ? std::pair(a, b) : std::pair(b, a);
}

bool IsPinchedWithinOnePiece(const MeshVertex* v, std::span<Triangle* const> star) {
    if (std::ranges::any_of(star, [&](const Triangle* t) { return t->SearchNumber != star[0]->SearchNumber; }))
        return false;
    // The walk from one triangle reaches a single fan. If that has 6 triangles and the star 12,
    // several fans meet at the vertex.
    std::size_t inFan = 0;
    WalkFan(v->TriUsing, v, [&](const Triangle&, int) { ++inFan; });
    return inFan != star.size();
}

}  // namespace

void BreakNonManifoldVertex(GPolyhedron& mesh, const DoubledEdges& edges) {
    std::vector<bool> isOnDoubledEdge(mesh.Vertices.size());
    for (const DoubledEdge& edge : edges)
        if (const auto [a, b] = FindEnds(edge); a)
            isOnDoubledEdge[a->TableIndex] = isOnDoubledEdge[b->TableIndex] = true;

    const Data::Surface::TrianglesOfVertices stars(mesh.Triangles, mesh.Vertices);
    // All are found before the first cut, since UmbrellasDecomposition overwrites the marks that
    // the test for one piece reads.
    std::vector<const MeshVertex*> pinched;
    for (const MeshVertex* const v : mesh.Vertices)
        if (!isOnDoubledEdge[v->TableIndex] && IsPinchedWithinOnePiece(v, stars[v->TableIndex])) pinched.push_back(v);
    const std::uint32_t mark = Triangle::SearchNumInit();
    for (const MeshVertex* const v : pinched) UmbrellasDecomposition(stars[v->TableIndex], v, mark);
}

void BreakNonManifoldEdge(const DoubledEdges& edges) {
    DoubledEdges withinOnePiece;  // all are found before the first one changes the marks
    for (const DoubledEdge& edge : edges)
        for (std::vector<Triangle*>& group : GroupByPiece(edge))
            if (group.size() > 2) withinOnePiece.push_back({edge.Key, std::move(group)});

    const std::uint32_t mark = Triangle::SearchNumInit(), walkMark = Triangle::SearchNumInit();
    for (const DoubledEdge& edge : withinOnePiece)
        if (const auto [a, b] = FindEnds(edge); a) UmbrellasDecomposition(edge.Triangles, a, b, mark, walkMark);
}

Umbrellas UmbrellasDecomposition(std::span<Triangle* const> around, const MeshVertex* v, std::uint32_t mark) {
    Umbrellas umbrellas;
    for (const Triangle* const start : around) {
        // A fan is collected from its first triangle; the others in it then carry the mark and are
        // skipped. All pinched vertices share that mark, so a triangle cut out at an earlier one
        // starts no fan here.
        if (start->SearchNumber == mark) continue;
        std::vector<Triangle*>& umbrella = umbrellas.emplace_back();
        WalkFan(start, v, [&](Triangle& t, int) {
            t.SearchNumber = mark;
            umbrella.push_back(&t);
        });
    }
    IsolateUmbrellas(umbrellas);
    return umbrellas;
}

Umbrellas UmbrellasDecomposition(std::span<Triangle* const> around, const MeshVertex* a, const MeshVertex* b,
                                 std::uint32_t mark, std::uint32_t walkMark) {
    Umbrellas umbrellas;
    for (const Triangle* const start : around)
        for (const MeshVertex* const pivot : {a, b}) {
            std::vector<Triangle*> fan;
            WalkFan(start, pivot, [&](Triangle& t, int) {
                fan.push_back(&t);
                // The start triangle has both ends of the edge itself, so it is exempt from the
                // test. The next one that contains the other end is back at the edge: it closes
                // the fan and belongs to it, but doesn't get the walk mark.
                const bool isLast =
                    &t != start && (t.FindVertexIndex(pivot == a ? b : a) >= 0 || t.SearchNumber == walkMark);
                if (!isLast) t.SearchNumber = walkMark;
                return isLast;
            });
            if (fan.size() > 2) umbrellas.push_back(std::move(fan));
        }
    // Waits until all walks are done, because they stop at the walk mark, which this replaces.
    for (const std::vector<Triangle*>& umbrella : umbrellas)
        for (Triangle* const t : umbrella) t->SearchNumber = mark;
    IsolateUmbrellas(umbrellas);
    return umbrellas;
}

// All umbrellas go into one set, so links from one umbrella to another survive. The fans around
// the two ends of an edge can thus stay together as one patch.
void IsolateUmbrellas(const Umbrellas& umbrellas) {
    std::unordered_set<Triangle*> inside;
    for (const std::vector<Triangle*>& umbrella : umbrellas) inside.insert(umbrella.begin(), umbrella.end());
    for (Triangle* const t : inside)
        for (Triangle*& n : t->Neighbor) {
            if (!n || inside.contains(n)) continue;
            // n is a reference to the slot in t, so the link back has to go before n is cleared.
            std::ranges::replace(n->Neighbor, t, nullptr);
            n = nullptr;
        }
}

}  // namespace kyl::IO::Surface::Experimental
