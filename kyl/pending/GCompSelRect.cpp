/*
 * The constructor ends in NotBuiltYet without reading the outline or the camera, so it completes
 * no selection.
 */
#include "kyl/selection/GCompSelRect.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Selection {

GCompSelRect::GCompSelRect(const Multiline&, ESelType, const Graphics::Camera&, std::uint32_t, GCompSelClippingPlane*) {
    NotBuiltYet("selection by a rectangle through a camera");
}

}  // namespace kyl::Selection
