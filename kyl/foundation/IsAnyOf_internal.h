// Looks through a table on all cores.
#pragma once

#include <algorithm>
#include <optional>

#include "kyl/foundation/TBBHelper.h"

namespace kyl::Multithread {

// Whether a test holds for any element. The table has pointers, which may be null.
template <class Table, class Test>
bool IsAnyOf(const Table& elements, const Test& test) {
    const auto look = [&](const auto& chunk) {
        const bool isFound = std::any_of(chunk.begin(), chunk.end(), [&](const auto* e) { return e && test(*e); });
        return isFound ? std::optional(true) : std::nullopt;
    };
    return TBBHelper::BreakableParallelForRange(TBBHelper::MakeBlockedRange(elements), look).has_value();
}

}  // namespace kyl::Multithread
