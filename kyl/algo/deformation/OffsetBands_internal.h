// The bands of a contour: what lies nearer to it than a distance, seen from above. The offset of a closed contour is
// what is left of the offsets of its segments outside all bands.
#pragma once

#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Algo::Deformation::Details {

class OffsetBands {
public:
    // The last corner is joined to the first. The bands are a trifle narrower, so that their rims are outside.
    OffsetBands(const std::vector<GPointDouble>& corners, double distance);

    // The parts of the way from a to b that are outside, in their order, as shares of it from 0 to 1.
    using Part = std::pair<double, double>;
    std::vector<Part> FindClearParts(const GPointDouble& a, const GPointDouble& b) const;

private:
    Partition::Segment::CapsuleTree m_Contour;  // closed, and flat
    double m_Distance;
    double m_Reach;  // a trifle more, so that rounding doesn't hide a band
};

}  // namespace kyl::Algo::Deformation::Details
