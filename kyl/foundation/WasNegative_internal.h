// Tells -1 from a count: taken as it stands, the work would go on for hours, or until all memory is gone.
#pragma once

#include <cstdint>

namespace kyl {

// Whether a number was negative before it became unsigned.
constexpr bool WasNegative(std::uint32_t count) { return static_cast<std::int32_t>(count) < 0; }

}  // namespace kyl
