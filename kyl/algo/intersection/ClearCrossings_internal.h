// The crossings of triangles in general position, computed without any tolerance.
//
// A curve that passes near a vertex falls into pieces below the accuracy; rounding these to corners would tear it. But
// where a piece ends on an edge, the next pair of triangles computes the very same numbers. So such pieces fit together
// bit by bit, however short they are.
#pragma once

#include <vector>

#include "kyl/algo/intersection/ContactSegment_internal.h"

namespace kyl::Algo::Intersection::Details {

class ClearCrossings {
public:
    // Keeps the segment of two triangles with area, if they have one. False when they aren't in general position: a
    // corner lies in the other's plane but for rounding, or a whole edge within the absolute accuracy.
    bool AddPair(Triangle& a, Triangle& b);

    // The segments joined end to end. A ring repeats its first point. Inner points within the absolute accuracy of
    // their neighbours are left out.
    std::vector<std::vector<GPointDouble>> GetChains() const;

private:
    std::vector<ContactSegment> m_Segments;
};

}  // namespace kyl::Algo::Intersection::Details
