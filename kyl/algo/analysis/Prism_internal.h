// The volume between a triangle and a plane, on either side of the plane.
#pragma once

#include <algorithm>
#include <array>

namespace kyl::Algo::Analysis::Details {

struct SidedVolume {
    double Above = 0.0, Below = 0.0;

    friend SidedVolume operator+(const SidedVolume& a, const SidedVolume& b) {
        return {a.Above + b.Above, a.Below + b.Below};
    }
};

// From the area of the triangle's shadow on the plane, whose sign both parts get, and the heights of its corners.
inline SidedVolume VolumeOfPrism(double area, std::array<double, 3> heights) {
    const double net = area * (heights[0] + heights[1] + heights[2]) / 3.0;
    if (std::ranges::min(heights) >= 0.0) return {net, 0.0};
    if (std::ranges::max(heights) <= 0.0) return {0.0, -net};

    // One corner is alone on its side. The plane cuts a tetrahedron off there, whose shadow has the same shares of the
    // two edges.
    std::ranges::sort(heights);
    const auto [low, middle, high] = heights;
    const auto tipAt = [area](double alone, double other, double third) {
        return area * (alone / (alone - other)) * (alone / (alone - third)) * alone / 3.0;
    };
    if (middle > 0.0) {
        const double below = -tipAt(low, middle, high);
        return {net + below, below};
    }
    const double above = tipAt(high, middle, low);
    return {above, above - net};
}

}  // namespace kyl::Algo::Analysis::Details
