/*
 * Converts directions to angles and back, and finds the weights of a point in a triangle. Both
 * conversions to angles divide z by the length, so the direction alone sets the angles and the
 * length is returned beside them. The normalised angles are undone by scaling them back and using
 * the plain conversion. The weights come from ratios of signed areas, in space through the
 * triangle's normal and in the plane through a single number.
 */
#include "kyl/math/Coordinates.h"

#include <algorithm>
#include <numbers>

#include "kyl/math/Trigo.h"

namespace kyl::Math::Utility {

using Algebra::Point2D;
using std::numbers::pi;

namespace Coordinates {

GPointDouble FastCartesianToSpherical(const GVector3& v) {
    const double length = v.Length();
    return {std::atan2(v.y, v.x), Trigo::FastACos(v.z / length), length};
}

GPointDouble GenerateNormalizedSphericalCoords(const GVector3& v) {
    const double length = v.Length();
    return {std::atan2(v.y, v.x) / (2.0 * pi) + 0.5, std::acos(v.z / length) * std::numbers::inv_pi, length};
}

GPointDouble SphericalToCartesian(double theta, double phi) {
    return {std::cos(theta) * std::sin(phi), std::sin(theta) * std::sin(phi), std::cos(phi)};
}

GPointDouble SphericalUVToCartesian(double u, double w) { return SphericalToCartesian(2.0 * pi * (u - 0.5), pi * w); }

}  // namespace Coordinates

std::optional<std::array<double, 3>> ComputeBarycentricCoordinates(const GPointDouble& a, const GPointDouble& b,
                                                                   const GPointDouble& c, const GPointDouble& p) {
    const GVector3 normal = Cross(b - a, c - a);
    const double square = normal.SquareLength();
    // Only an exact zero counts as no area; a very thin triangle still gets weights.
    if (square == 0.0) return std::nullopt;
    // The weight of a is the area of b, c, p over that of a, b, c: 1 when p is a, 0 when p is on
    // the line through b and c. The product with the normal drops whatever comes from p's height
    // above the plane, and dividing by the squared length cancels the normal's own length twice.
    const double ofA = Dot(normal, Cross(c - b, p - b)) / square, ofB = Dot(normal, Cross(a - c, p - c)) / square;
    return std::array{ofA, ofB, 1.0 - ofA - ofB};
}

std::optional<std::array<double, 3>> ComputeBarycentricCoordinates(const Point2D& a, const Point2D& b, const Point2D& c,
                                                                   const Point2D& p) {
    const double area = Cross(b - a, c - a);
    if (area == 0.0) return std::nullopt;
    // The areas are signed. In a clockwise triangle both parts of the quotient change sign, so the
    // weights don't depend on the order of the corners.
    const double ofA = Cross(c - b, p - b) / area, ofB = Cross(a - c, p - c) / area;
    return std::array{ofA, ofB, 1.0 - ofA - ofB};
}

std::optional<std::array<double, 3>> ComputeBarycentricCoordinates(const Algebra::Triangle2D& t, const Point2D& p) {
    return ComputeBarycentricCoordinates(t[0], t[1], t[2], p);
}

bool AreCoordinatesEqual(const GPointDouble& p, const GPointDouble& q) {
    using Algebra::EqualPlaneCoordinate;
    return EqualPlaneCoordinate(p.x, q.x) && EqualPlaneCoordinate(p.y, q.y) && EqualPlaneCoordinate(p.z, q.z);
}

}  // namespace kyl::Math::Utility
