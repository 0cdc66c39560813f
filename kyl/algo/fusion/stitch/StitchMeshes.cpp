// The checks, and what the meshes keep across the work. The method is told in iS3_Stitch_internal.h.
#include "kyl/algo/fusion/stitch/StitchMeshes.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/TJunctions_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Fusion {

using Data::Primitive::NextCorner;
using ExitCode = StitchMeshes::ExitCode;

namespace {

bool HasOctree(const Mesh& mesh) { return mesh.Convert().GetOptimStructState() != MeshCore::OptimStructState::None; }

void LeaveOctree(Mesh& mesh, bool isWanted) {
    if (isWanted)
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    else
        mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Cancel);
}

// Also where the two triangles face opposite ways, which leaves it to the orientation to turn one of their pieces.
void LinkFreeEdges(MeshCore& mesh) {
    struct FreeEdge {
        std::pair<std::uint32_t, std::uint32_t> Ends;
        Triangle* Face;
        int Edge;
    };
    std::vector<FreeEdge> edges;
    for (Triangle* const t : mesh.Triangles)
        for (const int k : {0, 1, 2})
            if (!t->Neighbor[k])
                edges.push_back({std::minmax({t->Vertex[k]->TableIndex, t->Vertex[(k + 1) % 3]->TableIndex}), t, k});
    std::ranges::stable_sort(edges, {}, &FreeEdge::Ends);
    const auto areEqual = [&](std::size_t i) { return i < edges.size() && edges[i].Ends == edges[i - 1].Ends; };
    for (std::size_t i = 1; i < edges.size(); ++i) {
        if (!areEqual(i)) continue;
        if (!areEqual(i + 1)) Data::Surface::Link(edges[i - 1].Face, edges[i - 1].Edge, edges[i].Face, edges[i].Edge);
        while (areEqual(i)) ++i;  // three or more have no obvious partners
    }
}

// In files, a row of edges may lie along a longer one. Both sides of such a crack are borders with the mesh itself
// beyond them, and a seam that meets one would lose its way; as it would beside a triangle with a repeated corner.
void CloseCracks(Mesh& mesh, double width) {
    Data::Surface::MeshEdit edit(mesh.Convert(), Data::Surface::MeshEdit::Octree::Drop);
    edit.SkipCheck();  // neighbours may face opposite ways until the mesh is oriented
    std::vector<Triangle*> collapsed;
    std::ranges::copy_if(mesh.Convert().Triangles, std::back_inserter(collapsed),
                         [](const Triangle* t) { return Data::Surface::HasRepeatedCorner(*t); });
    if (!collapsed.empty()) {
        mesh.Convert().RemoveTriFromPoly(collapsed);
        mesh.Convert().UpdateTriUsing();
    }
    Details::CloseTJunctions(mesh.Convert(), width, width, nullptr);
    LinkFreeEdges(mesh.Convert());
}

// No way leads along an edge without length. Vertices that short edges join become one. Where a mesh was cut, it must
// lie in the same place in both parts: the least that one of them had on the border.
void RemoveFlatBorderTriangles(GPolyhedron& mesh, double width) {
    Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    edit.SkipCheck();  // a one-sided surface has no orientation
    Collection::DisjointSets groups(mesh.Vertices.size());
    std::vector<bool> isOnBorder(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles) {
        for (const int edge : {0, 1, 2}) {
            const MeshVertex &a = *t->Vertex[edge], &b = *t->Vertex[NextCorner(edge)];
            if (!t->Neighbor[edge]) isOnBorder[a.TableIndex] = isOnBorder[b.TableIndex] = true;
            if ((b.Position - a.Position).Length() < width) groups.unite_lock_free(a.TableIndex, b.TableIndex);
        }
    }
    struct Group {
        GPointDouble Place;
        int VerticesLeft = 0;
    };
    std::unordered_map<std::uint32_t, Group> atBorder;
    for (const MeshVertex* const v : mesh.Vertices) {
        if (!isOnBorder[v->TableIndex]) continue;
        GPointDouble& place = atBorder.try_emplace(groups.find(v->TableIndex), Group{v->Position}).first->second.Place;
        place = std::min(place, v->Position, std::less<GPointDouble>());
    }
    std::unordered_map<const MeshVertex*, Group*> groupOf;
    for (const MeshVertex* const v : mesh.Vertices)
        if (const auto group = atBorder.find(groups.find(v->TableIndex)); group != atBorder.end())
            groupOf[v] = &group->second;

    mesh.FlatTriangleRepair(width, /*borderOnly=*/true);
    for (const MeshVertex* const v : mesh.Vertices)
        if (const auto group = groupOf.find(v); group != groupOf.end()) ++group->second->VerticesLeft;
    for (MeshVertex* const v : mesh.Vertices)
        if (const auto group = groupOf.find(v); group != groupOf.end() && group->second->VerticesLeft == 1)
            v->Position = group->second->Place;
}

// Within a tolerance of all the mesh, each edge of an outline would look through most of it. So the rest of a long one
// only counts where the meshes come nowhere near each other.
void Orient(Mesh& base, Mesh& overlapping, double tolerance) {
    constexpr double Near = 0.2;  // of the size
    const double near = std::min(tolerance, Near * base.ComputeMaxDimension());
    const auto orient = [&](double distance) {
        return Data::Surface::OrientTogether({&base.Convert(), &overlapping.Convert()}, distance);
    };
    if (orient(near) == GPolyhedron::OrientResult::NoEvidence && near < tolerance) orient(tolerance);
}

constexpr double Rounding = 1e-6;  // of the size, as files leave it

ExitCode RunStitcher(Mesh& base, Mesh& overlapping, const StitchMeshes::Input& iParam) {
    Stitch::iS3_Stitch stitcher(base, overlapping, iParam);
    stitcher.Setup();
    stitcher.Stitching();
    stitcher.PostTreatment();
    return stitcher.HasLostSurface() ? ExitCode::SurfaceLost
           : stitcher.IsTwisted()    ? ExitCode::SurfaceTwisted
                                     : ExitCode::Success;
}

ExitCode Run(const StitchMeshes::Input& iParam, StitchMeshes::InOut& ioParam) {
    Mesh &base = ioParam.BaseMesh, &overlapping = ioParam.OverlappingMesh;
    DebugTool::Dump().Mesh("StitchMeshes_BaseMesh", base);
    DebugTool::Dump().Mesh("StitchMeshes_OverlappingMesh", overlapping);
    if (!(iParam.ToleranceDistance > 0.0)) return ExitCode::BadToleranceDistance;
    if (base.IsEmpty() && overlapping.IsEmpty()) return ExitCode::BothMeshesEmpty;
    if (base.IsEmpty()) std::swap(base, overlapping);
    if (overlapping.IsEmpty()) return ExitCode::OneMeshEmpty;
    if (&base.Convert() == &overlapping.Convert()) return ExitCode::StitchingFailed;

    ExitCode code = ExitCode::Success;
    const bool baseHadOctree = HasOctree(base), overlappingHadOctree = HasOctree(overlapping);
    for (Mesh* const mesh : {&base, &overlapping}) {
        const double width = std::min(Rounding * mesh->ComputeMaxDimension(), iParam.ToleranceDistance);
        CloseCracks(*mesh, width);
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh->Convert());  // files may have triangles turned over
        RemoveFlatBorderTriangles(mesh->Convert(), width);
    }
    {
        using namespace Data::Surface::Details;
        const double enlargement = std::max(EnlargementOf(base.Convert()), EnlargementOf(overlapping.Convert()));
        const EnlargedScope enlargedBase(base, enlargement), enlargedOverlapping(overlapping, enlargement);
        StitchMeshes::Input input = iParam;
        input.ToleranceDistance *= enlargement;
        if (!input.KeepTriangleOrientation) Orient(base, overlapping, input.ToleranceDistance);
        code = RunStitcher(base, overlapping, input);
    }
    LeaveOctree(base, baseHadOctree);
    LeaveOctree(overlapping, overlappingHadOctree);
    if (iParam.ProgressBar) iParam.ProgressBar->ProgressUntilMaxi();  // also where some phases had nothing to do
    return code;
}

}  // namespace

ExitCode StitchMeshes::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.BaseMesh, ioParam.OverlappingMesh, iParam.ToleranceDistance, iParam.ModifySewingZone,
              iParam.ReorganizeSewingZone, iParam.MeanOverlappingSurface, iParam.KeepTriangleOrientation);
    return RunAlgorithm(ExitCode::StitchingFailed, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Fusion
