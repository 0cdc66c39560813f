// What becomes of the polylines of one section of a mesh; see GMultiLine::ChainByClosestEnds. Closed ones are never
// joined.
#pragma once

#include <cstdint>

namespace kyl::Algo::Section {

enum class ChainingMode : std::uint32_t {
    NoChaining = 0,         // and so is every value that isn't named here
    OpenedLine = 1,         // they are joined at their closest ends, by detours as wide as the offset distance
    Longest = 2,            // the same, and only the longest polyline is kept
    SeparateMultiline = 3,  // they are joined and cut again, which leaves them and their connections in order
};

}  // namespace kyl::Algo::Section
