// Flips only exchange the triangles within a region, whose rim stays. So each region can go back by itself. In the end
// no flipped triangle crosses any other one, at the latest when none is left.
#include "kyl/algo/polish/reorganize/FlipsWayBack_internal.h"

#include <algorithm>

#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Polish {

using Data::Surface::Details::HarmJudge;
using Data::Surface::Details::IsSurelyClear;
using MeshHealing::Details::MayHaveFolds;

namespace {

std::vector<SavedTriangle> Save(const MeshCore& mesh) {
    std::vector<SavedTriangle> saved;
    saved.reserve(mesh.Triangles.size());
    for (Triangle* const t : mesh.Triangles) saved.emplace_back(*t);
    return saved;
}

}  // namespace

// Holds the live triangle by reference, so that must neither be freed nor move before Restore.
SavedTriangle::SavedTriangle(Triangle& t)
    : Tri(t),
      Vertex(std::to_array(t.Vertex)),
      Neighbor(std::to_array(t.Neighbor)),
      Flags(t.Flags),
      Coordinates(Data::Surface::TextureCoordinatesOf(t)) {
    if (Coordinates) FormerCoordinates = *Coordinates;
}

void SavedTriangle::Restore() const {
    std::ranges::copy(Vertex, Tri.Vertex);
    std::ranges::copy(Neighbor, Tri.Neighbor);
    Tri.Flags = Flags;
    if (Coordinates) *Coordinates = *FormerCoordinates;
}

FlipsWayBack::FlipsWayBack(MeshCore& mesh) : m_Mesh(mesh), m_Former(Save(mesh)) {}

void FlipsWayBack::TakeBackCrossings(Thermometer* progress) const {
    const auto isClear = [&] { return !MayHaveFolds(m_Mesh) && IsSurelyClear(m_Mesh, progress); };
    if (isClear()) return;
    const std::vector<SavedTriangle> flipped = Save(m_Mesh);
    for (const SavedTriangle& t : m_Former) t.Restore();
    // The judge is made while the mesh has its former triangles, so that their state is its
    // measure. The flipped ones return right after.
    const HarmJudge judge(m_Mesh, /*reach=*/0.0);
    for (const SavedTriangle& t : flipped) t.Restore();

    std::vector<char> isFlipped;
    // Filled in the order of the mesh but read by TableIndex, so the two must agree.
    for (const SavedTriangle& former : m_Former)
        isFlipped.push_back(!std::ranges::equal(former.Vertex, former.Tri.Vertex));
    Collection::DisjointSets regions(m_Mesh.Triangles.size());
    const auto unite = [&](const Triangle& t, const Triangle* n) {
        if (n && isFlipped[t.TableIndex] && isFlipped[n->TableIndex])
            regions.unite_lock_free(t.TableIndex, n->TableIndex);
    };
    // A flip changes which triangles are neighbours, so both the former and the present ones are
    // united. Otherwise a region could go back while a triangle that covers part of its area stays
    // flipped.
    for (const SavedTriangle& former : m_Former)
        for (const int k : {0, 1, 2}) unite(former.Tri, former.Neighbor[k]), unite(former.Tri, former.Tri.Neighbor[k]);

    do {
        std::vector<char> isHarmful(isFlipped.size());  // regions, by their roots
        // A twisted triangle that isn't flipped marks no region, since it has nothing to take
        // back. If only such triangles are found, the work is done.
        for (const std::uint32_t t : judge.FindTwisted(m_Mesh, progress)) isHarmful[regions.find(t)] |= isFlipped[t];
        if (std::ranges::find(isHarmful, true) == isHarmful.end()) return;

        const auto goesBack = [&](const Triangle* t) {
            return t && isFlipped[t->TableIndex] && isHarmful[regions.find(t->TableIndex)];
        };
        for (const SavedTriangle& former : m_Former) {
            // This is for triangles that stay as well: at the rim of a region, their link has to
            // return to the triangle that had the common edge before.
            for (const int k : {0, 1, 2})
                if (goesBack(former.Neighbor[k])) former.Tri.Neighbor[k] = former.Neighbor[k];
            if (!goesBack(&former.Tri)) continue;
            former.Restore();
            // The vertex may name a triangle that has it only in the flipped state, whereas this
            // one surely has it now.
            for (MeshVertex* const v : former.Vertex) v->TriUsing = &former.Tri;
        }
        // Has to wait until the loop is through, as goesBack reads these flags. Each round takes
        // back at least one region, so the rounds come to an end.
        for (std::uint32_t i = 0; i < isFlipped.size(); ++i) isFlipped[i] &= !isHarmful[regions.find(i)];
    } while (!isClear());
}

}  // namespace kyl::Algo::Polish
