// What the tables share.
#pragma once

#include <type_traits>

namespace kyl::Collection::Details {

[[noreturn]] void ThrowNotEnoughMemory();

// Whether a comes before b. The tables take three-way comparisons (negative, 0, positive) and plain "less than" alike.
template <class Compare, class A, class B>
bool IsBefore(Compare& compare, const A& a, const B& b) {
    const auto result = compare(a, b);
    if constexpr (std::is_same_v<decltype(result), const bool>) {
        return result;
    } else {
        return result < 0;
    }
}

}  // namespace kyl::Collection::Details
