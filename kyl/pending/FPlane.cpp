/*
 * Calls NotBuiltYet for a measured plane and leaves the FPlane unchanged.
 */
#include "kyl/data/feature/FPlane.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

MFeature* FPlane::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured plane"); }

}  // namespace kyl::Data::Feature
