#include "kyl/selection/GCompSelRect.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Selection {

constexpr char Pending[] = "selection by a rectangle";

GCompSelRect::GCompSelRect() { NotBuiltYet(Pending); }
GCompSelRect::GCompSelRect(const Multiline&, ESelType, const GPointDouble*, std::uint32_t, GCompSelClippingPlane*) {
    NotBuiltYet(Pending);
}
GCompSelRect::GCompSelRect(const Multiline&, ESelType, const SelectionSettings&, std::uint32_t,
                           GCompSelClippingPlane*) {
    NotBuiltYet(Pending);
}
GCompSelRect::GCompSelRect(const Multiline&, ESelType, const Graphics::Camera&, std::uint32_t, GCompSelClippingPlane*) {
    NotBuiltYet(Pending);
}
GCompSelRect::GCompSelRect(const GCompSelRect&) { NotBuiltYet(Pending); }
GCompSelRect::GCompSelRect(const GCompSelRect&, const Multiline&) { NotBuiltYet(Pending); }
GCompSelRect& GCompSelRect::operator=(const GCompSelRect&) { NotBuiltYet(Pending); }
GCompSelRect::EIsSelected GCompSelRect::IsSelected(const GPointDouble&, double, const double*) const {
    NotBuiltYet(Pending);
}

}  // namespace kyl::Selection
