#include "kyl/algo/meshhealing/TouchingSolids_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <map>
#include <memory>
#include <numbers>
#include <set>
#include <tuple>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

struct Spoke {
    double Angle = 0.0, Uncertainty = 0.0;
    EdgeTable::Side Side;
};

// Of triangles that lie on each other, those come first that face the following ones: as two solids that touch do.
auto OrderAmongEquals(const Spoke& spoke) {
    const std::int64_t owner = spoke.Side.Owner;
    return std::tuple(!spoke.Side.Rises, spoke.Side.Rises ? owner : -owner);
}

}  // namespace

std::vector<EdgeTable::Side> SortAround(const Mesh& mesh, std::uint32_t low, EdgeTable::Sides sides) {
    // In radians; the latter for triangles that are hardly higher than the contact tolerance.
    constexpr double FullTurn = 2.0 * std::numbers::pi, MostUncertain = 1e-4;
    const GPointDouble& start = mesh.GetVertex(low).Position;
    const GVector3 axis = (mesh.GetVertex(sides[0].High).Position - start).Normalized();
    const GVector3 x = GVector3::FindOrthogonal(axis), y = Cross(axis, x);
    std::vector<Spoke> spokes;
    for (const EdgeTable::Side& side : sides) {
        const GVector3 toApex = mesh.GetTriangle(side.Owner).Corner(PreviousCorner(side.Edge)) - start;
        const double atX = Dot(toApex, x), atY = Dot(toApex, y);
        spokes.push_back(
            {std::atan2(atY, atX), std::min(ContactTolerance / std::hypot(atX, atY), MostUncertain), side});
    }
    std::ranges::stable_sort(spokes, {}, &Spoke::Angle);

    // Begins behind the widest gap, so that no group of equals is divided.
    const auto gapBefore = [&](std::size_t i) {
        return i > 0 ? spokes[i].Angle - spokes[i - 1].Angle : spokes[0].Angle + FullTurn - spokes.back().Angle;
    };
    std::size_t first = 0;
    for (std::size_t i = 1; i < spokes.size(); ++i)
        if (gapBefore(i) > gapBefore(first)) first = i;
    for (std::size_t i = 0; i < first; ++i) spokes[i].Angle += FullTurn;
    std::ranges::rotate(spokes, spokes.begin() + std::ptrdiff_t(first));

    for (std::size_t i = 0, end = 0; i < spokes.size(); i = end) {
        for (end = i + 1; end < spokes.size(); ++end)
            if (gapBefore(end) > spokes[end].Uncertainty + spokes[end - 1].Uncertainty) break;
        std::ranges::stable_sort(spokes.begin() + std::ptrdiff_t(i), spokes.begin() + std::ptrdiff_t(end), {},
                                 OrderAmongEquals);
    }
    std::vector<EdgeTable::Side> around;
    for (const Spoke& spoke : spokes) around.push_back(spoke.Side);
    return around;
}

namespace {

// Which pieces, by the roots of their triangles, have a border or a fin, or aren't oriented alike.
std::vector<bool> FindOpenPieces(const EdgeTable& edges, DisjointSets& pieceOf) {
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) pieceOf.unite_lock_free(sides[0].Owner, side.Owner);
    });
    std::vector<bool> isOpen(pieceOf.size());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        const auto rising = std::ranges::count_if(sides, &EdgeTable::Side::Rises);
        if (2 * std::size_t(rising) != sides.size()) isOpen[pieceOf.find(sides[0].Owner)] = true;
    });
    return isOpen;
}

// The edges in which closed surfaces only touch.
struct Touches {
    DisjointSets corners;              // those that stay together; corner k of triangle t has the number 3 t + k
    std::set<std::uint32_t> vertices;  // at such edges
    std::vector<std::pair<EdgeTable::Side, EdgeTable::Side>> neighbors;  // there, with a solid between them

    explicit Touches(const Mesh& mesh) : corners(3 * mesh.GetTriangleCount()) {
        const EdgeTable edges(mesh);
        bool isAnyCrowded = false;
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) { isAnyCrowded |= sides.size() > 2; });
        if (!isAnyCrowded) return;

        DisjointSets pieceOf(mesh.GetTriangleCount()), sheetOf(mesh.GetTriangleCount());
        const std::vector<bool> isOpen = FindOpenPieces(edges, pieceOf);
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            if (sides.size() == 2) sheetOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
        });
        edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
            if (sides.size() > 2 && !isOpen[pieceOf.find(sides[0].Owner)]) return AddTouch(mesh, sheetOf, low, sides);
            for (const EdgeTable::Side& side : sides) Join(mesh, sides[0], side);
        });
    }

private:
    using Pairs = std::vector<std::pair<EdgeTable::Side, EdgeTable::Side>>;

    // As parentheses do, so that no sheet runs through another one.
    static void PairUp(const std::vector<EdgeTable::Side>& around, Pairs& pairs) {
        std::vector<EdgeTable::Side> open, early;
        const auto close = [&](const EdgeTable::Side& side) {
            pairs.emplace_back(open.back(), side);
            open.pop_back();
        };
        for (const EdgeTable::Side& side : around)
            if (!side.Rises)
                open.push_back(side);
            else if (open.empty())
                early.push_back(side);
            else
                close(side);
        std::ranges::for_each(early, close);
    }

    void AddTouch(const Mesh& mesh, const DisjointSets& sheetOf, std::uint32_t low, EdgeTable::Sides sides) {
        std::vector<EdgeTable::Side> around = SortAround(mesh, low, sides);
        assert(2 * std::size_t(std::ranges::count_if(around, &EdgeTable::Side::Rises)) == around.size());
        // What hangs together beside the edge stays together. Of the others, the backs tell where the solids are.
        Pairs pairs;
        for (const EdgeTable::Side& side : sides) {
            const auto isOfSheet = [&](const EdgeTable::Side& other) {
                return sheetOf.find(other.Owner) == sheetOf.find(side.Owner);
            };
            const auto other = std::ranges::find_if(
                sides, [&](const auto& candidate) { return isOfSheet(candidate) && candidate.Rises && !side.Rises; });
            if (other == sides.end() || std::ranges::count_if(sides, isOfSheet) != 2) continue;
            pairs.emplace_back(side, *other);
            std::erase_if(around, isOfSheet);
        }
        PairUp(around, pairs);
        for (const auto& [first, second] : pairs) {
            neighbors.emplace_back(first, second);
            Join(mesh, first, second);
        }
        vertices.insert({low, sides[0].High});
    }
    void Join(const Mesh& mesh, const EdgeTable::Side& a, const EdgeTable::Side& b) {
        for (const int k : {int(a.Edge), NextCorner(a.Edge)}) {
            const int same = mesh.GetTriangle(b.Owner).FindVertexIndex(mesh.GetTriangle(a.Owner).Vertex[k]);
            assert(same >= 0);
            corners.unite_lock_free(3 * a.Owner + std::uint32_t(k), 3 * b.Owner + std::uint32_t(same));
        }
    }
};

// Where one surface comes back to an edge of its own, both ends stay common, and only vertices between them help: one
// on each side, since an edge that ends within another one looks like a crossing.
void PartDoubleEdges(GPolyhedron& mesh, const Touches& touches) {
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::vector<Triangle*>> byEnds;
    const auto endsOf = [](const Triangle& t, int edge) {
        const std::uint32_t start = t.Vertex[edge]->TableIndex, end = t.Vertex[NextCorner(edge)]->TableIndex;
        return std::pair(std::min(start, end), std::max(start, end));
    };
    for (const auto& [a, b] : touches.neighbors) {
        Triangle &t = *mesh.Triangles[a.Owner], &n = *mesh.Triangles[b.Owner];
        std::vector<Triangle*>& there = byEnds[endsOf(t, a.Edge)];
        there.insert(there.end(), {&t, &n});
    }
    std::erase_if(byEnds, [](const auto& edge) { return edge.second.size() <= 2; });
    std::vector<Triangle*> around;
    for (const auto& [ends, there] : byEnds) around.insert(around.end(), there.begin(), there.end());
    Data::Surface::TrackedMesh tracked(mesh, nullptr);
    for (std::size_t i = 0; i < around.size(); ++i)
        for (int k = 0; k < 3; ++k) {
            Triangle& t = *around[i];
            if (!byEnds.contains(endsOf(t, k)) || Data::Surface::EdgeBack(t, k) < 0) continue;
            auto* const middle = new MeshVertex((t.Corner(k) + t.Corner(NextCorner(k))) * 0.5);
            mesh.Vertices.RecordNewElm(middle);
            const auto [near, far] = Data::Surface::SplitEdge(tracked, &t, k, *middle);
            around.insert(around.end(), {near, far});
            k = -1;  // the part has old edges, too
        }
}

}  // namespace

bool SeparateTouchingSolids(GPolyhedron& mesh) {
    Mesh handle(&mesh, Data::Conversion::DontTakeOwnership());
    const Touches touches(handle);
    if (touches.vertices.empty()) return false;

    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    std::map<std::pair<std::uint32_t, std::uint32_t>, MeshVertex*> copies;  // by vertex and set of corners
    std::map<std::uint32_t, std::uint32_t> keepers;                         // the set that keeps each vertex
    for (std::uint32_t i = 0; i < touches.corners.size(); ++i) {
        MeshVertex*& corner = mesh.Triangles[i / 3]->Vertex[i % 3];
        const std::uint32_t v = corner->TableIndex, set = touches.corners.find(i);
        if (!touches.vertices.contains(v) || keepers.try_emplace(v, set).first->second == set) continue;
        MeshVertex*& copy = copies[{v, set}];
        if (!copy) {
            auto made = std::make_unique<MeshVertex>(*corner);
            mesh.Vertices.RecordNewElm(made.get());
            copy = made.release();
        }
        corner = copy;
    }
    for (const auto& [a, b] : touches.neighbors) {
        mesh.Triangles[a.Owner]->Neighbor[a.Edge] = mesh.Triangles[b.Owner];
        mesh.Triangles[b.Owner]->Neighbor[b.Edge] = mesh.Triangles[a.Owner];
    }
    mesh.UpdateTriUsing();
    PartDoubleEdges(mesh, touches);
    handle.UpdateNormals();  // at such an edge they were means over both solids
    return true;
}

}  // namespace kyl::Algo::MeshHealing::Details
