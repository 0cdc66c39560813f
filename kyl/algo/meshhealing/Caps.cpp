#include "kyl/algo/meshhealing/Caps_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;
using Reconstruction::FillHole;
using Reconstruction::MeshHole;

namespace {

// Whether a border reaches about as far as a piece on it: then it is the outline of a sheet, which has no inside. With
// a cap, its hills would be solids, and the cap their bottom.
class Outlines {
public:
    explicit Outlines(const Mesh& mesh) : m_SizeAt(mesh.GetTriangleCount()) {
        for (const auto& piece : Data::Surface::PiecesOf(mesh.Convert().Triangles)) {
            Data::Primitive::GBBox box;
            for (const Triangle* const t : piece)
                for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
            for (const Triangle* const t : piece) m_SizeAt[t->TableIndex] = box.GetDiagonalLength();
        }
    }
    bool Contain(const MeshHole& hole) const {
        constexpr double OfPiece = 0.5;  // the diagonals of their boxes
        const double size = hole.GetBoundingBox().GetDiagonalLength();
        bool isOutline = false;
        hole.ForEachCell(
            [&](const auto& cell) { isOutline |= size > OfPiece * m_SizeAt[cell.BorderTriangle->TableIndex]; });
        return isOutline;
    }

private:
    std::vector<double> m_SizeAt;  // of the piece that each triangle is in
};

// Where three surfaces meet in an edge, one of them has no neighbour, and a border may run along it. It is that of a
// hole if it goes on elsewhere. But where all three end, as the walls of a tray do, each way around is the border of
// some.
std::vector<MeshHole> FindHoles(Mesh& mesh) {
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    if (holes.empty()) return holes;
    enum class Edge : char { Paired, Junction, Free };
    std::vector<std::array<Edge, 3>> edges(mesh.GetTriangleCount());
    std::vector<std::uint32_t> freeEdges(mesh.GetVertexCount());
    const auto countSurfaces = [&](EdgeTable::Sides sides) {
        std::set<const MeshVertex*> beside;
        for (const EdgeTable::Side& side : sides)
            beside.insert(mesh.GetTriangle(side.Owner).Vertex[Data::Primitive::PreviousCorner(side.Edge)]);
        return beside.size();
    };
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        const Edge edge = sides.size() % 2 == 0                           ? Edge::Paired
                          : sides.size() == 1 || countSurfaces(sides) < 3 ? Edge::Free
                                                                          : Edge::Junction;
        for (const EdgeTable::Side& side : sides) edges[side.Owner][side.Edge] = edge;
        if (edge == Edge::Free) ++freeEdges[low], ++freeEdges[sides[0].High];
    });
    constexpr std::uint32_t WhereThreeEnd = 3;  // free edges, at the vertex
    std::erase_if(holes, [&](const MeshHole& hole) {
        bool isAnyFree = false, isOther = false;
        hole.ForEachCell([&](const auto& cell) {
            const Triangle& t = *cell.BorderTriangle;
            const Edge edge = edges[t.TableIndex][std::size_t(t.FindVertexIndex(cell.BorderVertex))];
            isAnyFree |= edge == Edge::Free;
            isOther |= edge == Edge::Paired || freeEdges[cell.BorderVertex->TableIndex] == WhereThreeEnd;
        });
        return !isAnyFree || isOther;
    });
    return holes;
}

// The triangles of caps that run through their own surface. Their border leads around two bodies, as where a tube
// stands on another one, and with the cap one of these would be inside out. Those that only lie on it may close a
// joint.
std::vector<unsigned> FindWrong(const std::vector<std::vector<Triangle*>>& caps, const Mesh& mesh) {
    DisjointSets surfaceOf(mesh.GetTriangleCount());
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) surfaceOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });
    const Data::Surface::Details::CrossingSearch search(mesh.Convert());
    std::vector<unsigned> wrong;
    for (const std::vector<Triangle*>& cap : caps) {
        const auto isOfSurface = [&](const auto& crossed) {  // those with true may only touch it
            return !crossed.second && surfaceOf.find(crossed.first->TableIndex) == surfaceOf.find(cap[0]->TableIndex);
        };
        if (std::ranges::any_of(search.FindCrossed(cap), isOfSurface))
            for (const Triangle* const t : cap) wrong.push_back(t->TableIndex);
    }
    return wrong;
}

}  // namespace

bool AddCaps(Mesh& mesh, Thermometer* progress) {
    std::vector<MeshHole> holes = FindHoles(mesh);
    if (holes.empty()) return false;
    const Outlines outlines(mesh);
    std::erase_if(holes, [&](const MeshHole& hole) { return outlines.Contain(hole); });
    const std::size_t formerCount = mesh.GetTriangleCount();
    std::vector<std::vector<Triangle*>> caps;
    StopGauge onlyForStop(progress);
    for (MeshHole& hole : holes) {
        const auto first = std::ptrdiff_t(mesh.GetTriangleCount());
        FillHole::Compute({.ProgressBar = &onlyForStop}, {&mesh, &hole});
        const auto& triangles = mesh.Convert().Triangles;
        if (first < std::ssize(triangles)) caps.emplace_back(triangles.begin() + first, triangles.end());
        ThrowIfStopped(progress);
    }
    if (caps.empty()) return false;
    DeleteWithVertices(mesh, FindWrong(caps, mesh));
    return mesh.GetTriangleCount() > formerCount;
}

void RemoveCaps(Mesh& healed, const GPolyhedron& former, double reach) {
    const std::vector<std::uint32_t> added =
        Data::Surface::Details::HarmJudge(former, reach).FindAdded(healed.Convert());
    std::vector<bool> isCap(healed.GetTriangleCount());
    for (const std::uint32_t t : added) isCap[t] = true;

    const EdgeTable edges(healed);
    DisjointSets capOf(healed.GetTriangleCount());
    DisjointSets rimOf(healed.GetVertexCount());
    std::vector<std::pair<std::uint32_t, std::uint32_t>> rims;  // a cap, and a vertex on its rim
    edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        const auto isOfCap = [&](const EdgeTable::Side& side) { return isCap[side.Owner]; };
        const auto first = std::ranges::find_if(sides, isOfCap);
        if (first == sides.end()) return;
        if (std::ranges::all_of(sides, isOfCap)) {
            for (const EdgeTable::Side& side : sides) capOf.unite_lock_free(first->Owner, side.Owner);
        } else {
            rimOf.unite_lock_free(low, sides[0].High);
            rims.emplace_back(first->Owner, low);
        }
    });
    std::map<std::uint32_t, std::uint32_t> firstRims;  // by cap
    std::vector<bool> stays(healed.GetTriangleCount());
    for (const auto& [triangle, vertex] : rims) {
        const std::uint32_t cap = capOf.find(triangle), rim = rimOf.find(vertex);
        if (firstRims.try_emplace(cap, rim).first->second != rim) stays[cap] = true;
    }
    std::vector<unsigned> removed;
    for (const std::uint32_t t : added)
        if (!stays[capOf.find(t)]) removed.push_back(t);
    if (removed.empty()) return;
    DeleteWithVertices(healed, removed);
    TidyUp(healed);
}

}  // namespace kyl::Algo::MeshHealing::Details
