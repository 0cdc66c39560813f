/*
 * Ends both the making of a smooth patch from a triangle and the projection on it in NotBuiltYet;
 * the arguments meant for the projection's results stay unwritten.
 */
#include "kyl/data/primitive/KylTriangleSurf.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Primitive {

KylTriangleSurf::KylTriangleSurf(const Triangle&, double, double, unsigned) { NotBuiltYet("smooth patch"); }
short KylTriangleSurf::ProjPtTriSurf(const Math::Algebra::GPointDouble&, Math::Algebra::GPointDouble&,
                                     Math::Algebra::GVector3*, double*, bool) const {
    NotBuiltYet("projection on a smooth patch");
}

}  // namespace kyl::Data::Primitive
