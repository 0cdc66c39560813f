/*
 * Merges border vertices that lie in one place, so that the filling meets one vertex there, and
 * splits them again where the fans are still apart afterwards. The constructor sorts the border
 * cells by place, checks each pair against the triangles around it and moves the second fan to the
 * first vertex. Part goes through the recorded twins once the filling is over; until then the
 * vertices given up stay without triangles.
 */
#include "kyl/algo/reconstruction/hole/TwinVertices_internal.h"

#include <algorithm>
#include <array>
#include <map>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

using Place = std::array<double, 3>;
Place PlaceOf(const MeshVertex& v) { return {v.Position.x, v.Position.y, v.Position.z}; }

std::vector<Triangle*> FanOf(Triangle& t, const MeshVertex& v) {
    std::vector<Triangle*> fan;
    WalkFan(&t, &v, [&fan](Triangle& each, int) { fan.push_back(&each); });
    return fan;
}

void Exchange(const std::vector<Triangle*>& fan, const MeshVertex* from, MeshVertex* to) {
    for (Triangle* const t : fan) t->Vertex[t->FindVertexIndex(from)] = to;
}

// Whether all that meets in a place can have one vertex, and no edge gets more than two triangles by it.
bool CanBeOne(const Place& place, const std::vector<Triangle*>& around) {
    std::map<Place, int> edges;  // by their other ends
    for (const Triangle* const t : around)
        for (const MeshVertex* const v : t->Vertex) ++edges[PlaceOf(*v)];
    // Taken out, so that only the other ends remain. At least one triangle must have a corner in
    // the place, or the extracted node would be empty.
    const auto count = edges.extract(place).mapped();
    int ends = 0;
    for (const auto& [end, triangles] : edges) {
        if (triangles > 2) return false;
        ends += triangles;
    }
    // Six triangles with one corner each in the place have 12 other ends. A triangle with two
    // corners there counts 2 but adds 1 end instead of 4, so it is refused.
    return ends == 2 * count;
}

// The border comes to a fan at its vertex, and goes on behind it.
void LeadAround(const MeshVertex& kept, MeshVertex& other, const std::vector<KylContTriExtCell*>& cells) {
    // Relies on Exchange having put the other vertex into its triangles already, while the cells
    // still name the kept one.
    const auto isOfOther = [&](const KylContTriExtCell* cell) {
        return cell->BorderTriangle && cell->BorderTriangle->FindVertexIndex(&other) >= 0;
    };
    KylContTriExtCell *behind = nullptr, *beyondGap = nullptr;
    for (KylContTriExtCell* const cell : cells) {
        if (cell->BorderVertex != &kept) continue;
        if (isOfOther(cell)) behind = cell;
        if (isOfOther(cell->Prev)) beyondGap = cell;
    }
    if (!behind || !beyondGap) return;
    behind->BorderVertex = &other;
    // If both are one cell, the border comes from this fan and returns to it, so the new name is
    // enough.
    if (behind != beyondGap) KylContTriExtList::SwapCountours(behind, beyondGap);
}

// The rings that the cells of some holes make after they were relinked.
std::vector<MeshHole> RingsOf(const std::vector<KylContTriExtCell*>& cells, const std::vector<MeshHole>& holes) {
    for (const MeshHole& hole : holes) {
        KylContTriExtList& list = *hole.GetContour();
        list.First = list.Last = nullptr;
        list.Count = 0;
    }
    std::vector<MeshHole> rings;
    std::unordered_set<const KylContTriExtCell*> met;
    for (KylContTriExtCell* const first : cells) {
        std::uint32_t count = 0;
        // The links must form closed rings, as the walk ends only at a cell already met. Later
        // cells of the same ring count 0.
        for (const KylContTriExtCell* cell = first; met.insert(cell).second; cell = cell->Next) ++count;
        if (count > 0) rings.emplace_back().GetContour()->Reset(first, count);
    }
    return rings;
}

}  // namespace

TwinVertices::TwinVertices(Mesh& mesh, const MeshHole& border) : m_Mesh(mesh) {
    std::vector<KylContTriExtCell*> cells;
    border.ForEachCell([&](KylContTriExtCell& cell) { cells.push_back(&cell); });
    const auto placeOf = [](const KylContTriExtCell* cell) { return PlaceOf(*cell->BorderVertex); };
    // Stable, so of the vertices in one place the one that comes first along the border is kept.
    std::ranges::stable_sort(cells, {}, placeOf);
    std::vector<std::pair<KylContTriExtCell*, KylContTriExtCell*>> pairs;
    std::map<Place, std::vector<Triangle*>> trianglesAt;
    for (std::size_t i = 1, first = 0; i < cells.size(); ++i) {
        if (placeOf(cells[i]) != placeOf(cells[first])) first = i;
        if (cells[i]->BorderVertex == cells[first]->BorderVertex || !cells[i]->BorderTriangle ||
            !cells[first]->BorderTriangle)
            continue;
        pairs.emplace_back(cells[first], cells[i]);
        trianglesAt[placeOf(cells[i])];
    }
    if (pairs.empty()) return;

    for (Triangle* const t : GetTrianglesInHoleBox(mesh, *border.GetContour()))
        for (const MeshVertex* const v : t->Vertex)
            if (const auto at = trianglesAt.find(PlaceOf(*v)); at != trianglesAt.end())
                if (at->second.empty() || at->second.back() != t) at->second.push_back(t);
    auto* const octree = Data::Surface::MeshExt(mesh).GetSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (const auto& [first, second] : pairs) {
        MeshVertex *const kept = first->BorderVertex, *const other = second->BorderVertex;
        const std::vector<Triangle*> fan = FanOf(*second->BorderTriangle, *other);
        const std::vector<Triangle*>& around = trianglesAt.at(PlaceOf(*kept));
        const auto hasOther = [other](const Triangle* t) { return t->FindVertexIndex(other) >= 0; };
        // The fan must hold all triangles found with the other vertex. If that had a second fan,
        // Exchange would leave it behind on a vertex that is recorded as merged.
        if (std::ranges::count_if(around, hasOther) != std::ssize(fan) || !CanBeOne(PlaceOf(*kept), around)) continue;
        Exchange(fan, other, kept);
        other->TriUsing = nullptr;
        if (octree && octree->RemoveVertex(other)) octree->InsertVertex(kept, 0.0, {}, nullptr, false);
        second->BorderVertex = kept;
        m_Twins.push_back({kept, other, first->BorderTriangle, second->BorderTriangle});
    }
}

void TwinVertices::Part(std::vector<MeshHole>& left) {
    Data::Surface::MeshExt mesh(m_Mesh);
    std::vector<KylContTriExtCell*> cells;
    for (const MeshHole& hole : left) hole.ForEachCell([&](KylContTriExtCell& cell) { cells.push_back(&cell); });
    bool isAnyApart = false;
    for (const auto& [kept, other, ofKept, ofOther] : m_Twins) {
        const std::vector<Triangle*> fan = FanOf(*ofOther, *kept);
        // Either the filling joined the two fans, or an earlier twin took this one along: with B
        // and C both merged into A, parting B also moves the triangles of C if they are now in its
        // fan.
        if (ofOther->FindVertexIndex(kept) < 0 || std::ranges::find(fan, ofKept) != fan.end()) {
            mesh.DeleteVertex(other);
            continue;
        }
        isAnyApart = true;
        Exchange(fan, kept, other);
        // The kept vertex may still refer to a triangle that has just left it, and the other has
        // referred to none since the merging.
        kept->TriUsing = ofKept;
        other->TriUsing = ofOther;
        LeadAround(*kept, *other, cells);
    }
    if (isAnyApart) left = RingsOf(cells, left);
}

}  // namespace kyl::Algo::Reconstruction::Details
