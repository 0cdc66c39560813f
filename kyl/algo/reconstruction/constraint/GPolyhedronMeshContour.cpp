// The front door of contour meshing. With a direction, points and lines go into a 2.5D triangulation
// (MeshPointsAlongDirection); without, into the curved mesh near them (Tolerance3DMeshContour). Either leaves numbers
// of zones in the triangles, if asked, by which the mesh is then taken apart. Neither keeps textures: these
// are carried over from a copy of the mesh as it was.
#include <algorithm>
#include <array>
#include <iterator>

#include "kyl/algo/reconstruction/constraint/MeshPointsAlongDirection_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/toolbox/mesh/CorrectVeryNear.h"
#include "kyl/algo/toolbox/mesh/CorrectVeryNear_internal.h"
#include "kyl/algo/toolbox/mesh/SuggestedParameters.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/data/surface/repair/OverlappingTriangles_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl::Data::Surface {

namespace {

// Stored points are floats: a millionth of the cloud's diagonal is about what they can tell apart. 0: no change.
double AccuracyFor(const PointCloud& cloud) {
    if (cloud.IsEmpty()) return 0.0;
    const double accuracy = (CoreOf(cloud).GetUpperPoint() - CoreOf(cloud).GetLowerPoint()).Length() / 1e6;
    return accuracy > Math::Utility::s_AbsoluteAccuracy && std::isfinite(accuracy) ? accuracy : 0.0;
}

bool Faces(const GPolyhedron& mesh, const GVector3& direction) {
    return std::ranges::all_of(mesh.Triangles, [&](const Triangle* t) {
        double dot = 0.0;
        return !GVector3::ProdScalPerp(dot, direction, t->GetNormal(0)) && dot >= 0.0;
    });
}

// Fills holes and bays with internal triangles, so that a straight walk gets from any place to any other. They take no
// points, and go in the end; so it does no harm when a hole stays open.
void MakeConvex(Mesh& mesh, const GVector3& direction) {
    using namespace Algo::Reconstruction;
    for (MeshHole& hole : MeshHole_Helpers::ExtractAllHoles(mesh, nullptr))
        FillHole2DExt::Compute({.ViewDirection = direction, .DoConvexContour = true, .SetInternalAttribute = true},
                               {&mesh, &hole, nullptr});
}

using Partition::Segment::PolylineTree;
using Corners = std::array<GPointDouble, 3>;

bool Touches(const PolylineTree& line, const Corners& triangle) {
    const double reach = Math::Utility::s_AbsoluteAccuracySquare;
    PolylineTree::Box around;
    for (const GPointDouble& corner : triangle) around.Add(corner);
    const auto isNear = [&](const PolylineTree::Box& box) { return box.SquareDistanceTo(around) <= reach; };
    const auto touches = [&](std::uint32_t i) {
        const GPointDouble* const segment = &line.GetPoints()[i];
        const auto meets = [&](int a, int b) {
            return Math::Distance::SquareDistLine3D(segment[0], segment[1], triangle[a], triangle[b]) <= reach;
        };
        return meets(0, 1) || meets(1, 2) || meets(2, 0);
    };
    return line.FindFirst(isNear, touches).has_value();
}

// Where a corner of a triangle lies on the edge across from it, a line through that place would get a second vertex
// there, and go astray. So the lines find such triangles flipped, or gone from the border: the surface stays the same.
void RemoveCapsUnder(const std::vector<Multiline>& lines, const GVector3& direction, GPolyhedron& mesh) {
    using namespace Details;
    std::vector<Triangle*> flat;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(flat), [](const Triangle* t) { return IsFlat(*t); });
    if (flat.empty()) return;

    const GVector3 view = direction.Normalized();
    const auto seen = [&view](const GPointDouble& p) { return p - view * Dot(GVector3(p), view); };
    std::vector<PolylineTree> seenLines;
    for (const Multiline& line : lines) {
        std::vector<GPointDouble> points;
        std::ranges::transform(line, std::back_inserter(points), seen);
        seenLines.emplace_back(std::move(points));
    }
    std::erase_if(flat, [&](const Triangle* t) {
        const Corners corners{seen(t->Corner(0)), seen(t->Corner(1)), seen(t->Corner(2))};
        return std::ranges::none_of(seenLines, [&](const PolylineTree& line) { return Touches(line, corners); });
    });
    RemoveCaps(mesh, flat, /*deleteOnFreeEdges=*/true, MarkedLines::Follow, Math::Utility::s_AbsoluteAccuracy);
}

// The mesh keeps its largest zone, and comes first. Empty when nothing is left of it.
std::vector<Mesh> Divide(Mesh mesh, bool deleteUnmarked) {
    auto whole = std::make_unique<GPolyhedron>();
    GPolyhedron::Swap(*whole, mesh.Convert());
    auto zones = GPolyhedron::DivideZones(std::move(whole), deleteUnmarked);
    if (zones.empty()) return {};
    GPolyhedron::Swap(mesh.Convert(), *zones[0]);
    std::vector<Mesh> pieces{mesh};
    for (std::size_t i = 1; i < zones.size(); ++i) pieces.emplace_back(std::move(zones[i]));
    return pieces;
}

}  // namespace

std::vector<Mesh> GPolyhedron::MeshContour(const PointCloud& cloud, const GVector3& direction, Mesh& mesh,
                                           const std::vector<Multiline>& lines, double tolerance, short edgeSplitMode,
                                           short zoneMode, Thermometer* progress, short vertexPassMode,
                                           double angleLimit) {
    const StepsInMemory steps;
    const bool isGiven = !mesh.IsEmpty(), divides = zoneMode == MeshContourDivide;
    const bool isSeen = direction.x != 0.0 || direction.y != 0.0 || direction.z != 0.0;
    const bool hasOctree = mesh.Convert().GetOptimStructState() != OptimStructState::None;
    const short contourZone =
        zoneMode == MeshContourNumber ? short(ContourZone::Number) : short(zoneMode + ContourZone::Trim);
    GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // files may have triangles turned over
    for (Triangle* const t : mesh.Convert().Triangles) t->Flags = Triangle::SelectedFlag;
    if (isGiven && !lines.empty()) {
        RemoveCapsUnder(lines, direction, mesh.Convert());
        Algo::MeshToolbox::CorrectVeryNear::InOut corrected{mesh};
        if (hasOctree || Algo::MeshToolbox::Details::HasVertexToCorrect(mesh, lines))
            Algo::MeshToolbox::CorrectVeryNear::Compute({lines, 0.0}, corrected);
        ThrowIfStopped(progress);
        // A walk finds the triangles of a single layer, and nobody would need the octree that follows. Of several
        // layers only the octree knows the one nearest to a point.
        if (isSeen && (divides || !hasOctree)) {
            const bool isOneLayer = Details::IsOneLayer(mesh.Convert(), direction);
            mesh.Convert().OptimStruct(isOneLayer ? Operation::Delete : Operation::Create, WaitMode::Wait);
        }
    }
    const Math::Utility::ScopeChangeAbsoluteAccuracy accuracy(AccuracyFor(cloud));

    std::vector<Mesh> result;
    if (!isSeen) {
        if (!isGiven) return {};
        Line::GMultiLine::MultiLineList contours;
        for (Multiline line : lines) contours.Add(&line.Convert());
        PointCloud points = cloud;
        Tolerance3DMeshContour(cloud.IsEmpty() ? nullptr : &points.Convert(), mesh.Convert(), &contours, tolerance,
                               edgeSplitMode, vertexPassMode, contourZone, /*cleanUp=*/1, /*interleave=*/1, angleLimit,
                               progress, nullptr);
        result = divides ? Divide(mesh, false) : std::vector{mesh.Clone()};
        if (!divides && zoneMode == MeshContourNumber)  // a copy comes without the numbers
            for (const Triangle* const t : mesh.Convert().Triangles)
                result[0].GetTriangle(t->TableIndex).Scratch = t->Scratch;
    } else {
        if (!isGiven && mesh.GetVertexCount() > 0) throw Exception::FreePoly();
        GVector3 view = direction;
        if (isGiven) {
            if (Dot(view, std::as_const(mesh).GetTriangle(0).GetNormal(0)) < 0.0) view = -view;
            if (Faces(mesh.Convert(), view)) MakeConvex(mesh, view);
        }
        Mesh work = isGiven ? mesh : Mesh();
        MeshPointsAlongDirection(cloud, view, work, lines, tolerance, edgeSplitMode,
                                 vertexPassMode & ToleranceVertexPassMask, contourZone, AlongDirection::RemoveFrame,
                                 progress);
        if (divides)
            result = Divide(work, true);
        else if (isGiven || !work.IsEmpty())
            result = {work};
    }
    for (Mesh& each : result) each.Convert().UpdateTriUsing();
    steps.ThrowIfOneFailed();
    return result;
}

void GPolyhedron::GetDirect3DMeshParameters(const PointCloud& cloud, double* fineGridSize, double* fineGridSizeX3,
                                            double* coarseGridSize, double* coarseGridSizeX3, double* meanDistance,
                                            double* meanDistanceX3) {
    const Algo::MeshToolbox::ComputedParameters suggested = Algo::MeshToolbox::ComputeSuggestedParameters(cloud);
    *fineGridSize = suggested.FineGridSize;
    *fineGridSizeX3 = suggested.FineGridSizeX3;
    *coarseGridSize = suggested.CoarseGridSize;
    *coarseGridSizeX3 = suggested.CoarseGridSizeX3;
    *meanDistance = suggested.MeanDistance;
    *meanDistanceX3 = suggested.MeanDistanceX3;
}

}  // namespace kyl::Data::Surface
