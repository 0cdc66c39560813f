/*
 * Judges meshes by counting flaws and measuring distances. ExpectSound checks the invariants and
 * what operations may leave behind, and ExpectSolid adds what a closed surface needs, by way of
 * the Count functions and EulerNumber. Those for edges and pinched vertices go by vertex identity
 * and neighbour links, not by positions, so pieces that merely touch count as separate. For
 * distances, the corners are copied out of the mesh into a BoxTree, which DistancesTo builds once
 * per call for all points.
 */
#include "kyl/testing/MeshJudge.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Testing {
namespace {

using Data::Primitive::NextCorner;
using Corners = std::array<GPointDouble, 3>;

constexpr double Infinity = std::numeric_limits<double>::infinity();

Corners CornersOf(const Triangle& t) { return {t.Vertex[0]->Position, t.Vertex[1]->Position, t.Vertex[2]->Position}; }

// Starts inside out, so that the first point sets both ends. DistanceTo needs at least one point
// in the box, since clamp must not get a low above its high.
struct Box {
    GPointDouble low{Infinity, Infinity, Infinity}, high{-Infinity, -Infinity, -Infinity};

    void Add(const GPointDouble& p) {
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    double DistanceTo(const GPointDouble& p) const {
        const GPointDouble nearest(std::clamp(p.x, low.x, high.x), std::clamp(p.y, low.y, high.y),
                                   std::clamp(p.z, low.z, high.z));
        return (p - nearest).Length();
    }
};

// From the plane if the point lies over the triangle, else from the nearest edge.
double DistanceToTriangle(const GPointDouble& p, const Corners& c) {
    const GVector3 normal = Cross(c[1] - c[0], c[2] - c[0]);
    bool isOver = normal.Length() > 0.0;
    double fromEdges = Infinity;
    for (std::size_t k = 0; k < 3; ++k) {
        const GVector3 edge = c[(k + 1) % 3] - c[k], toPoint = p - c[k];
        const double square = Dot(edge, edge);
        // An edge of no length is taken as its starting point, without dividing by zero.
        const double along = square > 0.0 ? std::clamp(Dot(toPoint, edge) / square, 0.0, 1.0) : 0.0;
        fromEdges = std::min(fromEdges, (toPoint - edge * along).Length());
        isOver = isOver && Dot(Cross(edge, toPoint), normal) > 0.0;
    }
    return isOver ? std::abs(Dot(p - c[0], normal)) / normal.Length() : fromEdges;
}

// A bounding volume hierarchy: each node halves its triangles across the longest side of their box.
class BoxTree {
public:
    // Reorders the caller's triangles in place and keeps views of them, so the array must outlive
    // the tree. Splitting by number, not by position, makes it end even if all triangles coincide:
    // 9 become 4 and 5.
    explicit BoxTree(std::span<Corners> triangles) : m_Triangles(triangles) {
        for (const Corners& c : triangles)
            for (const GPointDouble& p : c) m_Box.Add(p);
        if (triangles.size() <= 8) return;
        const GVector3 size = m_Box.high - m_Box.low;
        const auto axis = size.x >= std::max(size.y, size.z) ? &GPointDouble::x
                          : size.y >= size.z                 ? &GPointDouble::y
                                                             : &GPointDouble::z;
        const std::size_t half = triangles.size() / 2;
        std::ranges::nth_element(triangles, triangles.begin() + std::ptrdiff_t(half), {},
                                 [axis](const Corners& c) { return c[0].*axis + c[1].*axis + c[2].*axis; });
        m_Halves.emplace_back(triangles.first(half));
        m_Halves.emplace_back(triangles.subspan(half));
    }

    // Returns the smaller of best and the distance to the triangles; if there are none, best comes
    // back as it was.
    double DistanceTo(const GPointDouble& p, double best = Infinity) const {
        if (m_Halves.empty()) {
            for (const Corners& c : m_Triangles) best = std::min(best, DistanceToTriangle(p, c));
            return best;
        }
        const double gaps[] = {m_Halves[0].m_Box.DistanceTo(p), m_Halves[1].m_Box.DistanceTo(p)};
        const std::size_t nearer = gaps[1] < gaps[0];
        // The nearer box goes first, as it is likely to lower best: with gaps of 2 and 5 and a
        // triangle found at 3, the other half is skipped.
        for (const std::size_t i : {nearer, 1 - nearer})
            if (gaps[i] < best) best = m_Halves[i].DistanceTo(p, best);
        return best;
    }

private:
    std::span<Corners> m_Triangles;
    Box m_Box;
    std::vector<BoxTree> m_Halves;
};

template <class T>
std::size_t CountRepeated(std::vector<T> items) {
    std::ranges::sort(items);
    // unique returns the surplus tail: of 4, 4, 4, 7 that is two items.
    return std::ranges::unique(items).size();
}

}  // namespace

AnyMesh::AnyMesh(const Mesh& handle) : mesh(handle.Convert()) {}

void ExpectSound(AnyMesh any, std::size_t doubledEdges, std::source_location caller) {
    const testing::ScopedTrace trace(caller.file_name(), int(caller.line()), "the mesh isn't sound");
    const GPolyhedron& mesh = any.mesh;
    // Comes first, and ends the function on failure, since the checks below follow the tables and
    // pointers of the mesh.
    ASSERT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.Triangles.empty() || mesh.OptimStructIsValid(nullptr));  // the last triangle takes the root along
    EXPECT_LE(CountDoubledEdges(mesh), doubledEdges);

    Box box;
    for (const MeshVertex* const v : mesh.Vertices) {
        const GPointDouble& p = v->Position;
        ASSERT_TRUE(std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z)) << "vertex " << v->TableIndex;
        ASSERT_EQ(v->Scratch, nullptr) << "vertex " << v->TableIndex;
        box.Add(p);
    }
    for (const Triangle* const t : mesh.Triangles) ASSERT_EQ(t->Scratch, nullptr) << "triangle " << t->TableIndex;
    if (Box kept; mesh.GetBoundingBox(kept.low, kept.high) == 0) {
        // A mesh that is shifted shifts its box, with the same rounding.
        EXPECT_EQ((kept.low - box.low).Length() + (kept.high - box.high).Length(), 0.0) << "the kept box is stale";
    }
}

void ExpectSolid(AnyMesh any, int eulerNumber, std::source_location caller) {
    // An ASSERT in there only leaves that function; the checks below run all the same.
    ExpectSound(any, 0, caller);
    const testing::ScopedTrace trace(caller.file_name(), int(caller.line()), "the mesh isn't solid");
    ASSERT_EQ(CountFreeEdges(any), 0u);
    EXPECT_EQ(CountPinchedVertices(any), 0u);
    EXPECT_EQ(EulerNumber(any), eulerNumber);
    EXPECT_GT(any.mesh.GetVolume(), 0.0);
}

// Vertices less edges plus triangles. A linked edge has two sides and a free one a single side,
// hence the halved sum: a closed cube of 12 triangles has 36 corners, 8 of them distinct, and 18
// edges, which gives 8 - 18 + 12 = 2. Vertices without a triangle don't count.
int EulerNumber(AnyMesh any) {
    std::vector<const MeshVertex*> corners;
    for (const Triangle* const t : any.mesh.Triangles)
        for (int k = 0; k < 3; ++k) corners.push_back(t->Vertex[k]);
    const std::size_t vertices = corners.size() - CountRepeated(corners);
    const std::size_t edges = (corners.size() + CountFreeEdges(any)) / 2;
    return int(vertices) - int(edges) + int(any.mesh.Triangles.size());
}

std::size_t CountFreeEdges(AnyMesh any) {
    std::size_t count = 0;
    for (const Triangle* const t : any.mesh.Triangles)
        for (int k = 0; k < 3; ++k) count += !t->Neighbor[k];
    return count;
}

// Edges have a direction here: neighbours that face the same way run along their common edge in
// opposite directions, which makes two different pairs. A pair repeats if a third triangle joins
// in or a neighbour is turned over.
std::size_t CountDoubledEdges(AnyMesh any) {
    std::vector<std::pair<std::size_t, std::size_t>> edges;
    for (const Triangle* const t : any.mesh.Triangles)
        for (int k = 0; k < 3; ++k) edges.emplace_back(t->Vertex[k]->TableIndex, t->Vertex[NextCorner(k)]->TableIndex);
    return CountRepeated(std::move(edges));
}

// Walks both ways around each vertex, and sees whether that meets all its triangles.
std::size_t CountPinchedVertices(AnyMesh any) {
    std::vector<std::size_t> uses(any.mesh.Vertices.size());
    for (const Triangle* const t : any.mesh.Triangles)
        for (int k = 0; k < 3; ++k) ++uses[t->Vertex[k]->TableIndex];
    std::size_t count = 0;
    for (const MeshVertex* const v : any.mesh.Vertices) {
        if (!v->TriUsing) continue;
        std::size_t met = 1;
        for (const int side : {0, 2}) {  // the edge that leaves the vertex, and the one that reaches it
            const Triangle* t = v->TriUsing;
            // A full circle ends at the first triangle, and the other way is then skipped, lest
            // triangles be counted twice. At a free edge t is null, and the second way picks up
            // the rest.
            while ((t = t->Neighbor[(t->FindVertexIndex(v) + side) % 3]) && t != v->TriUsing)
                if (++met > uses[v->TableIndex]) break;  // to and fro between neighbours that face opposite ways
            if (t) break;
        }
        // The common tip of two tetrahedra has 6 uses, but the walk meets only 3.
        count += met != uses[v->TableIndex];
    }
    return count;
}

std::size_t CountFlatTriangles(AnyMesh any) {
    std::size_t count = 0;
    for (const Triangle* const t : any.mesh.Triangles) {
        const auto [a, b, c] = CornersOf(*t);
        const double longest = std::max({(b - a).Length(), (c - b).Length(), (a - c).Length()});
        // The cross product is twice the area. Measuring it by the square of the longest side
        // makes the limit independent of size, and the negated comparison also counts a triangle
        // that has shrunk to a point.
        count += !(Cross(b - a, c - a).Length() > 1e-9 * longest * longest);
    }
    return count;
}

// A mesh without triangles is infinitely far from each point.
std::vector<double> DistancesTo(AnyMesh any, const std::vector<GPointDouble>& points) {
    std::vector<Corners> triangles;
    for (const Triangle* const t : any.mesh.Triangles) triangles.push_back(CornersOf(*t));
    const BoxTree tree(triangles);
    std::vector<double> distances;
    for (const GPointDouble& p : points) distances.push_back(tree.DistanceTo(p));
    return distances;
}

double FarthestFrom(AnyMesh mesh, const std::vector<GPointDouble>& points) {
    return points.empty() ? 0.0 : std::ranges::max(DistancesTo(mesh, points));
}

// Compares samples only: the vertices in use, the centres and the middles of edges. The result is
// thus a lower bound of the largest distance.
double DistanceFromTo(AnyMesh from, AnyMesh to) {
    std::vector<GPointDouble> samples;
    for (const MeshVertex* const v : from.mesh.Vertices)
        if (v->TriUsing) samples.push_back(v->Position);
    for (const Triangle* const t : from.mesh.Triangles) {
        const Corners c = CornersOf(*t);
        samples.push_back(c[0] + ((c[1] - c[0]) + (c[2] - c[0])) * (1.0 / 3.0));
        // An edge shared by the triangles 3 and 7 is sampled once, by 3; a free edge has only one
        // triangle to do it.
        for (std::size_t k = 0; k < 3; ++k)
            if (!t->Neighbor[k] || t->Neighbor[k]->TableIndex > t->TableIndex)
                samples.push_back(c[k] + (c[(k + 1) % 3] - c[k]) * 0.5);
    }
    return FarthestFrom(to, samples);
}

// One way isn't enough: a piece cut from a mesh is at distance 0 from the whole, but not the whole
// from the piece.
double DistanceBetween(AnyMesh a, AnyMesh b) { return std::max(DistanceFromTo(a, b), DistanceFromTo(b, a)); }

std::vector<GPointDouble> CornersOf(AnyMesh any) {
    std::vector<GPointDouble> corners;
    for (const Triangle* const t : any.mesh.Triangles)
        for (const GPointDouble& p : CornersOf(*t)) corners.push_back(p);
    return corners;
}

std::vector<GPointDouble> VerticesOf(AnyMesh any) {
    std::vector<GPointDouble> points;
    for (const MeshVertex* const v : any.mesh.Vertices) points.push_back(v->Position);
    return points;
}

}  // namespace kyl::Testing
