/*
 * Ends the wrapping of a GCloud and the adding of points or clouds in NotBuiltYet; the GCloud
 * passed in is neither kept nor changed.
 */
#include "kyl/data/cloud/PointCloud.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

PointCloud::PointCloud(GCloud*, Conversion::DontTakeOwnership) { NotBuiltYet("handle of a cloud"); }
void PointCloud::AddPoint(const GPointDouble&) { NotBuiltYet("point added to a cloud"); }
bool PointCloud::AddCloud(const PointCloud&, Thermometer*) { NotBuiltYet("cloud added to a cloud"); }

}  // namespace kyl::Data::Cloud
