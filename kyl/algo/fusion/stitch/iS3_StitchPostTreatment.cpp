// The last phase. What is left of the overlapping mesh still tells where its surface was, so vertices of the result can
// be placed between the two. All new places are found before any vertex moves.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/algo/fusion/stitch/iS3_FusionOverlap_internal.h"
#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/algo/polish/reorganize/ReorganizeWithin_internal.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Surface::MeshEdit;

namespace {

std::uint8_t RingOf(const Triangle& t, const Rings& rings) {
    // A triangle counts by its corner nearest to the seam: with corners in BesideSeam, AroundZone
    // and Far it belongs to BesideSeam. Rings are looked up by TableIndex, so they hold only until
    // vertices are renumbered.
    return std::min({rings[t.Vertex[0]->TableIndex], rings[t.Vertex[1]->TableIndex], rings[t.Vertex[2]->TableIndex]});
}

std::vector<Triangle*> TrianglesUpTo(Ring ring, const MeshCore& mesh, const Rings& rings) {
    std::vector<Triangle*> triangles;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(triangles),
                         [&](const Triangle* t) { return RingOf(*t, rings) <= ring; });
    return triangles;
}

void PrepareForProjection(Mesh& mesh) {
    CoreOf(mesh).UpdateCompressedNormal(MeshCore::NormalUpdate::VerticesAndTriangles);
    // The tree is waited for because projections start right after, from several threads.
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
}

// placeOf(vertex) gives a new place, or nothing.
template <class PlaceOf>
void MoveVertices(MeshCore& mesh, const PlaceOf& placeOf) {
    // One slot for each vertex, by its index. Each is written once, so the threads need no lock,
    // but placeOf may only read what it shares with them.
    std::vector<std::optional<GPointDouble>> places(mesh.Vertices.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(places),
                                            [&](std::size_t i) { places[i] = placeOf(*mesh.Vertices[i]); });
    // The octree goes because it would still hold the places that the vertices are about to leave.
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    for (MeshVertex* const v : mesh.Vertices) {
        if (!places[v->TableIndex]) continue;
        v->Position = *places[v->TableIndex];
        // The old normal belongs to the old place. PostTreatment fills in the missing ones.
        v->ResetCompressedNormal();
    }
}

// Flips and smoothing, which go by the selection. The triangles get theirs back.
void ReshapeZone(Mesh& mesh, const Rings& rings, const StitchMeshes::Input& options, Thermometer* progress) {
    const std::vector<Triangle*> zone = TrianglesUpTo(BesideSeam, CoreOf(mesh), rings);
    std::vector<Triangle*> selected;
    std::ranges::copy_if(CoreOf(mesh).Triangles, std::back_inserter(selected), &Triangle::IsSelected);
    // This also runs when an exception leaves the function. The vertices don't get their former
    // selection back: all of them end up selected.
    const ScopeBase restoreSelection([&] {
        mesh.SelectAllVertices();
        mesh.UnselectAllTriangles();
        for (Triangle* const t : selected) t->Flags |= Triangle::SelectedFlag;
    });
    mesh.UnselectAllTriangles();
    for (Triangle* const t : zone) t->Flags |= Triangle::SelectedFlag;
    // Vertices go by their own ring, which is stricter than for triangles: the outer corners of
    // the zone's triangles stay unselected.
    for (MeshVertex* const v : CoreOf(mesh).Vertices) v->SetAttribSelect(rings[v->TableIndex] <= BesideSeam);

    // Both are held to the tolerance, or they would cut off corners.
    using Polish::MeshSmoothing, Polish::ReorganizeRecords;
    const bool isThorough = options.ReorganizeSewingZone;
    const ReorganizeRecords::Input flips{.MaxIteration = isThorough ? 5u : 2u,
                                         .NeighborLevel = isThorough ? 1u : 0u,
                                         .MinTriangleAngle = Unit::Radian(1.0471975511965976e-3),  // 0.06 degrees
                                         .Thermo = progress};
    if (Polish::ReorganizeWithin(options.ToleranceDistance, flips, zone) == ReorganizeRecords::ExitCode::Interrupted)
        throw Exception::E_Exception("The sewing zone couldn't be reorganised.");
    // The flips are done for either of the two options, the smoothing only for this one.
    if (!options.ModifySewingZone) return;
    const MeshSmoothing::Input smoothing{.Intensity = 2,
                                         .MaxDistance = options.ToleranceDistance,
                                         .NeighborLevel = isThorough ? std::optional(2u) : std::nullopt,
                                         .Thermo = progress};
    MeshSmoothing::Compute(smoothing, {mesh});  // where its flips would make triangles cross, the mesh stays as it is
    // The outcome of the smoothing isn't looked at, so a stop has to be asked for here.
    ThrowIfStopped(progress);
}

// The share of the overlapping mesh in the place of a vertex. It falls off from the seam: towards a half when a mean
// surface follows, else towards nothing.
double BlendWeight(int ring, bool withMeanSurface) {
    // For rings 0, 1 and 2 the weights are about 0.83, 0.70 and 0.59 with a mean surface, and
    // 0.75, 0.5 and 0.25 without. The first row tends to the half that ProjectThisOnOverlap gives
    // farther out, so no step arises between the two.
    const int ringsLeft = 3 - ring;
    return withMeanSurface ? 0.5 * std::pow(1.182, ringsLeft) : 0.25 * ringsLeft;
}

}  // namespace

Rings iS3_FusionOverlap::ExtendRegion(const MeshCore& mesh, const std::vector<MeshVertex*>& seam) {
    Rings rings(mesh.Vertices.size(), Far);
    for (const MeshVertex* const v : seam) rings[v->TableIndex] = OnSeam;
    // The nearer ring must come first. Rings change while the triangles are visited, but a vertex
    // that has just got the current ring doesn't pass the strict comparison, so each pass grows by
    // one row of triangles only.
    for (const std::uint8_t ring : {BesideSeam, AroundZone})
        for (const Triangle* const t : mesh.Triangles)
            if (RingOf(*t, rings) < ring)
                for (const MeshVertex* const v : t->Vertex) rings[v->TableIndex] = std::min(rings[v->TableIndex], ring);
    return rings;
}

void iS3_FusionOverlap::ModifySewingZone(Mesh& base, const Mesh& overlapping, const Rings& rings, const Reach& reach,
                                         const StitchMeshes::Input& options) {
    // Declared first, so that it ends last, after the vertices have moved.
    const ScopeBase carried = Data::Surface::KeepCarriedData(base.Convert());  // vertices slide far on long triangles
    StopGauge onlyForStop(options.ProgressBar);
    // Copied before the flips and the smoothing, so that places are found on the surface as it was
    // sewn. It reaches farther than the vertices that move, which may have slid sideways.
    Mesh before = Data::Surface::SubMesh(TrianglesUpTo(AroundZone, CoreOf(base), rings)).ToMesh();
    PrepareForProjection(before);
    ReshapeZone(base, rings, options, &onlyForStop);
    const auto placeOf = [&](const MeshVertex& v) -> std::optional<GPointDouble> {
        if (rings[v.TableIndex] > BesideSeam) return {};
        const auto onBase = ProjectVertexOnSurface(v, before, reach),
                   onOverlap = ProjectVertexOnSurface(v, overlapping, reach);
        // With only one surface in reach, the vertex goes all the way to that one; with none, it
        // stays.
        if (!onBase || !onOverlap) return onBase ? onBase : onOverlap;
        return *onBase + BlendWeight(rings[v.TableIndex], options.MeanOverlappingSurface) * (*onOverlap - *onBase);
    };
    Deformation::Refinement::MoveWithoutCrossings(
        base.Convert(), [&] { MoveVertices(CoreOf(base), placeOf); }, &onlyForStop);
}

void iS3_FusionOverlap::ProjectThisOnOverlap(Mesh& base, const Mesh& overlapping, const Rings& rings,
                                             const Reach& reach) {
    // Takes just the vertices that ModifySewingZone leaves alone, so none is averaged twice. One
    // that is 0.2 from its projection moves by 0.1; one without a projection stays.
    MoveVertices(CoreOf(base), [&](const MeshVertex& v) -> std::optional<GPointDouble> {
        const auto other =
            rings[v.TableIndex] > BesideSeam ? ProjectVertexOnSurface(v, overlapping, reach) : std::nullopt;
        if (!other) return {};
        return v.Position + 0.5 * (*other - v.Position);
    });
    base.SelectAllVertices();
}

void iS3_Stitch::PostTreatment() {
    MeshCore& base = CoreOf(m_BaseMesh);
    const bool rebuildsZone = (m_Param.ModifySewingZone || m_Param.ReorganizeSewingZone) && !m_Seam.empty();
    if (rebuildsZone || m_Param.MeanOverlappingSurface) {
        PrepareForProjection(m_OverlappingMesh);
        // If the zone isn't rebuilt, the empty seam leaves all vertices Far, and the mean surface
        // then takes in those at the seam too.
        const Rings rings = iS3_FusionOverlap::ExtendRegion(base, rebuildsZone ? m_Seam : std::vector<MeshVertex*>());
        if (rebuildsZone)
            iS3_FusionOverlap::ModifySewingZone(m_BaseMesh, m_OverlappingMesh, rings, m_Reach, m_Param), Step();
        if (m_Param.MeanOverlappingSurface)
            iS3_FusionOverlap::ProjectThisOnOverlap(m_BaseMesh, m_OverlappingMesh, rings, m_Reach), Step();
    }
    RemoveFoldedBorderTriangles(base, LossReach * m_Reach.MaxDistance);
    // This may delete vertices that m_Seam still points to, so the seam mustn't be read from here
    // until it is cleared. The rings are out of date as well.
    base.UpdateTriUsing(MeshCore::DeleteUnused);
    const auto updateNormals = [&] {
        // Triangles come first and are all renewed; of the vertices, only those whose normal was
        // reset or never set.
        base.UpdateCompressedNormal(MeshCore::NormalUpdate::Triangles);
        base.UpdateCompressedNormal(MeshCore::NormalUpdate::MissingVertices);
    };
    updateNormals();
    const std::vector<std::uint32_t> twisted = FindTwistedCorners(m_BaseMesh.Convert());
    m_Seam.clear();  // some of its vertices may be gone
    if (!twisted.empty()) {
        RemakeAround(twisted);
        updateNormals();
        // Asked again after the repair, so only twists that outlast it are reported.
        m_IsTwisted = !FindTwistedCorners(m_BaseMesh.Convert()).empty();
    }
    // A gap found while sewing stays on record. There is no lasting border when the meshes were
    // joined along common edges, as Setup returns before it is made.
    m_HasGap = m_HasGap || (m_LastingBorder && m_LastingBorder->IsExceededBy(m_BaseMesh));
    Step();
}

}  // namespace kyl::Algo::Fusion::Stitch
