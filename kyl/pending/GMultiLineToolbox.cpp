#include "kyl/data/line/GMultiLineToolbox.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Line {

// Both hand the vertices' positions to the operation for points.
bool GMultiLineToolbox::FindIdenticalPoints(const GMultiLine&, const GMultiLine&, Bits&, Bits&, Map*, Map*) {
    NotBuiltYet("common vertices of polylines");
}
bool GMultiLineToolbox::FindIdenticalSegments(const GMultiLine&, const GMultiLine&, Bits&, Bits&, Map*, Map*) {
    NotBuiltYet("common segments of polylines");
}

}  // namespace kyl::Data::Line
