#include "kyl/algo/meshhealing/Caps_internal.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;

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
    bool Contain(const Reconstruction::MeshHole& hole) const {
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

}  // namespace

bool AddCaps(Mesh& mesh, Thermometer* progress) {
    using namespace Reconstruction;
    std::vector<MeshHole> holes = MeshHole::AllOf(mesh);
    if (holes.empty()) return false;
    const Outlines outlines(mesh);
    std::erase_if(holes, [&](const MeshHole& hole) { return outlines.Contain(hole); });
    bool isAny = false;
    StopGauge onlyForStop(progress);
    for (MeshHole& hole : holes) {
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
