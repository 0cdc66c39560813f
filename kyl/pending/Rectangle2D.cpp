// Rectangles wait for the plane feature that holds them. None can be made, so none of the other operations is reached.
#include <memory>

namespace kyl::Data::Feature {
class FPlane;
}
template <>
struct std::default_delete<kyl::Data::Feature::FPlane> {
    void operator()(kyl::Data::Feature::FPlane*) const noexcept {}
};

#include "kyl/data/primitive/Rectangle2D.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Primitive {

Rectangle2D::Rectangle2D() { NotBuiltYet("rectangle of the xy plane"); }
Rectangle2D::Rectangle2D(const Point2D&) : Rectangle2D() {}
Rectangle2D::Rectangle2D(const Point2D&, const Vector2D&, double, double) : Rectangle2D() {}
Rectangle2D::~Rectangle2D() = default;

}  // namespace kyl::Data::Primitive
