// One sort of the vertices numbers the places in the order of their coordinates. An edge is then a pair of numbers, and
// a second sort brings the triangles of each edge together. Pieces grow across the plain edges; only afterwards can it
// be told which of the triangles at a doubled edge belong to one sheet.
#include "kyl/io/surface/grow/MeshTopology.h"

#include <algorithm>
#include <array>
#include <bit>
#include <map>
#include <memory>
#include <span>

#include "kyl/algo/reconstruction/constraint/SaveToFile_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Dump.h"
#include "kyl/io/surface/grow/Umbrellas.h"
#include "kyl/platform/File.h"

namespace kyl::IO::Surface::Experimental {

using Data::Primitive::NextCorner;

namespace {

// The tolerance is 1e-10 in length, while NumberPlaces compares exactly: corners 1e-11 apart have
// different place numbers and still count as one here. With a NaN the comparison is false, so such
// a point matches nothing, not even itself.
bool IsSamePlace(const GPointDouble& a, const GPointDouble& b) { return (a - b).SquareLength() <= 1e-20; }

// Sorts as the number does, with -0 as 0; and unlike it keeps an order among NaNs.
std::uint64_t SortKey(double x) {
    // Adding 0.0 turns -0 into +0. A positive number gets its top bit set and so lands above the
    // negative ones, whose bits are all flipped to let a larger magnitude sort lower: -2, -1 and 1
    // become keys that begin with 3FFF, 400F and BFF0.
    const auto bits = std::bit_cast<std::uint64_t>(x + 0.0);
    return bits >> 63 ? ~bits : bits | std::uint64_t{1} << 63;
}

std::vector<std::uint32_t> NumberPlaces(const GPolyhedron& mesh) {
    std::vector<std::pair<std::array<std::uint64_t, 3>, std::uint32_t>> sorted;
    sorted.reserve(mesh.Vertices.size());
    for (const MeshVertex* const v : mesh.Vertices)
        sorted.push_back({{SortKey(v->Position.x), SortKey(v->Position.y), SortKey(v->Position.z)}, v->TableIndex});
    std::sort(sorted.begin(), sorted.end(), [](const auto& a, const auto& b) { return a.first < b.first; });

    std::vector<std::uint32_t> places(sorted.size());
    // A place is named by the index of its first entry in the sorted order, so the numbers can
    // have gaps: keys A, A, B give 0, 0, 2. BuildVertexTable relies on them staying below the
    // vertex count.
    for (std::uint32_t i = 0, place = 0; i < sorted.size(); ++i) {
        if (sorted[i].first != sorted[place].first) place = i;
        places[sorted[i].second] = place;
    }
    return places;
}

// The default comparison goes through the members as they are declared. The two places must stay
// first, or the sort would no longer bring the halves of an edge together; the triangle comes next
// and gives the order of the mesh within an edge.
struct HalfEdge {
    std::uint32_t low, high;  // the places of its ends
    std::uint32_t triangle;
    std::uint8_t edge;
    bool isRising;  // it runs from low to high
    auto operator<=>(const HalfEdge&) const = default;
};

DoubledEdge MakeDoubledEdge(const GPolyhedron& mesh, std::span<const HalfEdge> halves, std::uint32_t collapsedMark) {
    const HalfEdge& first = halves[0];
    const Triangle& t = *mesh.Triangles[first.triangle];
    DoubledEdge doubled{{t.Corner(first.edge), t.Corner(NextCorner(first.edge))}, {}};
    if (!first.isRising) std::swap(doubled.Key.first, doubled.Key.second);
    // Collapsed triangles count towards the doubling but are left out here, because
    // BuildVertexTable deletes them while these pointers stay in use. The list can even be empty:
    // a lone triangle d, d, d puts three halves on one pair of places.
    for (const HalfEdge& half : halves)
        if (Triangle* const at = mesh.Triangles[half.triangle]; at->SearchNumber != collapsedMark)
            doubled.Triangles.push_back(at);
    return doubled;
}

void DumpDoubledEdges(const DoubledEdges& edges) {
    if (!DebugTool::Dump().IsActivated()) return;
    std::vector<Multiline> lines;
    std::vector<Triangle*> around;
    for (const auto& [key, triangles] : edges) {
        lines.push_back({key.first, key.second});
        around.insert(around.end(), triangles.begin(), triangles.end());
    }
    DebugTool::Dump().ListOfMultilines("overlappingEdges", lines);
    Algo::Reconstruction::SaveToFile(around, FilePath("trianglesAroundDoubledEdges"));
}

void GrowPiece(Triangle* seed, const std::vector<Triangle*>& opposite, std::uint32_t unvisitedMark,
               std::uint32_t collapsedMark) {
    const std::uint32_t piece = seed->SearchNumber = Triangle::SearchNumInit();
    for (std::vector<Triangle*> stack{seed}; !stack.empty();) {
        Triangle* const t = stack.back();
        stack.pop_back();
        for (std::size_t k = 0; k < 3; ++k) {
            Triangle* const n = opposite[3 * std::size_t{t->TableIndex} + k];
            if (!n || n->SearchNumber == collapsedMark) continue;
            t->Neighbor[k] = n;  // the link back comes with its turn
            // The old mark tells whether n is new to the piece. Without that test, triangles that
            // close a ring would be pushed again and again.
            if (std::exchange(n->SearchNumber, piece) == unvisitedMark) stack.push_back(n);
        }
    }
}

}  // namespace

OverlapAnalysis ComputeOverlappingEdges(GPolyhedron& mesh, std::uint32_t collapsedMark) {
    OverlapAnalysis analysis{NumberPlaces(mesh), std::vector<Triangle*>(3 * std::size_t{mesh.Triangles.size()}), {}};
    std::vector<HalfEdge> halves;
    halves.reserve(analysis.Opposite.size());
    for (Triangle* const t : mesh.Triangles)
        for (std::uint8_t k = 0; k < 3; ++k) {
            const std::uint32_t a = analysis.PlaceOfVertex[t->Vertex[k]->TableIndex];
            const std::uint32_t b = analysis.PlaceOfVertex[t->Vertex[NextCorner(k)]->TableIndex];
            // One edge without length marks the whole triangle. Its halves are recorded all the
            // same, so two proper triangles and a collapsed one make their common edge a doubled
            // one.
            if (a == b || IsSamePlace(t->Corner(k), t->Corner(NextCorner(k)))) t->SearchNumber = collapsedMark;
            halves.push_back({std::min(a, b), std::max(a, b), t->TableIndex, k, a < b});
        }
    std::sort(halves.begin(), halves.end());

    for (auto first = halves.begin(), last = first; first != halves.end(); first = last) {
        while (last != halves.end() && last->low == first->low && last->high == first->high) ++last;
        // Three or more halves wait until the pieces are known. Two that run opposite ways link
        // their triangles: for edge 0 of triangle 0 and edge 2 of triangle 1, slot 0 gets triangle
        // 1 and slot 5 gets triangle 0. Two that run the same way stay unlinked.
        if (last - first > 2) {
            analysis.OverlappingEdges.push_back(MakeDoubledEdge(mesh, {first, last}, collapsedMark));
        } else if (last - first == 2 && first[0].isRising != first[1].isRising) {
            for (const int i : {0, 1})
                analysis.Opposite[3 * std::size_t{first[i].triangle} + first[i].edge] =
                    mesh.Triangles[first[1 - i].triangle];
        }
    }
    DumpDoubledEdges(analysis.OverlappingEdges);
    return analysis;
}

// Works on positions rather than vertices, so a key still fits after BuildVertexTable has replaced
// the vertices.
int FindNeighbEdgeIndex(const EdgeKey& key, const Triangle* t) {
    for (int k = 0; k < 3; ++k) {
        const GPointDouble &a = t->Corner(k), &b = t->Corner(NextCorner(k));
        if (IsSamePlace(a, key.first) && IsSamePlace(b, key.second)) return k;
        if (IsSamePlace(b, key.first) && IsSamePlace(a, key.second)) return k;
    }
    return -1;
}

std::vector<std::vector<Triangle*>> GroupByPiece(const DoubledEdge& edge) {
    // Reads the marks as they stand at the call, so it must run while they still name the pieces.
    // Within a group the triangles keep the order of the mesh.
    std::map<std::uint32_t, std::vector<Triangle*>> byMark;
    for (Triangle* const t : edge.Triangles) byMark[t->SearchNumber].push_back(t);
    std::vector<std::vector<Triangle*>> groups;
    for (auto& entry : byMark) groups.push_back(std::move(entry.second));
    return groups;
}

void BuildNeighborhoodOnDoubledEdges(const DoubledEdges& edges) {
    for (const DoubledEdge& edge : edges)
        for (const std::vector<Triangle*>& group : GroupByPiece(edge)) {
            // Where a fin stands on a tetrahedron, the edge has two groups: the two faces, which
            // get linked, and the fin, which ends here. In a group of more than two, only the
            // first two are linked.
            if (group.size() < 2) continue;
            const int first = FindNeighbEdgeIndex(edge.Key, group[0]), second = FindNeighbEdgeIndex(edge.Key, group[1]);
            if (first < 0 || second < 0) continue;  // ends that aren't finite
            group[0]->Neighbor[first] = group[1];
            group[1]->Neighbor[second] = group[0];
        }
}

void BuildVertexTable(GPolyhedron& mesh, const std::vector<std::uint32_t>& placeOfVertex, std::uint32_t collapsedMark) {
    std::vector<Triangle*> collapsed;
    std::vector<MeshVertex*> atPlace(placeOfVertex.size());
    for (Triangle* const t : mesh.Triangles)
        if (t->SearchNumber == collapsedMark) collapsed.push_back(t);
    // Collected first, because removing a triangle changes the table that the loop above goes
    // through.
    for (Triangle* const t : collapsed) mesh.RemoveTriAndDel(t);

    for (Triangle* const t : mesh.Triangles)
        for (MeshVertex*& corner : t->Vertex) {
            // Each corner is visited once and still points to its old vertex, for which
            // placeOfVertex was made. The first corner at a place supplies the position.
            MeshVertex*& merged = atPlace[placeOfVertex[corner->TableIndex]];
            if (!merged) {
                auto v = std::make_unique<MeshVertex>(corner->Position);
                mesh.Vertices.RecordNewElm(v.get());
                merged = v.release();
            }
            // Old vertices end up with no triangle, which lets the update below delete them.
            corner->TriUsing = nullptr;
            corner = merged;
            corner->TriUsing = t;
        }
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

void BuildMeshTopology(GPolyhedron& mesh, bool breakNonManifold) {
    const Data::Surface::MeshEdit edit(mesh);
    // The order of the steps matters. Unvisited marks are set first, since the edge analysis
    // overwrites them on collapsed triangles. All pieces must have grown before the doubled edges
    // are grouped by mark, and the cutting needs the merged vertices.
    const std::uint32_t unvisitedMark = Triangle::SearchNumInit(), collapsedMark = Triangle::SearchNumInit();
    for (Triangle* const t : mesh.Triangles) t->SearchNumber = unvisitedMark;
    const OverlapAnalysis analysis = ComputeOverlappingEdges(mesh, collapsedMark);
    for (Triangle* const t : mesh.Triangles)
        if (t->SearchNumber == unvisitedMark) GrowPiece(t, analysis.Opposite, unvisitedMark, collapsedMark);
    BuildNeighborhoodOnDoubledEdges(analysis.OverlappingEdges);
    BuildVertexTable(mesh, analysis.PlaceOfVertex, collapsedMark);
    if (!breakNonManifold) return;
    BreakNonManifoldVertex(mesh, analysis.OverlappingEdges);
    BreakNonManifoldEdge(analysis.OverlappingEdges);
}

}  // namespace kyl::IO::Surface::Experimental
