/*
 * Ends in NotBuiltYet for a measured cylinder, whatever the unsigned argument is.
 */
#include "kyl/data/feature/FCylinder.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

MFeature* FCylinder::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured cylinder"); }

}  // namespace kyl::Data::Feature
