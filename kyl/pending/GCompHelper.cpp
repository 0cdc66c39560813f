/*
 * Ends the comparison of a cloud with a component in NotBuiltYet. Neither the clouds nor the
 * component are read, and no GComp is made for the caller.
 */
#include "kyl/algo/inspection/GCompHelper.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data {

GComp* GCompHelper::CompareInspect_Private(const GComp*, Cloud::GCloud*, double, double, int, int,
                                           General::Thermometer*, Cloud::GCloud*, Cloud::GCloud*, int,
                                           Math::Algebra::GVector3*, double) {
    NotBuiltYet("deviations of a cloud from a component");
}

}  // namespace kyl::Data
