#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/math/ContourProjection.h"

namespace kyl {

void Math::Projection::Details::ReplaceBySegments(Data::Line::Multiline&, std::span<const EdgePiece>) {
    NotBuiltYet("polyline of the edges beside a line");
}

}  // namespace kyl
