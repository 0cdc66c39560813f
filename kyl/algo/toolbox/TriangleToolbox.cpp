/*
 * Tells whether a point lies inside a triangle, on an edge or on a corner, by counting which of
 * its barycentric weights are zero within the absolute accuracy.
 */
#include "kyl/algo/toolbox/TriangleToolbox.h"

#include <algorithm>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Algo::TriangleToolbox {

InTriangleLocation ComputePointLocationInTriangle(const Math::Algebra::GPointDouble& point,
                                                  Data::Primitive::Triangle& triangle) {
    const double accuracy = Math::Utility::s_AbsoluteAccuracy;
    const auto weights =
        Math::Utility::ComputeBarycentricCoordinates(triangle.Corner(0), triangle.Corner(1), triangle.Corner(2), point);
    // Written as a negated comparison so that a NaN weight is refused too.
    if (!weights || std::any_of(weights->begin(), weights->end(), [&](double w) { return !(w >= -accuracy); }))
        return {};

    int zeros = 0, zero = 0, other = 0;  // the last corner without weight, and the last with some
    for (int i = 0; i < 3; ++i) {
        const bool isZero = (*weights)[i] < accuracy;
        zeros += isZero;
        (isZero ? zero : other) = i;
    }
    // The weights sum to 1, so a single one above zero is about 1 and names the corner. If only
    // corner 2 has no weight, the point is on edge (2 + 1) % 3 = 0, from corner 0 to corner 1.
    switch (zeros) {
        case 0:
            return {&triangle, LocationType::Inside, 255};
        case 1:
            return {&triangle, LocationType::OnEdge, std::uint8_t((zero + 1) % 3)};  // the edge across from the corner
        case 2:
            return {&triangle, LocationType::OnVertex, std::uint8_t(other)};
        default:
            return {&triangle, LocationType::None, 255};
    }
}

}  // namespace kyl::Algo::TriangleToolbox
