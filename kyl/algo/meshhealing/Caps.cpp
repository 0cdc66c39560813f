#include "kyl/algo/meshhealing/Caps_internal.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;

namespace {

// For each triangle, whether it belongs to a piece with a border that reaches about as far as the piece: the outline of
// a sheet, which has no inside. With a cap, its hills would be solids, and the cap their bottom. But the few among
// solids would keep these from being united, and get caps, too.
std::vector<bool> FindSheets(const Mesh& mesh, const std::vector<Reconstruction::MeshHole>& holes) {
    constexpr double OfPiece = 0.9;  // more than that of a cube without a face, 0.82
    const std::vector<Piece> pieces = FindPieces(mesh);
    std::vector<std::uint32_t> pieceOf(mesh.GetTriangleCount());
    for (std::uint32_t i = 0; i < pieces.size(); ++i)
        for (const Triangle* const t : pieces[i].Triangles) pieceOf[t->TableIndex] = i;
    std::vector<bool> isSheet(pieces.size());
    for (const Reconstruction::MeshHole& hole : holes)
        hole.ForEachCell([&, size = hole.GetBoundingBox().GetDiagonalLength()](const auto& cell) {
            const std::uint32_t piece = pieceOf[cell.BorderTriangle->TableIndex];
            if (size > OfPiece * pieces[piece].Box.GetDiagonalLength()) isSheet[piece] = true;
        });
    constexpr double Few = 0.5;  // of the area
    std::vector<bool> isOfSheet(mesh.GetTriangleCount());
    double area = 0.0;
    for (std::uint32_t t = 0; t < isOfSheet.size(); ++t) {
        isOfSheet[t] = isSheet[pieceOf[t]];
        if (isOfSheet[t]) area += mesh.GetTriangle(t).GetArea();
    }
    if (area < Few * mesh.ComputeSurface()) isOfSheet.assign(isOfSheet.size(), false);
    return isOfSheet;
}

}  // namespace

bool AddCaps(Mesh& mesh, Thermometer* progress) {
    using namespace Reconstruction;
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    const std::vector<bool> isOfSheet = FindSheets(mesh, holes);
    bool isAny = false;
    Thermometer onlyForStop(0.0, progress);
    for (MeshHole& hole : holes) {
        if (hole.IsEmpty() || isOfSheet[hole.GetContour()->First->BorderTriangle->TableIndex]) continue;
        isAny |= FillHole::Compute({.ProgressBar = &onlyForStop}, {&mesh, &hole}) == FillHole::ExitCode::Success;
        ThrowIfStopped(progress);
    }
    return isAny;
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
