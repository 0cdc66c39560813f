// Tells quickly whether a triangle lies over a hole in a cloud, also of thousands of slivers around a vertex.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Deformation {

// Says the same as Data::Primitive::TriangleUtils::IsOverHole, which asks the cloud hundreds of times for a long
// sliver. Thousands that meet in one vertex lie over the same points, so these are kept. For one thread; the cloud is
// borrowed.
class SliverCoverage {
public:
    SliverCoverage(const PointCloud& cloud, double holeSize, double minimumCosine);
    bool IsOverHole(const Triangle& t);

private:
    struct Cell {  // of a grid
        GPointDouble Middle;
        GPointDouble Nearest;   // not a number where no point is near to any place in the cell
        GVector3 ScannedAlong;  // null where that isn't known
    };
    bool IsLongSliver(const Triangle& t) const;
    bool FindNear(const GPointDouble& place, const GVector3& normal, GPointDouble& found);
    const Cell& CellAt(const GPointDouble& p);
    Cell Ask(const GPointDouble& middle) const;

    const PointCloud& m_Cloud;
    const double m_Radius, m_MinimumCosine;
    std::vector<Cell> m_Cells;  // each in the slot of its hash
};

}  // namespace kyl::Algo::Deformation
