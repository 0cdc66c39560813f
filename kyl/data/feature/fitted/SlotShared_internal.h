// How round and square slots alike are made from given values.
#pragma once

#include <cstddef>
#include <optional>

#include "kyl/data/feature/Outline_internal.h"

namespace kyl::Data::Feature::Details {

template <class Slot>
void PlaceSlot(Slot& slot, const Math::Algebra::GPointDouble& center, const Math::Algebra::GVector3& normal,
               const Math::Algebra::GVector3& xDir, double length, double width) {
    slot.Center = center;
    slot.SetNormals(normal, xDir);
    slot.Length = AtLeastTiny(length);
    slot.Width = AtLeastTiny(width);
}

// The result of Init from points where their places don't matter: everything is given, something given has no size, or
// the points are too few. Else nothing, and the slot is null.
template <class Slot>
std::optional<int> InitSlotFromGiven(Slot& slot, std::size_t pointCount, const Math::Algebra::GPointDouble* center,
                                     const Math::Algebra::GVector3* normal, const Math::Algebra::GVector3* xDir,
                                     const double* width, const double* length) {
    slot.InitNull();
    if (IsTooSmall(normal) || IsTooSmall(xDir) || IsTooSmall(width) || IsTooSmall(length)) return 1;
    if (center && normal && xDir && width && length) {
        slot.Init(*center, *normal, *xDir, *length, *width);
        return 0;
    }
    if (pointCount < 3) return 1;
    return std::nullopt;
}

}  // namespace kyl::Data::Feature::Details
