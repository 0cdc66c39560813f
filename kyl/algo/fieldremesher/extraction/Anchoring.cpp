// The vertices of a network lie on tangent planes, a little beside the mesh. They are projected onto it along their
// normals, which keeps the network even. Near a constraint curve, vertices and edges are laid on that instead.
#include <stdexcept>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/fieldremesher/extraction/Surface_internal.h"
#include "kyl/algo/toolbox/multiline/SplitMultiline.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/line/ToMultilines.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/graphics/GCompSelClippingPlane.h"

namespace kyl::Algo::FieldRemesher {

using MultilineToolbox::SplitMultiline;
using Projection::ProjectPointOnClosestMultiline;
using Projection::ProjectPointOnMesh;
using Projection::ProjectPointOnMultiline;

// The mesh isn't owned, so it must outlive the surface. With a scale of 2 and a ratio of 0.25,
// Reach is 1.5 and CurveDistance is 0.5.
Surface::Surface(const GPolyhedron& mesh, double scale, const Collection::TableSimpleOf<GMultiLine>& curves,
                 double curveDistanceRatio, Thermometer* progress)
    : Triangles(const_cast<GPolyhedron*>(&mesh), Data::Conversion::DontTakeOwnership()),
      Reach(0.75 * scale),
      Curves(Data::Conversion::ToMultilines(curves)),
      CurveDistance(scale * curveDistanceRatio) {
    using Extraction::ExtractMeshAllFreeContour;
    auto [borders, code] = ExtractMeshAllFreeContour::Compute({Triangles});
    // Other codes don't throw: the walk then goes on with whatever contours came back, possibly
    // none.
    if (code == ExtractMeshAllFreeContour::ExitCode::UnexpectedError)
        throw std::runtime_error("The free contours of the mesh can't be extracted");
    Contours = std::move(borders.Contours);
    for (const Multiline& contour : Contours) {
        GPointDouble low, high;
        contour.Convert().GetBoundingBox(low, high);
        // The ball has half the diagonal of the bounding box as its radius, so it holds the whole
        // contour. A box from (0, 0, 0) to (2, 4, 4) has the diagonal 6 and gives the radius 3.
        // Entry i must belong to contour i, as FindBorderCrossing uses one index for both.
        ContourBounds.push_back({low + (high - low) * 0.5, (high - low).Length() * 0.5});
    }
    Data::Surface::Details::OptimStructWithProgress(mesh, progress);
}

// ---- Vertices

namespace {

std::optional<EdgeEnd> Project(const ProjectPointOnMesh::Input& input) {
    const auto [foot, code] = ProjectPointOnMesh::Compute(input);
    // Every failure counts as no hit, so the callers needn't tell a miss from an error.
    if (code != ProjectPointOnMesh::ExitCode::Success) return {};
    return EdgeEnd{foot.ProjectedPoint, foot.ProjectionTriangle};
}

}  // namespace

// The mesh is first sought along the normal, then at its nearest point. If both fail, the vertex
// stays where it is.
EdgeEnd AnchorVertex(const Surface& surface, const GPointDouble& point, const GVector3& normal) {
    const GVector3 n = normal.Normalized();
    Graphics::GCompSelClippingPlane slab;
    // The two planes lie at Reach on either side of the point, with their normals pointing away
    // from it. They limit the search along the normal, which would otherwise run on to a far part
    // of the mesh.
    slab.AddPlane(point + n * surface.Reach, n);
    slab.AddPlane(point + n * -surface.Reach, -n);
    const std::vector planes{&slab};
    if (const auto hit = Project({.Mesh = surface.Triangles,
                                  .PointToProject = point,
                                  .ProjDirection = n,
                                  .ConsiderThePointToProjectAsTheOriginOfProjDir = true,
                                  .ConsiderProjDirAsUnsignedDirection = true,
                                  .ClippingPlanes = &planes})) {
        return *hit;
    }

    constexpr double LeastCosine = 0.8;  // a vertex beyond a border isn't pulled sideways onto it
    if (const auto nearest = Project({surface.Triangles, point})) {
        const GVector3 move = nearest->Point - point;
        const double distance = move.Length();
        // The product spares a division, so a point that already lies on the mesh passes with 0 >=
        // 0. A move of 4 along the normal and 1 sideways passes, as 4 >= 0.8 * 4.12, while one of
        // 3 along and 4 sideways fails, as 3 < 0.8 * 5.
        if (distance <= surface.Reach && std::abs(Dot(move, n)) >= LeastCosine * distance) return *nearest;
    }
    // Without a triangle as its anchor, this end starts no walk in WalksFrom, so an edge to it has
    // to be reached from the other end or bridged.
    return {point};
}

std::optional<CurveAnchor> SnapVertexToCurve(const Surface& surface, const GPointDouble& point) {
    const double squaredLimit = surface.CurveDistance * surface.CurveDistance;
    const auto [onCurve, code] = ProjectPointOnClosestMultiline::Compute({point, surface.Curves});
    // The limit itself is excluded, so a CurveDistance of 0 turns snapping off even for points
    // right on a curve.
    if (code != ProjectPointOnClosestMultiline::ExitCode::Success || onCurve.SquaredDistance >= squaredLimit) return {};
    const auto onMesh = Project({surface.Triangles, onCurve.ProjectedPoint});
    // The curve must also run close to the mesh here: a tenth of the squared limit is about 0.32
    // of CurveDistance.
    if (!onMesh || (onMesh->Point - onCurve.ProjectedPoint).SquareLength() >= squaredLimit / 10.0) return {};
    // The pointer leads into Curves of the surface, so it holds only as long as that table is
    // neither changed nor destroyed.
    return CurveAnchor{*onMesh, &surface.Curves[std::size_t(onCurve.MultilineIndex)]};
}

// ---- Edges

std::vector<Multiline> Merged(const EdgePieces& pieces) {
    // TraceBetween puts the middle of an edge before its outer parts, and walks from the second
    // end run backwards. The pieces therefore can't be strung together in their order and are left
    // to the merging. Their kinds are lost in it.
    std::vector<Multiline> lines;
    for (const EdgePiece& piece : pieces) lines.emplace_back(piece.Points);
    return Fusion::MergeMultilines::Compute({lines}).Output.Multilines;
}

namespace {

struct PlaceOnCurve {
    GPointDouble Point;
    double Abscissa = 0.0;
    std::uint32_t Segment = 0;
};

std::optional<PlaceOnCurve> Locate(const Multiline& curve, const GPointDouble& point) {
    PlaceOnCurve place{point};
    if (!MultilineToolbox::CurvilinearDistance(curve, point, place.Abscissa, &place.Segment, nullptr)) return {};
    return place;
}

// On a closed curve, the way round whose length is nearer to the one expected.
std::optional<Multiline> StretchBetween(const Multiline& curve, PlaceOnCurve from, PlaceOnCurve to, double expected) {
    // From here on the stretch runs along the curve, whichever end of the edge came first.
    if (from.Abscissa > to.Abscissa) std::swap(from, to);
    Multiline line = curve;
    const double inner = to.Abscissa - from.Abscissa;
    // On a closed curve of length 10 with places at 1 and 9 and 2.5 expected, the inner way is off
    // by 5.5 and the way through the start by 0.5, so the latter is taken.
    if (curve.IsClosed() && std::abs(inner - expected) > std::abs(curve.GetLength() - inner - expected)) {
        // A new start at that segment would leave both places in their old order, and the second
        // cut would miss its point.
        if (from.Segment == to.Segment) return {};
        // The start is moved in place, so this is done on a clone and the curve of the surface
        // keeps its own.
        line = curve.Clone();
        line.Convert().ChangeStart(to.Segment);
        std::swap(from, to);
    }
    // The first cut drops what lies before the one place, the second what lies after the other.
    const auto head = SplitMultiline::Compute({line, from.Point});
    if (head.ExitCode != SplitMultiline::ExitCode::Success) return {};
    const auto tail = SplitMultiline::Compute({head.Output.SecondMultiline, to.Point});
    if (tail.ExitCode != SplitMultiline::ExitCode::Success) return {};
    return tail.Output.FirstMultiline;
}

}  // namespace

std::optional<EdgePiece> FollowCurve(const Surface& surface, const EdgePieces& edge, const Multiline& curve) {
    const std::vector<Multiline> merged = Merged(edge);
    if (merged.empty()) return {};
    // If a gap left several lines, only the first is compared with the curve.
    const Multiline& traced = merged.front();
    const auto from = Locate(curve, traced.GetFirstPoint()), to = Locate(curve, traced.GetLastPoint());
    const auto stretch = from && to ? StretchBetween(curve, *from, *to, traced.GetLength()) : std::nullopt;
    if (!stretch || stretch->GetPointCount() < 2) return {};

    const double tolerance = 0.8 * surface.CurveDistance;
    // The test goes from the stretch to the traced edge and looks at the points of the stretch
    // only. With a CurveDistance of 0.5, one point farther off than 0.4 rejects the whole stretch.
    for (const GPointDouble& point : *stretch) {
        const auto [foot, code] = ProjectPointOnMultiline::Compute({point, traced});
        if (code != ProjectPointOnMultiline::ExitCode::Success || foot.SquaredDistance > tolerance * tolerance)
            return {};
    }
    // The points keep the direction of the curve, which may be opposite to that of the edge.
    return EdgePiece{stretch->Convert().GetPoints(), EdgePieceKind::OnMesh};
}

}  // namespace kyl::Algo::FieldRemesher
