// Tells quickly of most slivers whether they lie over a hole in a cloud.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Deformation {

// Says the same as Data::Primitive::TriangleUtils::IsOverHole, which asks the cloud hundreds of times for a long
// sliver. Thousands that meet in one vertex lie over the same points, so these are kept. For one thread; the cloud is
// borrowed.
class SliverCoverage {
public:
    SliverCoverage(const PointCloud& cloud, double holeSize, double minimumCosine);
    std::optional<bool> IsOverHole(const Triangle& t);  // none for other triangles, or where it takes a closer look

private:
    struct Cell {  // of a grid
        GPointDouble Middle;
        GPointDouble Nearest;   // not a number where no point is near
        GVector3 ScannedAlong;  // null where that isn't known
    };
    Cell Ask(const GPointDouble& middle) const;
    const Cell& CellAt(const GPointDouble& p);
    bool IsOpenAt(std::array<GPointDouble, 3> corners, const GPointDouble& place) const;

    const PointCloud& m_Cloud;
    const double m_Radius, m_MinimumCosine;
    std::vector<Cell> m_Cells;  // each in the slot of its hash
};

}  // namespace kyl::Algo::Deformation
