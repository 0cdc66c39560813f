// ProjectPointOnMesh does the searching; here are the rules on which of its answers count.
#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"

#include <cmath>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/geometry/TriangleIntersection.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriTri.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::TriangleFanCursor;
using Data::Primitive::WalkFan;
using Location = Triangle::Location;
using Projection::ProjectPointOnMesh;

namespace {

constexpr double OwnNormalCosine = 0.7;    // 45 degrees off its triangle, a stored normal is stale or lies on a crease
constexpr double AlongNormalCosine = 0.5;  // 60 degrees
constexpr double PatchCosine = double(0.9f);  // corners whose normal is farther off don't bend the smooth surface

// Each triangle counts the same, whatever its size or its angle at the vertex.
GVector3 FanNormal(const MeshVertex& v) {
    GVector3 sum;
    WalkFan(v.TriUsing, &v, [&](const Triangle& t, int) { sum += t.GetNormal(1); });
    return sum.Normalized();
}

// Either side of the surface will do, hence the absolute value. p must not coincide with the
// vertex, or there is no direction to compare; ProjectVertexOnMesh sees to that first.
bool IsProjectionAlongNormal(const MeshVertex& v, const GPointDouble& p) {
    return std::abs(Dot(FanNormal(v), (p - v.Position).Normalized())) >= AlongNormalCosine;
}

int LocationOn(const Triangle& t, const GPointDouble& p) {
    GPointDouble foot;
    return t.ProjPtTri(p, nullptr, foot, nullptr);
}

// Locations below FirstCorner are edges, and those from it on are corners. A corner is on the
// border if the walk round it doesn't close; a point that is nowhere counts as on the border too.
bool IsOnBorder(const Triangle& t, int location) {
    if (location == Location::Inside) return false;
    if (location < Location::FirstCorner) return !t.Neighbor[location];
    return location == Location::Nowhere || WalkFan(&t, t.Vertex[location - Location::FirstCorner],
                                                    [](const Triangle&, int) {}) != TriangleFanCursor::State::Inside;
}

MeshPoint Project(ProjectPointOnMesh::Input request, const GVector3& facing, const Reach& reach) {
    // This point is just MaxDistance from the one to project, against the projection direction, or
    // along the x axis if there is none.
    request.PreviousPoint = request.PointToProject - reach.MaxDistance * request.ProjDirection.value_or(GVector3::XDir);
    if (reach.KeepTriangleOrientation) request.PointScanDir = facing;
    const auto [hit, code] = ProjectPointOnMesh::Compute(request);
    // A failed search must not pass for one that found nothing.
    if (code == ProjectPointOnMesh::ExitCode::ExceptionCaught)
        throw Exception::E_Exception("A projection on a mesh failed.");
    // Written as a negated "at most", so that a distance that is not a number is turned down too.
    if (!hit.ProjectionTriangle || !((hit.ProjectedPoint - request.PointToProject).Length() <= reach.MaxDistance))
        return {};
    return {hit.ProjectionTriangle, hit.ProjectedPoint};
}

}  // namespace

GVector3 VertexProjectionDirection(const MeshVertex& v) {
    const GVector3 stored = v.GetCompressedNormal();
    // Only one triangle is asked, which spares the walk round the vertex when the stored normal
    // fits. On a crease, it may depend on that triangle whether the stored normal is kept.
    return !v.TriUsing || Dot(stored, std::as_const(*v.TriUsing).GetNormal(1)) >= OwnNormalCosine ? stored
                                                                                                  : FanNormal(v);
}

ProjectionDirections::ProjectionDirections(const Mesh& mesh) {
    constexpr std::uint32_t LargeFan = 64;
    std::vector<std::uint32_t> counts(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (const MeshVertex* const v : t->Vertex)
            if (++counts[v->TableIndex] == LargeFan) m_OfLargeFans[v] = VertexProjectionDirection(*v);
}

GVector3 ProjectionDirections::Of(const MeshVertex& v) const {
    // Smaller fans are worked out anew at each call. The map is only read here, so threads can
    // share it.
    const auto found = m_OfLargeFans.find(&v);
    return found == m_OfLargeFans.end() ? VertexProjectionDirection(v) : found->second;
}

std::array<double, 3> WeightsIn(const Triangle& t, const GPointDouble& p) {
    // The normal is taken at its full length, twice the area; with one of length 1 the weights
    // wouldn't add up to 1. For corners (0,0), (2,0), (0,2) and p at (0.5,0.5) they are 0.5, 0.25
    // and 0.25. Height over the plane changes nothing, and outside the triangle a weight is
    // negative.
    const GVector3 normal = t.GetNormal(0), a = t.Corner(0) - p, b = t.Corner(1) - p, c = t.Corner(2) - p;
    const double whole = normal.SquareLength();
    if (!(whole > 0.0)) return {1.0 / 3.0, 1.0 / 3.0, 1.0 / 3.0};
    return {Dot(Cross(b, c), normal) / whole, Dot(Cross(c, a), normal) / whole, Dot(Cross(a, b), normal) / whole};
}

GPointDouble NearestPointIn(const Triangle& t, const GPointDouble& p) {
    GPointDouble foot;
    t.ProjPtTri(p, nullptr, foot, nullptr);
    return foot;
}

MeshPoint NearestPoint(const Mesh& mesh, const GPointDouble& p, const GVector3& facing, const Reach& reach) {
    return Project({mesh, p}, facing, reach);
}

// "facing" serves twice: as the line to search along, both ways, and, where orientation is kept,
// as the side that triangles must face.
MeshPoint NearestHit(const Mesh& mesh, const GPointDouble& p, const GVector3& facing, const Reach& reach) {
    return Project({.Mesh = mesh,
                    .PointToProject = p,
                    .ProjDirection = facing,
                    .ConsiderThePointToProjectAsTheOriginOfProjDir = true,
                    .ConsiderProjDirAsUnsignedDirection = true},
                   facing, reach);
}

bool IsAnyAround(const MeshPoint& foot, const GPointDouble& p, double distance,
                 const std::function<bool(const Triangle&)>& condition) {
    constexpr int MostAround = 32;  // of the thousands in a fan, asking all for each place takes too long
    // The foot's own triangle is asked without a look at the distance. The foot must have one.
    bool isAny = condition(*foot.Face);
    for (int k = 0; k < 3 && !isAny; ++k) {
        int count = 0;
        WalkFan(foot.Face, foot.Face->Vertex[k], [&](const Triangle& t, int) {
            isAny = condition(t) && (NearestPointIn(t, p) - p).Length() <= distance;
            // Returning true ends the walk, so a match isn't overwritten by the next triangle. The
            // limit holds for each corner separately.
            return isAny || ++count == MostAround;
        });
    }
    return isAny;
}

bool LiesBeyondBorder(const Triangle& nearest, const GPointDouble& p) {
    // Without a negative weight, p is straight over the triangle or its edge, even if that edge is
    // free. Otherwise the edge or corner nearest to p decides.
    return std::ranges::min(WeightsIn(nearest, p)) < 0.0 && IsOnBorder(nearest, LocationOn(nearest, p));
}

bool IsAtBorder(const MeshPoint& p) {
    constexpr double Margin = 1e-6;
    const std::array weights = WeightsIn(*p.Face, p.Point);
    for (const int k : {0, 1, 2}) {
        // An edge is near where the weight of the corner opposite is almost 0. The margin is a
        // share of the triangle, not a length.
        if (!p.Face->Neighbor[k] && weights[Data::Primitive::PreviousCorner(k)] < Margin) return true;
        // A corner can be on the border although all three edges of this triangle have neighbours.
        if (weights[k] > 1.0 - Margin && IsOnBorder(*p.Face, Location::FirstCorner + k)) return true;
    }
    return false;
}

MeshPoint ProjectVertexOnMesh(const MeshVertex& v, const Mesh& mesh, const Reach& reach) {
    const GVector3 facing = reach.KeepTriangleOrientation ? VertexProjectionDirection(v) : GVector3();
    const MeshPoint foot = NearestPoint(mesh, v.Position, facing, reach);
    // A vertex that is already on the mesh stays there, even at its border; so short a gap has no
    // direction to judge.
    if (!foot || (foot.Point - v.Position).SquareLength() < Math::Utility::s_AbsoluteAccuracySquare) return foot;
    const int location = LocationOn(*foot.Face, v.Position);
    if (location == Location::Inside) return foot;
    // The foot is on an edge or a corner here. It counts if the mesh goes on there and the vertex
    // is within 60 degrees of its own normal's line.
    return !IsOnBorder(*foot.Face, location) && IsProjectionAlongNormal(v, foot.Point) ? foot : MeshPoint();
}

MeshPoint ProjectVertexAlongNormal(const MeshVertex& v, const Mesh& mesh, const ProjectionDirections& directions,
                                   const Reach& reach) {
    const GVector3 own = VertexProjectionDirection(v);
    MeshPoint first = NearestHit(mesh, v.Position, own, reach);
    // Along its normal, a vertex may miss a mesh that is still near, so the nearest point stands
    // in as a first guess.
    if (!first) first = ProjectVertexOnMesh(v, mesh, reach);
    if (!first) return {};

    const std::array weights = WeightsIn(*first.Face, first.Point);
    GVector3 other;
    for (int k = 0; k < 3; ++k) other += weights[k] * directions.Of(*first.Face->Vertex[k]);
    // Normals at the corners may cancel out; the triangle's own then takes their place.
    if (other.Normalize() == 0.0) other = std::as_const(*first.Face).GetNormal(1);
    const MeshPoint second =
        NearestHit(mesh, v.Position, (Dot(own, other) > 0.0 ? own + other : own - other).Normalized(), reach);
    return second ? second : first;
}

std::optional<GPointDouble> ProjectVertexOnSurface(const MeshVertex& v, const Mesh& mesh, const Reach& reach) {
    // The flat answer decides whether the vertex is over the mesh at all, so the rules on borders
    // and ridges hold for the smooth surface too. It is also what is left when the patch gives
    // nothing usable.
    const MeshPoint flat = ProjectVertexOnMesh(v, mesh, reach);
    if (!flat) return {};
    GPointDouble smooth;
    const bool hasPatch = ProjectOnPatch(*flat.Face, v.Position, PatchCosine, smooth) <= 1 &&
                          (smooth - v.Position).Length() <= reach.MaxDistance;  // over large triangles it bulges
    return hasPatch ? smooth : flat.Point;
}

Triangle* FindIntersectedTriangle(const Mesh& mesh, const Triangle& t, bool keepTriangleOrientation) {
    using namespace Partition::Selection;
    using namespace Math::Intersection;
    SelPrcTriTri around(&t);
    SelectedList candidates;
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), around, {.Selected = &candidates});
    for (const SelectedComp& candidate : candidates) {
        auto* const other = static_cast<Triangle*>(candidate.m_Comp);
        // Only the sign matters, so the normals needn't have length 1. Triangles at right angles
        // to t stay in.
        if (keepTriangleOrientation && Dot(t.GetNormal(0), std::as_const(*other).GetNormal(0)) < 0.0) continue;
        GPointDouble common[2];
        // Only a contact along a segment counts as crossing. The first one in the order of
        // selection is returned, not the nearest.
        if (IntTriTri(CornersOf(t), CornersOf(*other), common) == TriangleContact::Segment) return other;
    }
    return nullptr;
}

}  // namespace kyl::Algo::Fusion::Stitch
