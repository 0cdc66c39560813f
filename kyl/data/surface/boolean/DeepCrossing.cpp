#include "kyl/data/surface/boolean/DeepCrossing_internal.h"

#include <algorithm>

namespace kyl::Data::Surface::Details {

using Corners = std::array<GPointDouble, 3>;

namespace {

// Most pairs that are asked for lie on one side of each other's planes, so that comes first.
bool DoesPierce(const Corners& own, const Corners& triangle, const GVector3& normal, double depth) {
    const std::array heights{Dot(own[0] - triangle[0], normal), Dot(own[1] - triangle[0], normal),
                             Dot(own[2] - triangle[0], normal)};
    const auto [lowest, highest] = std::minmax({heights[0], heights[1], heights[2]});
    if (!(lowest < -depth && highest > depth)) return false;

    const auto isInside = [&](const GPointDouble& place) {
        for (int k = 0; k < 3; ++k) {
            const GVector3 side = triangle[(k + 1) % 3] - triangle[k];
            if (!(Dot(Cross(side, place - triangle[k]), normal) > depth * side.Length())) return false;
        }
        return true;
    };
    for (int k = 0; k < 3; ++k) {
        const int next = (k + 1) % 3;
        const double start = heights[k], end = heights[next];
        if (std::min(start, end) < -depth && std::max(start, end) > depth &&
            isInside(own[k] + start / (start - end) * (own[next] - own[k])))
            return true;
    }
    return false;
}

}  // namespace

TriangleWithNormal::TriangleWithNormal(const std::array<GPointDouble, 3>& corners)
    : Corners(corners), Normal(corners[0], corners[1], corners[2], true) {}

bool DoCrossDeeply(const TriangleWithNormal& a, const TriangleWithNormal& b, double depth) {
    return DoesPierce(a.Corners, b.Corners, b.Normal, depth) || DoesPierce(b.Corners, a.Corners, a.Normal, depth);
}

bool DoCrossDeeply(const Corners& a, const Corners& b, double depth) {
    return DoCrossDeeply(TriangleWithNormal(a), TriangleWithNormal(b), depth);
}

}  // namespace kyl::Data::Surface::Details
