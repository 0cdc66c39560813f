// Tangential relaxation: Laplacian smoothing without the part of each move that goes along the normal. All moves of a
// round are worked out from the same positions. The normal is taken from the triangles as they are then: a stored one
// is compressed, and would lead a vertex out of a tilted plane.
#include <cmath>
#include <ranges>
#include <span>
#include <vector>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/repair/TakeBackCrossings_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/KnownPlaces_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::Deformation::RemeshInternal {
namespace {

using namespace Multithread::TBBHelper;
using Multithread::Indices;
using Input = RemeshRelocateVertex::Input;
using ExitCode = RemeshRelocateVertex::ExitCode;

// Of a triangle, seen from one of its corners: the two others, in their order.
struct FarEdge {
    MeshVertex *From, *To;
};
using Ring = std::span<const FarEdge>;

using Rings = Collection::PackedLists<FarEdge>;  // of each vertex

Rings RingsOf(const Mesh& mesh) {
    return Rings(mesh.GetVertexCount(), [&](const auto& add) {
        for (const Triangle* const t : std::views::reverse(CoreOf(mesh).Triangles))
            for (int k = 0; k < 3; ++k)
                add(t->Vertex[k]->TableIndex,
                    FarEdge{t->Vertex[Data::Primitive::NextCorner(k)], t->Vertex[Data::Primitive::PreviousCorner(k)]});
    });
}

bool MayBeMoved(MeshVertex* v, bool useSelection, bool useSharpEdges) {
    return !v->GetAttribFreeEdge() && (!useSelection || v->GetAttribSelect()) &&
           (!useSharpEdges || SharpLinksOf(v).empty());
}

std::vector<MeshVertex*> FindCandidates(const Input& iParam, Mesh& mesh) {
    CoreOf(mesh).SetAttribFreeEdge();
    if (iParam.UseSelection) SelectInnerVertices(mesh);
    std::vector<MeshVertex*> candidates;
    for (MeshVertex* const v : mesh.GetVertices())
        if (MayBeMoved(v, iParam.UseSelection, iParam.UseSharpEdges)) candidates.push_back(v);
    return candidates;
}

// To the mean of the vertex and its neighbours.
GVector3 ToPlainCenter(const MeshVertex* v, Ring ring) {
    GVector3 sum;
    for (const FarEdge& edge : ring) sum += edge.From->Position - v->Position;
    return sum / double(ring.size() + 1);
}

// To the mean of the triangles' centroids, each weighted by its area over its wanted length squared.
GVector3 ToWeightedCenter(MeshVertex* v, Ring ring) {
    GVector3 sum;
    double weights = 0.0;
    for (const FarEdge& edge : ring) {
        const GVector3 from = edge.From->Position - v->Position, to = edge.To->Position - v->Position;
        const double length = (SizingOf(v) + SizingOf(edge.From) + SizingOf(edge.To)) / 3.0;
        const double weight = Cross(from, to).Length() / (length * length);
        sum += (from + to) * (weight / 3.0);
        weights += weight;
    }
    return weights > 0.0 && std::isfinite(weights) ? sum / weights : GVector3();
}

// How many triangles of the ring show their back when their common corner lies at the apex.
std::ptrdiff_t CountTurned(Ring ring, const GPointDouble& apex, const GVector3& normal) {
    return std::ranges::count_if(ring, [&](const FarEdge& edge) {
        return Dot(Cross(edge.From->Position - apex, edge.To->Position - apex), normal) <= 0.0;
    });
}

// Beside a hole with a dense rim the centre may lie beyond the rim, where triangles would turn over: then there is no
// move.
GVector3 TangentialMove(MeshVertex* v, Ring ring, bool isAdaptive) {
    GVector3 normal;
    for (const FarEdge& edge : ring)
        normal += Cross(edge.From->Position - v->Position, edge.To->Position - v->Position);
    const double square = normal.SquareLength();
    if (!(square > 0.0) || !std::isfinite(square)) return {};
    const GVector3 toCentre = isAdaptive ? ToWeightedCenter(v, ring) : ToPlainCenter(v, ring);
    const GVector3 move = toCentre - normal * (Dot(toCentre, normal) / square);
    const std::ptrdiff_t turned = CountTurned(ring, v->Position + move, normal);
    return turned == 0 || turned <= CountTurned(ring, v->Position, normal) ? move : GVector3();
}

void Relax(const Input& iParam, Mesh& mesh, const std::vector<MeshVertex*>& candidates, Thermometer* gauge) {
    if (candidates.empty()) return;
    const Rings rings = RingsOf(mesh);
    std::vector<GVector3> moves(candidates.size());
    General::ThermProgress progress(gauge, iParam.Iterations);
    for (int round = 0; round < iParam.Iterations; ++round) {
        ParallelForEach(Indices(candidates), [&](std::size_t i) {
            moves[i] = TangentialMove(candidates[i], rings[candidates[i]->TableIndex], iParam.UseAdaptiveSizing);
        });
        ParallelForEach(Indices(candidates), [&](std::size_t i) { candidates[i]->Position += moves[i]; });
        DebugTool::Dump().Mesh("RemeshRelocateVertex_Mesh", mesh);
        progress.Progress(1, ProgressMode::Increment);
    }
}

using Places = std::vector<GPointDouble>;  // of the vertices, by TableIndex

// In a thin wall, the nearest place may lie on its other side. So one that faces the other way only counts if there is
// no other within an edge's length; or if moves have turned the vertex's own triangles over. On a flat surface nothing
// faces the way of a fold, however long one looks, and folds are taken back anyway.
GPointDouble PlaceOnSurface(const MeshVertex* v, Ring ring, const Places& before, const Mesh& surface) {
    using Projection::ProjectPointOnMesh;
    const auto formerPlace = [&before](const MeshVertex* each) { return before[each->TableIndex]; };
    GVector3 normal, formerNormal;
    double longest = 0.0;
    for (const FarEdge& edge : ring) {
        const GVector3 from = edge.From->Position - v->Position;
        normal += Cross(from, edge.To->Position - v->Position);
        formerNormal += Cross(formerPlace(edge.From) - formerPlace(v), formerPlace(edge.To) - formerPlace(v));
        longest = std::max(longest, from.SquareLength());
    }
    const auto [nearest, code] = ProjectPointOnMesh::Compute({.Mesh = surface, .PointToProject = v->Position});
    if (code != ProjectPointOnMesh::ExitCode::Success) return v->Position;
    if (!(Dot(nearest.ProjectionTriangle->GetNormal(0), normal) < 0.0) || Dot(formerNormal, normal) < 0.0)
        return nearest.ProjectedPoint;
    const auto [facing, facingCode] =
        ProjectPointOnMesh::Compute({.Mesh = surface, .PointToProject = v->Position, .PointScanDir = normal});
    const bool isInReach = facingCode == ProjectPointOnMesh::ExitCode::Success &&
                           (facing.ProjectedPoint - v->Position).SquareLength() <= longest;
    return isInReach ? facing.ProjectedPoint : nearest.ProjectedPoint;
}

// Puts each vertex on the nearest place of a surface, for which the sides of a thin wall are two. Sharp vertices have
// never left it.
void PutOnSurface(Mesh& mesh, const Places& before, const Mesh& surface, bool useSharpEdges, Thermometer* gauge) {
    const Rings rings = RingsOf(mesh);
    Places places(mesh.GetVertexCount());
    const auto place = [&](std::uint32_t i) {
        MeshVertex* const v = &mesh.GetVertex(i);
        const bool isThere = useSharpEdges && !SharpLinksOf(v).empty();
        places[i] = isThere ? v->Position : PlaceOnSurface(v, rings[i], before, surface);
    };
    constexpr std::size_t Grain = 16;  // beside thousands of slivers, a search takes milliseconds
    ParallelForEach(Indices<std::uint32_t>(0, mesh.GetVertexCount(), Grain), place, gauge);
    for (MeshVertex* const v : mesh.GetVertices()) v->Position = places[v->TableIndex];
}

Places PlacesOf(const Mesh& mesh) {
    Places places;
    for (const MeshVertex* const v : mesh.GetVertices()) places.push_back(v->Position);
    return places;
}

// The corner of a border draws all that lies beyond it, also vertices of another sheet, and edges of both could then
// become one with three triangles. So a vertex goes back when it comes to the place of another.
void TakeBackMeetings(Mesh& mesh, const Places& before) {
    Partition::KnownPlaces formerPlaces, places;
    for (const bool hasMoved : {false, true})
        for (MeshVertex* const v : mesh.GetVertices()) {
            const GPointDouble& former = before[v->TableIndex];
            if ((v->Position != former) != hasMoved) continue;
            const bool wasAlone = formerPlaces.Add(former);
            if (!places.Add(v->Position) && wasAlone) v->Position = former;
        }
}

// Moves that are sound one by one may turn a triangle over together, and so may the projection beside a rim. And a tiny
// solid may shrink into a point. Then all corners of the triangle go back to where they were.
void TakeBackFolds(Mesh& mesh, const Places& before) {
    constexpr double LeastArea = 1e-6;  // of the former one
    const auto formerPlace = [&before](const MeshVertex* v) { return before[v->TableIndex]; };
    for (bool isFolded = true; isFolded;) {
        isFolded = false;
        for (const Triangle* const t : mesh.GetTriangles()) {
            const GVector3 formerNormal(formerPlace(t->Vertex[0]), formerPlace(t->Vertex[1]), formerPlace(t->Vertex[2]),
                                        false);
            if (!(Dot(formerNormal, t->GetNormal(0)) < LeastArea * formerNormal.SquareLength())) continue;
            for (MeshVertex* const v : t->Vertex) {
                // In a triangle without area rounding may turn the normal, though no corner has moved.
                isFolded |= (v->Position - formerPlace(v)).SquareLength() > 0.0;
                v->Position = formerPlace(v);
            }
        }
    }
}

ExitCode RunWithoutNormals(const Input& iParam, Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    const Places before = PlacesOf(mesh);
    const std::vector<MeshVertex*> candidates = FindCandidates(iParam, mesh);
    DebugTool::Dump().Mesh("RemeshRelocateVertex_Mesh", mesh);

    const Data::Surface::MeshEdit edit(mesh.Convert());
    ProgressStages stages(iParam.Thermo, {0.7, 0.2, 0.1});
    Relax(iParam, mesh, candidates, stages.Next());
    const bool isReferenceEmpty = iParam.ReferenceMesh && iParam.ReferenceMesh->IsEmpty();
    if (iParam.ReferenceMesh && !isReferenceEmpty) {
        PutOnSurface(mesh, before, *iParam.ReferenceMesh, iParam.UseSharpEdges, stages.Next());
        TakeBackMeetings(mesh, before);
    }
    TakeBackFolds(mesh, before);
    if (iParam.AvoidCrossings)  // sheets touch along sharp edges
        Data::Surface::Details::TakeBackCrossings(CoreOf(mesh), before, stages.Next(), iParam.UseSharpEdges);
    return isReferenceEmpty ? ExitCode::EmptyReferenceMesh : ExitCode::Success;
}

ExitCode Run(const Input& iParam, Mesh& mesh) {
    const ScopeBase carried = Data::Surface::KeepCarriedData(mesh.Convert());
    const ExitCode code = RunWithoutNormals(iParam, mesh);
    if (code != ExitCode::EmptyMesh) mesh.UpdateNormals();
    return code;
}

}  // namespace

ExitCode RelocateWithoutNormals(const Input& iParam, Mesh& mesh) {
    return RunAlgorithm(ExitCode::UnexpectedError, RunWithoutNormals, iParam, mesh);
}

ExitCode RemeshRelocateVertex::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation::RemeshInternal
