#include "kyl/algo/meshhealing/Caps_internal.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;
using Reconstruction::FillHole;
using Reconstruction::MeshHole;

namespace {

// How far they reach, however they are turned: from the first to the farthest one, and on to the farthest from there.
double WidthOf(const std::vector<GPointDouble>& places) {
    const auto farthestFrom = [&](const GPointDouble& from) {
        return *std::ranges::max_element(places, {}, [&](const GPointDouble& p) { return (p - from).SquareLength(); });
    };
    const GPointDouble end = farthestFrom(places[0]);
    return (farthestFrom(end) - end).Length();
}

// Where the borders of two bodies touch, they are linked. Cuts them apart when they face against each other there, and
// both are open elsewhere, too: what is closed in by such links is only turned over.
void PartBodies(Mesh& mesh) {
    using Data::Surface::RunsLikeNeighbor;
    const auto forEachEdge = [&](const auto& visit) {
        for (Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) visit(*t, k);
    };
    DisjointSets bodyOf(mesh.GetTriangleCount());
    forEachEdge([&](const Triangle& t, int k) {
        if (t.Neighbor[k] && !RunsLikeNeighbor(t, k)) bodyOf.unite_lock_free(t.TableIndex, t.Neighbor[k]->TableIndex);
    });
    std::vector<bool> isOpen(mesh.GetTriangleCount());  // by the bodies' roots
    forEachEdge([&](const Triangle& t, int k) {
        if (!t.Neighbor[k]) isOpen[bodyOf.find(t.TableIndex)] = true;
    });
    forEachEdge([&](Triangle& t, int k) {
        if (RunsLikeNeighbor(t, k) && isOpen[bodyOf.find(t.TableIndex)] &&
            isOpen[bodyOf.find(t.Neighbor[k]->TableIndex)])
            Data::Surface::CutLink(t, k);
    });
}

// None of a piece with a border that reaches about as far as itself: that is the outline of a sheet, which has no
// inside. With caps, its hills would be solids, and the caps their bottom.
std::vector<MeshHole> FindHoles(Mesh& mesh) {
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    std::vector<std::uint32_t> pieceOf(mesh.GetTriangleCount());
    std::vector<double> widths;
    for (const auto& piece : Data::Surface::PiecesOf(mesh.Convert().Triangles)) {
        std::vector<GPointDouble> places;
        for (const Triangle* const t : piece) {
            pieceOf[t->TableIndex] = std::uint32_t(widths.size());
            for (const MeshVertex* const v : t->Vertex) places.push_back(v->Position);
        }
        widths.push_back(WidthOf(places));
    }
    const auto pieceAround = [&](const MeshHole& hole) {
        return pieceOf[hole.GetContour()->First->BorderTriangle->TableIndex];
    };
    constexpr double OfPiece = 0.5;
    std::vector<bool> isSheet(widths.size());
    for (const MeshHole& hole : holes) {
        std::vector<GPointDouble> places;
        hole.ForEachCell([&](const auto& cell) { places.push_back(cell.BorderVertex->Position); });
        if (WidthOf(places) > OfPiece * widths[pieceAround(hole)]) isSheet[pieceAround(hole)] = true;
    }
    std::erase_if(holes, [&](const MeshHole& hole) { return isSheet[pieceAround(hole)]; });
    return holes;
}

}  // namespace

bool AddCaps(Mesh& mesh, Thermometer* progress) {
    if (mesh.IsClosed()) return false;
    PartBodies(mesh);  // each with vertices of its own: else a border may lead from one to another
    Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::Links);
    const std::size_t formerCount = mesh.GetTriangleCount();
    StopGauge onlyForStop(progress);
    for (MeshHole& hole : FindHoles(mesh)) {
        FillHole::Compute({.ProgressBar = &onlyForStop}, {&mesh, &hole});  // what stays open in part holds nothing
        ThrowIfStopped(progress);
    }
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
