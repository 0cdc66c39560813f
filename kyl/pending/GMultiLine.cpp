#include "kyl/data/line/GMultiLine.h"

#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Data::Line {

short GMultiLine::ContoursFromLines_Private(const MultiLineList&, MultiLineTable&, CycleTable*,
                                            Collection::TableSimpleOf<MultiLineList>*, GPolyhedron*, double,
                                            Thermometer*, int, std::vector<Node>*) {
    NotBuiltYet("contours from lines");
}

short GMultiLine::ProjectOnPoly_Private(const GPolyhedron&, const GVector3*, MultiLineTable&, short, MultiLineTable*,
                                        GCloud*, Thermometer*) const {
    NotBuiltYet("polyline projected on a mesh");
}

}  // namespace kyl::Data::Line
