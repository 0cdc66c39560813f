// Boxes that lie along the axes, compared by their corners and by the extents along each axis. The test of a box
// against a cone is conservative: it may say yes where they just miss each other.
#include "kyl/algo/toolbox/BBoxToolbox.h"

#include <algorithm>
#include <limits>
#include <numbers>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/math/Coordinates.h"

namespace kyl::Algo::BBoxToolbox {

using Data::Feature::FCone;

namespace {

// Inside out where the boxes are apart.
GBBox Overlap(const GBBox& a, const GBBox& b) {
    GBBox overlap;
    for (std::size_t axis = 0; axis < 3; ++axis) {
        overlap.GetLowerPt()[axis] = std::max(a.GetLowerPt()[axis], b.GetLowerPt()[axis]);
        overlap.GetUpperPt()[axis] = std::min(a.GetUpperPt()[axis], b.GetUpperPt()[axis]);
    }
    return overlap;
}

bool IsFlat(const GBBox& box) {
    const GVector3 size = box.GetDiagonal();
    return size.x == 0.0 || size.y == 0.0 || size.z == 0.0;
}

}  // namespace

std::array<GPointDouble, 8> GetCorners(const GBBox& box) {
    const auto [low, high] = box.GetLowerAndUpperPoints();
    return {{low,
             {high.x, low.y, low.z},
             {low.x, high.y, low.z},
             {low.x, low.y, high.z},
             {high.x, high.y, low.z},
             {low.x, high.y, high.z},
             {high.x, low.y, high.z},
             high}};
}

Mesh CreateMeshFromBBox(const GBBox& box) {
    if (!box.IsValid()) return {};
    const std::array<GPointDouble, 8> corners = GetCorners(box);
    const std::vector<GPointDouble> points(corners.begin(), corners.end());
    const std::vector<unsigned> triangles = {
        0, 4, 1, 0, 2, 4,  // lower z
        3, 6, 7, 3, 7, 5,  // upper z
        0, 5, 2, 0, 3, 5,  // lower x
        1, 4, 7, 1, 7, 6,  // upper x
        0, 1, 6, 0, 6, 3,  // lower y
        2, 7, 4, 2, 5, 7,  // upper y
    };
    return Reconstruction::CreateMesh::Compute({points, triangles}).Output;
}

bool AreBBoxEqual(const GBBox& a, const GBBox& b) {
    return a.IsValid() && b.IsValid() && a.Contains(b) && b.Contains(a);
}

std::optional<GBBox> GetIntersection(const GBBox& a, const GBBox& b) {
    const GBBox overlap = Overlap(a, b);
    const GVector3 size = overlap.GetDiagonal();
    if (size.x > 0.0 && size.y > 0.0 && size.z > 0.0) return overlap;
    return std::nullopt;
}

// Either one holds the other, or each reaches one end of the whole with its full cross-section, and they meet.
bool IsConvexUnion(const GBBox& a, const GBBox& b) {
    const GBBox whole = a + b;
    if (whole == a || whole == b) return true;
    const GPointDouble meeting = Overlap(a, b).GetLowerPt();
    if (!whole.IsValid() || !a.Contains(meeting) || !b.Contains(meeting)) return false;
    return std::ranges::all_of(GetCorners(whole), [&](const GPointDouble& corner) {
        return a.Contains(corner) == GBBox::Containment::OnBorder || b.Contains(corner) == GBBox::Containment::OnBorder;
    });
}

bool ShareOneFace(const GBBox& a, const GBBox& b) {
    if (!a.IsValid() || !b.IsValid()) return false;
    int matches = 0;
    for (const GPointDouble& p : GetCorners(a))
        for (const GPointDouble& q : GetCorners(b)) matches += Math::Utility::AreCoordinatesEqual(p, q);
    return matches == 4 * (IsFlat(a) ? 2 : 1) * (IsFlat(b) ? 2 : 1);  // a flat box has each corner twice
}

// The slab test: the line is inside the box where it is between both faces of all three axes.
signed char BBoxIntersectsRay(const GBBox& box, const GPointDouble& origin, const GVector3& direction) {
    if (!box.IsValid()) return LineMissesBox;
    double exit = std::numeric_limits<double>::max(), entry = -exit;
    for (std::size_t axis = 0; axis < 3; ++axis) {
        const double toLower = box.GetLowerPt()[axis] - origin[axis], toUpper = box.GetUpperPt()[axis] - origin[axis];
        if (direction[axis] == 0.0) {
            if (toLower > 0.0 || toUpper < 0.0) return LineMissesBox;
            continue;
        }
        const double atLower = toLower / direction[axis], atUpper = toUpper / direction[axis];
        entry = std::max(entry, std::min(atLower, atUpper));
        exit = std::min(exit, std::max(atLower, atUpper));
    }
    return exit < entry ? LineMissesBox : exit >= 0.0 ? RayHitsBox : BoxBehindRay;
}

std::optional<FCone> GetConeEnclosingBBoxFromPoint(const GPointDouble& point, const GBBox& box) {
    if (!box.IsValid() || box.Contains(point)) return std::nullopt;
    const GVector3 axis = (box.GetCenter() - point).Normalized();
    double length = 0.0, halfAngle = 0.0;
    for (const GPointDouble& corner : GetCorners(box)) {
        const GVector3 way = corner - point;
        if (Dot(way, axis) < 0.0) return std::nullopt;
        length = std::max(length, way.Length());
        halfAngle = std::max(halfAngle, std::atan2(Cross(way, axis).Length(), Dot(way, axis)));  // exact when narrow
    }
    return FCone(point + length * axis, -axis, length * std::tan(halfAngle), 0.0, length);
}

bool CheckIntersectionConeBBox(const FCone& cone, const GBBox& box) {
    const bool narrows = cone.BaseRadius > cone.TopRadius;
    const GPointDouble narrowEnd = narrows ? cone.Center + cone.Length * cone.Normal : cone.Center;
    const GVector3 axis = narrows ? -cone.Normal : cone.Normal;
    if (axis.equals({}) || !box.IsValid()) return false;

    const GPointDouble centre = box.GetCenter();
    const double along = Dot(centre - narrowEnd, axis);
    const double reach = Dot({std::abs(axis.x), std::abs(axis.y), std::abs(axis.z)}, box.GetHalfExtents());
    if (along + reach <= 0.0 || along - reach >= cone.Length) return false;
    if (box.Intersects(narrowEnd, narrowEnd + cone.Length * axis)) return true;

    // The centre is inside, or over the disc at an end.
    const auto [narrow, wide] = std::minmax(cone.BaseRadius, cone.TopRadius);
    const double share = along <= 0.0 ? 0.0 : along >= cone.Length ? 1.0 : along / cone.Length;
    if (Cross(centre - narrowEnd, axis).Length() <= narrow + share * (wide - narrow)) return true;

    // Else a ball around the box must reach the side.
    const double radius = std::numbers::sqrt3 / 2.0 * box.GetMaxDimension();
    GPointDouble nearest = centre;
    double square = 0.0;
    cone.GetClosestProjPoint(centre, nullptr, &square, &nearest);
    return (along > cone.Length && Dot(centre - nearest, axis) > 0.0) ||
           square - radius * radius <= Math::Utility::s_AbsoluteAccuracySquare;
}

std::vector<Mesh> FilterMeshesFromVisibilityCone(const std::vector<Mesh>& meshes, const GPointDouble& point,
                                                 const GBBox& box) {
    const std::optional<FCone> cone = GetConeEnclosingBBoxFromPoint(point, box);
    std::vector<Mesh> kept;
    for (const Mesh& mesh : meshes)
        if (!cone || CheckIntersectionConeBBox(*cone, mesh.ComputeBoundingBox())) kept.push_back(mesh);
    return kept;
}

}  // namespace kyl::Algo::BBoxToolbox
