// The bands of a contour: what lies nearer to it than a distance, seen from above. The offset of a closed contour is
// what is left of the offsets of its segments outside all bands.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Deformation::Details {

class OffsetBands {
public:
    // The last corner is joined to the first. The bands are a trifle narrower, so that their rims are outside.
    OffsetBands(const std::vector<GPointDouble>& corners, double distance);

    // The parts of the way from a to b that are outside, in their order, as shares of it from 0 to 1.
    using Part = std::pair<double, double>;
    std::vector<Part> FindClearParts(const GPointDouble& a, const GPointDouble& b) const;

private:
    struct Box {
        double Low[2], High[2];
    };
    Box BuildBox(std::size_t node, std::size_t first, std::size_t end);
    void FindCovered(std::size_t node, std::size_t first, std::size_t end, const Box& way, const GPointDouble& a,
                     const GPointDouble& b, std::vector<Part>& covered) const;

    const std::vector<GPointDouble>& m_Corners;
    std::vector<Box> m_Boxes;  // of runs of segments, each with its halves at 2 i + 1 and 2 i + 2
    double m_Distance;
};

}  // namespace kyl::Algo::Deformation::Details
