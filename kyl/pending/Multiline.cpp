#include "kyl/data/line/Multiline.h"

#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/math/ContourProjection.h"

namespace kyl {

using Data::Line::Multiline;

Multiline::Multiline() { NotBuiltYet("polyline"); }
Multiline::Multiline(Data::Line::GMultiLine*) { NotBuiltYet("handle of a polyline"); }
Multiline Multiline::Clone() const { NotBuiltYet("copy of a polyline"); }
unsigned Multiline::GetPointCount() const { NotBuiltYet("number of points of a polyline"); }
const Math::Algebra::GPointDouble& Multiline::GetPoint(unsigned) const { NotBuiltYet("point of a polyline"); }

void Math::Projection::Details::ReplaceBySegments(Multiline&, std::span<const EdgePiece>) {
    NotBuiltYet("polyline of the edges beside a line");
}

}  // namespace kyl
