/*
 * Both constructors, with the camera by reference or by pointer, end in NotBuiltYet, so neither
 * completes a pick object.
 */
#include "kyl/selection/GCompSel.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Selection {

GCompSel::GCompSel(const GPointDouble&, const Camera&, double, short, GCompSelClippingPlane*) {
    NotBuiltYet("pick through a camera");
}
GCompSel::GCompSel(const Camera*, const GPointDouble&, double, short, GCompSelClippingPlane*) {
    NotBuiltYet("pick through a camera");
}

}  // namespace kyl::Selection
