// A triangle pinches a corner by going when a border passes there already, and neither of its two edges at the corner
// belongs to that border. All walks around a vertex start from the triangle in question, so the vertices' own links
// may go stale on the way: they are renewed once, at the end.
#include "kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/toolbox/mesh/CrowdedFans_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/NearbyPairs_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::MeshToolbox {

using Data::Primitive::PreviousCorner;
using Data::Primitive::TriangleFanCursor;

namespace {

// Each triangle of the mesh only where it stands first. To be asked before any is deleted.
std::vector<Island> WithoutRepetitions(std::vector<Island> islands, const MeshCore& mesh) {
    std::vector<bool> isListed(mesh.Triangles.size());
    for (Island& island : islands) {
        for (Triangle*& t : island) {
            if (mesh.Triangles.IsPresent(t) && !isListed[t->TableIndex])
                isListed[t->TableIndex] = true;
            else
                t = nullptr;
        }
        std::erase(island, nullptr);
    }
    return islands;
}

bool IsOnFreeBorder(const Triangle* t) { return t->IsOnFreeBorder(); }

// By the rule at the top. Two edges to neighbours meet at the corner.
bool CanGoFromCorner(const Triangle& t, const MeshVertex& v, const CrowdedFans& fans) {
    const std::optional<int> freeEdges = fans.CountFreeEdges(v);
    return freeEdges ? *freeEdges == 0 : CanTriangleBeSafelyRemoved(t, v);
}

bool CanGo(const Triangle& t, const CrowdedFans& fans) {
    if (std::ranges::count(t.Neighbor, nullptr) > 1) return true;
    for (int k = 0; k < 3; ++k)
        if (!t.Neighbor[k]) return CanGoFromCorner(t, *t.Vertex[PreviousCorner(k)], fans);
    return std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) { return CanGoFromCorner(t, *v, fans); });
}

void DeleteIsland(const Island& island, MeshCore& mesh, CrowdedFans& fans, std::vector<bool>& isOfIsland,
                  bool onlyOnFreeBorder, RefusedTriangle refused) {
    const bool goesWhole = island.size() > 1 && IsIslandRemovable(island, fans, isOfIsland);
    std::vector<Triangle*> turns(island.rbegin(), island.rend());  // the last is next
    std::unordered_set<const Triangle*> waiting;
    while (!turns.empty()) {
        Triangle* const t = turns.back();
        turns.pop_back();
        if (goesWhole || ((!onlyOnFreeBorder || IsOnFreeBorder(t)) && CanGo(*t, fans))) {
            for (Triangle* const neighbour : t->Neighbor)
                if (waiting.erase(neighbour)) turns.push_back(neighbour);
            fans.BeforeRemoval(*t);
            mesh.RemoveTriAndDel(t);
        } else if (refused == RefusedTriangle::FollowsItsNeighbours) {
            waiting.insert(t);
        }
    }
}

// The octree follows each deletion. Only where thousands of slivers share a leaf, each would go through all of them: if
// many go, it is built anew in the end.
Data::Surface::MeshEdit EditFor(const std::vector<Island>& islands, MeshCore& mesh) {
    constexpr std::size_t ManyOfAll = 16;  // one in so many
    std::size_t count = 0;
    for (const Island& island : islands) count += island.size();
    if (ManyOfAll * count > mesh.Triangles.size() && Data::Surface::Details::IsFullOfFans(mesh))
        return Data::Surface::MeshEdit(mesh);
    return {mesh, Island()};
}

}  // namespace

void DeleteMarkedTriangles(const std::vector<unsigned>& triangleIndices, Mesh& mesh) {
    DeleteMarkedTriangles(FindIslands(Selection::IndicesToTriangles(mesh, triangleIndices)), mesh, false, nullptr);
}

void DeleteMarkedTriangles(const std::vector<Island>& islands, Mesh& mesh, bool onlyOnFreeBorder, Thermometer* progress,
                           RefusedTriangle refused) {
    MeshCore& polyhedron = CoreOf(mesh);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(polyhedron);  // files may have triangles turned over
    const Data::Surface::MeshEdit edit = EditFor(islands, polyhedron);
    const ScopeBase renewVertices([&] {
        polyhedron.UpdateTriUsing(MeshCore::DeleteUnused);
        polyhedron.SetAttribFreeEdge();
    });
    CrowdedFans fans(polyhedron);
    std::vector<bool> isOfIsland;
    General::ThermProgress steps(progress, double(islands.size()));
    for (const Island& island : WithoutRepetitions(islands, polyhedron)) {
        steps.Progress(1, General::ProgressMode::Increment);
        if (!onlyOnFreeBorder || std::ranges::any_of(island, IsOnFreeBorder))
            DeleteIsland(island, polyhedron, fans, isOfIsland, onlyOnFreeBorder, refused);
    }
}

bool CanTriangleBeSafelyRemoved(const Triangle& t, const MeshVertex& v) {
    const int corner = TriangleFanCursor(&t, &v, true).GetCorner();
    if (corner < 0 || !t.Neighbor[corner] || std::ranges::count(t.Neighbor, nullptr) == 2) return true;
    TriangleFanCursor at(&t, t.Vertex[corner], true);
    do at.Forward();
    while (at.IsInside() && at.GetTriangle() != &t);
    return at.GetState() != TriangleFanCursor::State::Border;
}

std::vector<unsigned> MarkLargeTriangleOnHolesBorder(const std::vector<Reconstruction::MeshHole>& holes,
                                                     double maximumLength) {
    std::vector<unsigned> marked;
    for (const Reconstruction::MeshHole& hole : holes) {
        hole.ForEachCell([&](const Data::Surface::KylContTriExtCell& cell) {
            const double length = (cell.Next->BorderVertex->Position - cell.BorderVertex->Position).Length();
            if (cell.BorderTriangle && length > maximumLength) marked.push_back(cell.BorderTriangle->TableIndex);
        });
    }
    std::ranges::sort(marked);
    marked.erase(std::unique(marked.begin(), marked.end()), marked.end());
    return marked;
}

}  // namespace kyl::Algo::MeshToolbox
