/*
 * Ends the projection of a polyline on a mesh in NotBuiltYet; neither MultiLineTable gets an entry
 * before that.
 */
#include "kyl/data/line/GMultiLine.h"

#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Data::Line {

short GMultiLine::ProjectOnPoly_Private(const GPolyhedron&, const GVector3*, MultiLineTable&, short, MultiLineTable*,
                                        GCloud*, Thermometer*) const {
    NotBuiltYet("polyline projected on a mesh");
}

}  // namespace kyl::Data::Line
