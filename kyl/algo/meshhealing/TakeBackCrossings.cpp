// Moves that are sound one by one may together push a surface through another that lies close. With all vertices back
// in their places nothing new would cross, so searching for crossings and stepping back from them comes to an end. Real
// meshes take two to five searches. All happens on a copy of the triangles in reach, and the mesh gets its outcome.
#include "kyl/algo/meshhealing/TakeBackCrossings_internal.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <stdexcept>
#include <utility>

#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/Retreat_internal.h"
#include "kyl/algo/toolbox/mesh/GetSubMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::MeshEdit;
using Places = std::vector<GPointDouble>;
using namespace Multithread::TBBHelper;

namespace {

using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

// The indices of those that lie where some have moved.
std::vector<unsigned> FindTrianglesInReach(const GPolyhedron& mesh, const Places& former) {
    const auto isMoved = [&](const MeshVertex* v) { return v->Position != former[v->TableIndex]; };
    // One box around all that has moved. It takes in the old and the new place of each corner, and
    // with them all places between, where a vertex may stop on its way back.
    const GBBox reach = ParallelReduce(
        MakeBlockedRange(mesh.Triangles), GBBox(),
        [&](const auto& chunk, GBBox box) {
            for (const Triangle* const t : chunk) {
                if (std::ranges::none_of(t->Vertex, isMoved)) continue;
                for (const MeshVertex* const v : t->Vertex) {
                    box.Update(v->Position);
                    box.Update(former[v->TableIndex]);
                }
            }
            return box;
        },
        [](const GBBox& a, const GBBox& b) { return a + b; });
    // Chars rather than vector<bool>, whose packed bits can't be written from several threads at
    // once.
    std::vector<char> isInReach(mesh.Triangles.size());
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](const Triangle* t) {
        GBBox box;
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
        isInReach[t->TableIndex] = box.Intersects(reach, false);
    });
    std::vector<unsigned> found;
    found.reserve(std::size_t(std::ranges::count(isInReach, true)));
    // Goes through the flags in order, so the indices ascend.
    for (unsigned i = 0; i < isInReach.size(); ++i)
        if (isInReach[i]) found.push_back(i);
    return found;
}

}  // namespace

// formerPlaces goes by the TableIndex of the vertices of the mesh. Until the final edit only the
// copy changes, so an early return or an exception leaves the mesh as it was.
void TakeBackCrossings(GPolyhedron& mesh, const Places& formerPlaces, Thermometer* progress) {
    const std::vector<unsigned> inReach = FindTrianglesInReach(mesh, formerPlaces);
    if (inReach.empty() || Data::Surface::Details::IsSurelyClear(mesh, inReach, progress)) return;
    // The wrapper must not own the mesh, which belongs to the caller.
    auto [copy, code] = MeshToolbox::GetSubMesh::Compute({Mesh(&mesh, Data::Conversion::DontTakeOwnership()), inReach});
    if (code != MeshToolbox::GetSubMesh::ExitCode::Success) throw std::runtime_error("The triangles can't be copied");
    GPolyhedron& part = copy.ExtractedMesh.Convert();
    // Leads from a vertex of the copy to its original. This relies on triangle i of the copy being
    // inReach[i], with its corners in the same order.
    std::vector<MeshVertex*> originals(part.Vertices.size());
    for (std::size_t i = 0; i < inReach.size(); ++i)
        for (int k = 0; k < 3; ++k)
            originals[part.Triangles[i]->Vertex[k]->TableIndex] = mesh.Triangles[inReach[i]]->Vertex[k];
    Places former;
    for (const MeshVertex* const v : originals) former.push_back(formerPlaces[v->TableIndex]);
    Pairs crossings = FindCrossingPairs(part, progress);
    if (crossings.empty()) return;

    // Swaps the present and the former places. A second call undoes the first, so the calls must
    // come in pairs: between them the copy shows the surface before the move, and Retreat below
    // needs the moved one.
    const auto exchange = [&] {
        for (MeshVertex* const v : part.Vertices) std::swap(v->Position, former[v->TableIndex]);
    };
    exchange();
    const Pairs formerCrossings = FindCrossingPairs(part, progress);
    exchange();
    // Surfaces that crossed before may now do so a triangle further on.
    std::vector<bool> isAtFormer(part.Vertices.size());
    for (const auto& [first, second] : formerCrossings)
        for (const std::uint32_t t : {first, second})
            for (const MeshVertex* const v : part.Triangles[t]->Vertex) isAtFormer[v->TableIndex] = true;
    // Only pairs with both triangles at a former crossing are excused. If 12 and 40 crossed
    // before, and now 13 and 40 do, where 13 shares a corner with 12, that is the old crossing
    // shifted. If just one of the two touches, the pair counts as new.
    const auto touchesFormer = [&](std::uint32_t t) {
        return std::ranges::any_of(part.Triangles[t]->Vertex,
                                   [&](const MeshVertex* v) { return isAtFormer[v->TableIndex]; });
    };
    Retreat retreat(part, former, /*leastShare=*/0.25);
    for (;;) {
        Pairs made;
        // Needs both lists sorted in the same way.
        std::ranges::set_difference(crossings, formerCrossings, std::back_inserter(made));
        std::erase_if(made, [&](const auto& pair) { return touchesFormer(pair.first) && touchesFormer(pair.second); });
        bool hasMoved = false;
        // The |= doesn't short-circuit, so each triangle of each new pair gets its step, also
        // after one has moved.
        for (const auto& [first, second] : made)
            for (const std::uint32_t t : {first, second}) hasMoved |= retreat.StepBack(*part.Triangles[t]);
        // Ends when no new pair is left, or when none of their triangles can go back any farther.
        if (!hasMoved) break;
        retreat.UnfoldTriangles();
        // Searched afresh, since what stepped back may now be in the way of something else.
        crossings = FindCrossingPairs(part, progress);
    }

    std::vector<Triangle*> changed;
    for (std::size_t i = 0; i < inReach.size(); ++i)
        if (retreat.HasSteppedBack(*part.Triangles[i])) changed.push_back(mesh.Triangles[inReach[i]]);
    {
        // The edit lives only in this block, so it is over before the normals are renewed.
        const MeshEdit edit(mesh, changed);
        for (const MeshVertex* const v : part.Vertices) originals[v->TableIndex]->Position = v->Position;
    }
    // The update below computes only missing normals, so those around the changed triangles must
    // be dropped first.
    for (const Triangle* const t : changed)
        for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
    mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
}

}  // namespace kyl::Algo::MeshHealing::Details
