// A world of boxes along the axes, to be scanned by casting rays. A room is a box seen from within, a floor a flat one.
#pragma once

#include <algorithm>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"

namespace kyl::Testing {

using BoxScene = std::vector<GBBox>;

// The first place where the ray meets the surface of a box.
inline std::optional<GPointDouble> CastRay(const BoxScene& scene, const GPointDouble& from, const GVector3& direction) {
    constexpr double Never = std::numeric_limits<double>::infinity();
    double first = Never;
    for (const GBBox& box : scene) {
        const GVector3 low = box.GetLowerPt() - from, high = box.GetUpperPt() - from;
        double enters = -Never, leaves = Never;
        for (int axis = 0; axis < 3; ++axis) {
            const double a = low[axis] / direction[axis], b = high[axis] / direction[axis];
            enters = std::max(enters, std::min(a, b)), leaves = std::min(leaves, std::max(a, b));
        }
        if (enters <= leaves && leaves > 0.0) first = std::min(first, enters > 0.0 ? enters : leaves);
    }
    return first == Never ? std::nullopt : std::optional(from + direction * first);
}

// 0 inside.
inline double DistanceFromBox(const GBBox& box, const GPointDouble& p) {
    const GVector3 below = box.GetLowerPt() - p, above = p - box.GetUpperPt();
    GVector3 outside;
    for (int axis = 0; axis < 3; ++axis) outside[axis] = std::max({0.0, below[axis], above[axis]});
    return outside.Length();
}

}  // namespace kyl::Testing
