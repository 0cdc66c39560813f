/*
 * Calls NotBuiltYet before any point is added to the PointCloud.
 */
#include "kyl/data/GGroup_internal.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data {

int Details::AddPointsOfMeasuredCircle(const GComp&, Cloud::PointCloud&, bool) {
    NotBuiltYet("points of a measured circle");
}

}  // namespace kyl::Data
