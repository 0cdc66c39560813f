// Scans that were joined twice, instruments that stand still, and rounded coordinates put many points in one place.
// Neighbours that lie there tell nothing of the surface around.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Cloud {

// With only the first point of each place. Without repeated ones, it is the cloud itself.
PointCloud WithoutRepeatedPoints(const PointCloud& cloud);

}  // namespace kyl::Data::Cloud
