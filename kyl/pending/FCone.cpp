/*
 * Calls NotBuiltYet when asked for a measured cone; no MFeature is allocated.
 */
#include "kyl/data/feature/FCone.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

MFeature* FCone::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured cone"); }

}  // namespace kyl::Data::Feature
