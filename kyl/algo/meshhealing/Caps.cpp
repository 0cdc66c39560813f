#include "kyl/algo/meshhealing/Caps_internal.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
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

double WidthOf(const MeshHole& hole) {
    std::vector<GPointDouble> border;
    hole.ForEachCell([&](const auto& cell) { border.push_back(cell.BorderVertex->Position); });
    return WidthOf(border);
}

// A border that reaches about as far as the body is the outline of a sheet, which has no inside. With caps, its hills
// would be solids, and the caps their bottom. But one of three edges is a missing triangle, which may be half a side of
// a box.
bool IsOutline(const MeshHole& hole, double widthOfBody) {
    constexpr double OfSheet = 0.5;
    return hole.Size() > 3 && WidthOf(hole) > OfSheet * widthOfBody;
}

// By their triangles. What hangs in a hole by its corners is of the same body: without it, the hole would be wider, and
// its cap would lie on what is there already.
std::map<std::uint32_t, std::vector<unsigned>> FindBodies(Mesh mesh, Thermometer* onlyForStop) {
    DisjointSets bodyOf(mesh.GetTriangleCount());
    const auto unite = [&](const Triangle* a, const Triangle* b) {
        bodyOf.unite_lock_free(a->TableIndex, b->TableIndex);
    };
    for (const std::vector<Triangle*>& piece : Data::Surface::PiecesOf(mesh.Convert().Triangles))
        for (const Triangle* const t : piece) unite(piece[0], t);
    for (const MeshHole& hole : MeshHole::AllOf(mesh, onlyForStop))  // turns triangles over
        hole.ForEachCell([&](const auto& cell) { unite(cell.BorderTriangle, cell.Next->BorderTriangle); });
    std::map<std::uint32_t, std::vector<unsigned>> bodies;
    for (unsigned t = 0; t < mesh.GetTriangleCount(); ++t) bodies[bodyOf.find(t)].push_back(t);
    return bodies;
}

double WidthOf(const Mesh& body) {
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : body.GetVertices()) places.push_back(v->Position);
    return WidthOf(places);
}

// Where the borders of two bodies touch, they are linked. Cuts them apart where they face against each other and both
// have a hole, as two solids do with a hole over their joint. But what has its outline there, as a patch, or what such
// links close in, is only turned over.
void PartBodies(Mesh& mesh, Thermometer* onlyForStop) {
    if (!Data::Surface::HasLinkRunningOneWay(mesh.Convert())) return;
    const auto cutLinks = [](const Mesh& from, const std::vector<bool>& isWanted) {
        for (Triangle* const t : from.Convert().Triangles)
            for (int k = 0; k < 3; ++k)
                if (Data::Surface::RunsLikeNeighbor(*t, k) && isWanted[t->TableIndex] &&
                    isWanted[t->Neighbor[k]->TableIndex])
                    Data::Surface::CutLink(*t, k);
    };
    const Mesh parted = mesh.Clone();
    cutLinks(parted, std::vector<bool>(mesh.GetTriangleCount(), true));
    const auto isOpen = [&](unsigned t) { return std::ranges::count(mesh.GetTriangle(t).Neighbor, nullptr) > 0; };
    std::vector<bool> isAtHole(mesh.GetTriangleCount());
    for (const auto& [root, triangles] : FindBodies(parted.Clone(), onlyForStop)) {
        if (std::ranges::none_of(triangles, isOpen)) continue;
        Mesh body = PartOf(parted, triangles);
        const double width = WidthOf(body);
        for (const MeshHole& hole : MeshHole::AllOf(body, onlyForStop))
            if (!IsOutline(hole, width))
                hole.ForEachCell(
                    [&, &ids = triangles](const auto& cell) { isAtHole[ids[cell.BorderTriangle->TableIndex]] = true; });
    }
    cutLinks(mesh, isAtHole);
}

}  // namespace

Mesh AddCaps(Mesh& mesh, Thermometer* progress) {
    if (mesh.IsClosed()) return {};
    // No cap may run through its own body: one that lay on it would lose surface. From so narrow a hole, that is next
    // to nothing, and where the surface beside it crosses itself, there is no other cap. The open end of a long pipe is
    // no pinhole, so it goes by the side of a square with the body's area.
    constexpr double OfPinhole = 0.005;
    StopGauge onlyForStop(progress);
    PartBodies(mesh, &onlyForStop);
    ThrowIfStopped(progress);
    std::vector<Mesh> caps;
    for (const auto& [root, triangles] : FindBodies(mesh.Clone(), &onlyForStop)) {
        Mesh body = PartOf(mesh, triangles);  // by itself: caps may run through others
        ThrowIfStopped(progress);
        const double width = WidthOf(body), side = std::sqrt(body.ComputeSurface());
        std::vector<MeshHole> holes = MeshHole::AllOf(body, &onlyForStop);
        const auto isOutline = [=](const MeshHole& hole) { return IsOutline(hole, width); };
        if (std::ranges::any_of(holes, isOutline)) continue;
        for (MeshHole& hole : holes) {
            const bool isPinhole = WidthOf(hole) < OfPinhole * side;
            // At joints and cracks it has to fold back.
            FillHole::Compute({.StopIfIntersection = !isPinhole, .ProgressBar = &onlyForStop, .MayFold = true},
                              {&body, &hole});
            ThrowIfStopped(progress);
        }
        std::vector<unsigned> added(body.GetTriangleCount() - triangles.size());
        std::iota(added.begin(), added.end(), unsigned(triangles.size()));
        if (!added.empty()) caps.push_back(PartOf(body, added));
    }
    if (caps.empty()) return {};
    Mesh all;
    all.AddMesh(std::move(caps), false, nullptr);
    mesh.AddMesh(all, false, nullptr);
    return all;
}

void RemoveCaps(Mesh& healed, const GPolyhedron& former, double tolerance) {
    const std::vector<std::uint32_t> added =
        Data::Surface::Details::HarmJudge(former, tolerance).FindAdded(healed.Convert());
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
    CloseCracks(healed, tolerance);  // they are open again
    TidyUp(healed);
}

}  // namespace kyl::Algo::MeshHealing::Details
