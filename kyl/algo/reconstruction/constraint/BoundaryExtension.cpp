// The gap between a mesh and a line beside it is made into a hole, which the hole filler can close: a skirt is hung
// from the line, and welded to the mesh where the two touch. Afterwards the skirt is taken off again.
#include <algorithm>
#include <limits>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/reconstruction/constraint/ConstrainMesh_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/reconstruction/MeshFromContours.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Algo::Reconstruction::Constraining {

using DebugTool::Dump;
using Extraction::ExtractMeshAllFreeContour;
using Math::Utility::s_AbsoluteAccuracy;
using Partition::Segment::PolylineTree;

namespace {

const Multiline& ClosestContour(const Lines& contours, const Multiline& boundary) {
    const PolylineTree tree({boundary.begin(), boundary.end()});
    const Multiline* closest = &contours[0];
    double least = std::numeric_limits<double>::max();
    for (const Multiline& contour : contours)
        for (const GPointDouble& p : contour)
            if (const auto nearer = tree.FindNearest(p, least)) least = nearer->SquareDistance, closest = &contour;
    return *closest;
}

// Turns the skirt so that it continues the mesh; else the merge would let the larger of the two decide which side is
// up. False when it has no edge in common with the mesh's border.
bool OrientLikeMesh(Mesh& skirt, const Lines& borders) {
    skirt.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (const Multiline& border : borders) {
        for (unsigned i = 1; i < border.GetPointCount(); ++i) {
            const MeshVertex* const v = skirt.Convert().GetVertexNear(s_AbsoluteAccuracy, border[i - 1]);
            if (!v) continue;
            bool runsAlike = false, runsAgainst = false;
            Data::Primitive::WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) {
                runsAlike |= t.Corner(Data::Primitive::NextCorner(corner)).IsEqual(border[i]);
                runsAgainst |= t.Corner(Data::Primitive::PreviousCorner(corner)).IsEqual(border[i]);
            });
            if (runsAlike) skirt.FlipTriangleRotation(true, false);
            if (runsAlike || runsAgainst) return true;
        }
    }
    return false;
}

// As seen along the direction: a boundary high above the mesh leaves gaps so twisted that a patch in their mean plane
// would fold over it. A hole that can't be filled stays open.
void HoleFilling(Mesh& mesh, const Lines& contours, const GVector3& direction) {
    if (contours.empty()) return;
    Dump().Mesh("ConstrainMesh_HoleFilling_Before", mesh);
    for (MeshHole& whole : MeshHole_Helpers::ConvertFromMultilines(mesh, contours)) {
        if (whole.IsEmpty()) continue;
        for (MeshHole& hole : MeshHole::Split(std::move(whole)))  // where the boundary only touches the mesh
            FillHole2D::Compute({.ViewDirection = direction}, {&mesh, &hole});
    }
    Dump().Mesh("ConstrainMesh_HoleFilling_After", mesh);
}

// The merge has copied the triangles: they are found again by their centres.
void RemoveSkirt(Mesh& merged, const Mesh& skirt) {
    using Projection::ProjectPointOnMesh;
    merged.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    std::vector<unsigned> doomed;
    for (const Triangle* const t : skirt.GetTriangles()) {
        const auto [found, code] = ProjectPointOnMesh::Compute({merged, CenterOf(*t)});
        if (code == ProjectPointOnMesh::ExitCode::Success) doomed.push_back(found.ProjectionTriangle->TableIndex);
    }
    merged.DeleteTriangles(doomed);
    merged.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace

bool ExtendMeshToBoundary(Mesh& mesh, const Multiline& boundary, const GVector3& direction, Thermometer* gauge) {
    using Fusion::MergeMeshes;
    const Lines borders = ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours;
    if (borders.empty()) return false;
    const Multiline& closest = ClosestContour(borders, boundary);
    Dump().Multiline("ConstrainMesh_ExtendMeshToBoundary_ClosestContour", closest);

    GVector3 up;
    GPointDouble centre;
    closest.GetAverageNormal(up, centre);
    Multiline hem = boundary.Clone();
    hem.Translate(-up.Normalized());
    Dump().Multiline("ConstrainMesh_ExtendMeshToBoundary_ContourToJoin", boundary);
    Dump().Multiline("ConstrainMesh_ExtendMeshToBoundary_ContourToJoinTranslated", hem);
    auto [band, bandCode] = MeshFromContours::Compute({.Contours = {boundary, hem}, .UnflipOptimization = true});
    Mesh& skirt = band.OutputMesh;
    if (bandCode != MeshFromContours::ExitCode::Success || !OrientLikeMesh(skirt, borders)) return false;
    Dump().Mesh("ConstrainMesh_ExtendMeshToBoundary_Joined", skirt);

    // Merged with a skirt that has no values, the mesh would lose its own.
    if (Data::Surface::HasCarriedData(mesh.Convert())) Data::Surface::CarryOver(mesh.Convert(), skirt.Convert());
    ProgressStages progress(gauge, {3, 2});
    auto [welded, code] = MergeMeshes::Compute({.MeshToMerge = {skirt, mesh}, .ProgressBar = progress.Next()});
    if (code != MergeMeshes::ExitCode::Success) return false;
    Mesh merged;
    merged.AddMesh(std::move(welded.Meshes), /*orient=*/false, nullptr);
    Dump().Mesh("ConstrainMesh_ExtendMesh_MergeWithOffsetContour", merged);

    // All borders but the hem are holes. Size doesn't tell them apart: a gap may reach all the way round.
    Lines holes = ExtractMeshAllFreeContour::Compute({merged, progress.Next()}).Output.Contours;
    const auto isHem = [&](const Multiline& contour) {
        return std::any_of(contour.begin(), contour.end(), [&](const GPointDouble& p) { return p.IsEqual(hem[0]); });
    };
    if (std::erase_if(holes, isHem) == 0) return false;
    HoleFilling(merged, holes, direction);
    RemoveSkirt(merged, skirt);

    GPolyhedron::Swap(mesh.Convert(), merged.Convert());
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    Dump().Mesh("ConstrainMesh_ExtendMeshToBoundary_Output", mesh);
    return true;
}

}  // namespace kyl::Algo::Reconstruction::Constraining
