// Segments and spheres with a tolerance of their own. Two segments cross when the feet of the shortest way between
// their lines are one point within the tolerance, and lie on both segments.
#include "kyl/algo/meshhealing/SimpleGeometry.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Algo::MeshHealing::Details {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

// The allowance grows with the larger coordinate but never falls below tol: for a tol of 1e-5 it
// is 0.01 at 1000, and 1e-5 near 0. The negated test makes a NaN count as no match.
bool PointsMatch(const GPointDouble& a, const GPointDouble& b, double tol) {
    for (const std::size_t axis : {0, 1, 2})
        if (!(std::abs(a[axis] - b[axis]) <= tol * std::max({1.0, std::abs(a[axis]), std::abs(b[axis])}))) return false;
    return true;
}

// Of a point of the segment's line.
SegmentLocation Locate(const SimpleSegment& s, double parameter, const GPointDouble& point, double tol) {
    // Distance decides at the ends, so a foot slightly beyond 0 or 1 still counts. As the end is
    // asked first, a point near both ends of a very short segment gives AtEnd.
    if ((point - s.End()).SquareLength() < tol * tol) return SegmentLocation::AtEnd;
    if ((point - s.Origin()).SquareLength() < tol * tol) return SegmentLocation::AtOrigin;
    return parameter > 0.0 && parameter < 1.0 ? SegmentLocation::Inside : SegmentLocation::None;
}

}  // namespace

// ---- Segments

bool SimpleSegment::IsOrientSame(const SimpleSegment& s, double tol) const {
    return PointsMatch(m_Origin, s.m_Origin, tol) && PointsMatch(m_End, s.m_End, tol);
}

bool SimpleSegment::IsSame(const SimpleSegment& s, double tol) const {
    return IsOrientSame(s, tol) || IsOrientSame({s.m_End, s.m_Origin}, tol);
}

bool SimpleSegment::operator==(const SimpleSegment& s) const { return IsSame(s, s_AbsoluteAccuracy); }

void SimpleSegment::Reverse() { std::swap(m_Origin, m_End); }

void SimpleSegment::Orient(double tol) {
    const GVector3 d = GetDirection();
    // Up to tol, x counts as level and y decides, then z, which has no tolerance. From (0, 0, 5)
    // to (0, 1e-6, 0) with 1e-5, z falls by 5, so the ends change places.
    const double rise = std::abs(d.x) > tol ? d.x : std::abs(d.y) > tol ? d.y : d.z;
    if (rise < 0.0) Reverse();
}

SimpleSegment::Intersection SimpleSegment::Intersects(const SimpleSegment& other, double tol) const {
    Intersection found;
    const GVector3 a = GetDirection(), b = other.GetDirection(), across = Cross(a, b);
    const double square = across.SquareLength(), squareTol = tol * tol;
    // The cross product shrinks with the lengths as well as with the angle, so very short segments
    // drop out here too. The test for 0 protects the divisions below when tol is 0.
    if (square < squareTol * squareTol || square == 0.0) return found;

    const GVector3 w = other.m_Origin - m_Origin;
    // The gap between the lines is |Dot(w, across)| / |across|. If it is too wide, both parameters
    // stay at -1.
    if (!(std::abs(Dot(w, across)) < tol * std::sqrt(square))) return found;
    // For (0, 0, 0)-(4, 0, 0) and (1, -1, 0)-(1, 3, 0), across is (0, 0, 16) and Cross(w, b) is
    // (0, 0, 4): 64 / 256 = 0.25.
    found.ThisParameter = Dot(Cross(w, b), across) / square;
    found.OtherParameter = Dot(Cross(w, a), across) / square;
    found.ThisPoint = m_Origin + found.ThisParameter * a;
    found.OtherPoint = other.m_Origin + found.OtherParameter * b;

    const SegmentLocation onThis = Locate(*this, found.ThisParameter, found.ThisPoint, tol);
    const SegmentLocation onOther = Locate(other, found.OtherParameter, found.OtherPoint, tol);
    if (onThis != SegmentLocation::None && onOther != SegmentLocation::None) {
        found.ThisLocation = onThis;
        found.OtherLocation = onOther;
    }
    return found;
}

// ---- Spheres

SimpleSphere::SimpleSphere(const Triangle* triangle) {
    if (!triangle) return;
    const Triangle& t = *triangle;
    GPointDouble center;
    double squareRadius = 0.0;
    // Any result but 0 leaves the radius at -1, which IsNull takes as null.
    if (Math::Extraction::Circle3Points3D(center, squareRadius, t.Corner(0), t.Corner(1), t.Corner(2)) == 0)
        *this = {std::sqrt(squareRadius), center};
}

bool SimpleSphere::Intersects(const SimpleSphere& s, double tol) const {
    const double reach = m_Radius + s.m_Radius + tol;
    return (m_Center - s.m_Center).SquareLength() <= reach * reach;
}

bool SimpleSphere::IsSame(const SimpleSphere& s, double tol) const {
    return std::abs(m_Radius - s.m_Radius) <= tol && (m_Center - s.m_Center).MaxAbs() <= tol;
}

bool SimpleSphere::operator==(const SimpleSphere& s) const { return IsSame(s, s_AbsoluteAccuracy); }

// ---- Alignment

bool InRange(double value, double a, double b, double tol) {
    return std::min(a, b) - tol < value && value < std::max(a, b) + tol;
}

bool IsAligned(const std::array<GPointDouble, 3>& points, double tol) {
    // The least height is that over the longest side: twice the area, divided by that side.
    const GVector3 a = points[1] - points[0], b = points[2] - points[0];
    const double longest = std::max({a.SquareLength(), b.SquareLength(), (b - a).SquareLength()});
    // For three equal points both sides of the second test are 0 and it fails, so the first has to
    // catch them.
    return longest < tol * tol || Cross(a, b).SquareLength() < tol * tol * longest;
}

bool IsCoplanar(const std::array<GPointDouble, 4>& points, double tol) {
    // Points that span no plane give a null normal and so a distance of 0.
    const GVector3 normal = Cross(points[1] - points[0], points[2] - points[0]).Normalized();
    return std::abs(Dot(points[3] - points[0], normal)) < tol;
}

bool IsInTrianglePlane(const Triangle& triangle, const GPointDouble& point, double tol) {
    return std::abs(Dot(point - triangle.Corner(0), triangle.GetNormal(1))) < tol;
}

}  // namespace kyl::Algo::MeshHealing::Details
