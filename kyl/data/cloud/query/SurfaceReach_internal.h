// How far one must look around a place of a scan to see the surface, and not just a line of it. Scanners may leave
// points much closer along a line than the lines lie to each other: all nearest points are then of one line, and as its
// noise is along the beam, line and noise together pass for a surface at right angles to the true one.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {
class KDTree;
}

namespace kyl::Data::Cloud {

constexpr unsigned PointsThatShowSurface = 16;  // if they are even; fewer may still be of a single line

// 0 where so many nearest points show the surface, unless asked whereEvenToo, and where no number of them does: on a
// cable, and beside few points.
double FindSurfaceReach(const Partition::Octree3D::KDTree& tree, const GPointDouble& place,
                        unsigned fewest = PointsThatShowSurface, bool whereEvenToo = false);

// For a whole cloud: the distance that suits it where points are even, twice their spacing, or the median reach if that
// is larger.
double ReachAcrossLines(const GCloud& cloud, double evenDistance);

}  // namespace kyl::Data::Cloud
