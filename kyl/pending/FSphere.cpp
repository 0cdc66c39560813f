/*
 * Makes no measured sphere: the call goes directly to NotBuiltYet.
 */
#include "kyl/data/feature/FSphere.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

MFeature* FSphere::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured sphere"); }

}  // namespace kyl::Data::Feature
