// The plane that fits a set of points best: one coordinate is written as a linear function of the other two, with the
// least sum of squared differences. The coordinate that is determined best is taken.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>
#include <type_traits>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/solver/CovarianceAccumulator.h"

namespace kyl::Data {
namespace Feature {
class FPlane;
}
}  // namespace kyl::Data

namespace kyl::Math::Utility {

// The unit normal from the sums over the points: their number, the coordinates, and the products of coordinates. The
// sums may be taken about any origin; near the points is best. The normal's component along the fitted coordinate is
// negative: points on a level plane give (0, 0, -1). False, and a null normal, for points on a line.
bool MeanPlane(const std::uint64_t& count, double sx, double sy, double sz, double sxx, double syy, double szz,
               double sxy, double syz, double sxz, Algebra::GVector3& normal);
// The same from the products xx, xy, xz, yy, yz, zz about the points' centre.
inline bool MeanPlane(std::uint64_t count, const std::array<double, 6>& scatter, Algebra::GVector3& normal) {
    const auto [xx, xy, xz, yy, yz, zz] = scatter;
    return MeanPlane(count, 0.0, 0.0, 0.0, xx, yy, zz, xy, yz, xz, normal);
}

// The plane of a polyline's vertices, as below. The last vertex of a closed one repeats the first and doesn't count.
bool MeanPlane(const Data::Line::GMultiLine& line, Data::Feature::FPlane& plane);

namespace Details {
template <class Element>
Algebra::GPointDouble PositionOf(const Element& element) {
    if constexpr (std::is_pointer_v<Element>)
        return PositionOf(*element);
    else if constexpr (requires { element.Position; })
        return element.Position;
    else
        return element;
}
}  // namespace Details

// The plane through the points' centre, for any container of points or vertices, or of pointers to them. It is written
// as Plane(centre, normal); Plane is usually FPlane. False for fewer than three points: the plane stays.
// Three points give the normal of their triangle, which turns with their order. Points on a line give a null normal.
template <class Points, class Plane>
bool MeanPlane(const Points& points, Plane& plane) {
    const std::uint64_t count = std::size(points);
    if (count < 3) return false;

    Algebra::GPointDouble centre;
    for (const auto& p : points) centre += Details::PositionOf(p);
    centre *= 1.0 / double(count);

    Algebra::GVector3 normal;
    if (count == 3) {
        auto p = std::begin(points);
        const auto first = Details::PositionOf(*p), second = Details::PositionOf(*++p),
                   third = Details::PositionOf(*++p);
        const Algebra::GVector3 a = second - first, b = third - first, across = Cross(a, b);
        constexpr double rounding = 1e-14;
        if (across.Length() > rounding * a.Length() * b.Length()) normal = across.Normalized();
    } else {
        Algebra::CovarianceAccumulator sums{.Reference = centre};
        for (const auto& p : points) sums.Add(Details::PositionOf(p), 1.0);
        MeanPlane(count, sums.SecondMoments, normal);
    }
    plane = Plane(centre, normal);
    return true;
}

}  // namespace kyl::Math::Utility
