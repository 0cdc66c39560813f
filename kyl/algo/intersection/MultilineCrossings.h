// Where a polyline passes through something: the output of IntersectionMultilineMesh, IntersectionMultilinePlane and
// IntersectionMultilineLine.
#pragma once

#include <optional>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Intersection {

struct MultilineCrossings {
    std::vector<GPointDouble> Points;  // in the order of the polyline; a crossing at a vertex stands once
    // On request, and if there is one: that of the first or the last segment, prolonged beyond the polyline's end.
    std::optional<GPointDouble> FirstSegmentIntersection;
    std::optional<GPointDouble> LastSegmentIntersection;
};

}  // namespace kyl::Algo::Intersection
