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
    // For small meshes, to which the absolute accuracy is much: by how much the segments are enlarged.
    explicit ClearCrossings(double enlargement) : m_Enlargement(enlargement) {}

    // Keeps the segment of two triangles with area, if they have one. False when they aren't in general position: a
    // corner lies in the other's plane but for rounding, or a whole edge within the accuracy.
    bool AddPair(Triangle& a, Triangle& b);

    // The segments joined end to end. A ring repeats its first point. Inner points within the absolute accuracy of
    // their neighbours are left out.
    std::vector<std::vector<GPointDouble>> GetChains() const;

private:
    double m_Enlargement;
    std::vector<ContactSegment> m_Segments;
};

}  // namespace kyl::Algo::Intersection::Details
