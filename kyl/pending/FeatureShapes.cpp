/*
 * Calls NotBuiltYet for any GFeature, without first checking its shape.
 */
#include "kyl/data/feature/FeatureShapes.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

double RadiusOf(const GFeature&) { NotBuiltYet("radius of a fitted sphere or cylinder"); }

}  // namespace kyl::Data::Feature
