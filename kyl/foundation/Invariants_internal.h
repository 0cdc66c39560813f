// Names for what holds of tables between two stages, for assertions:
//     assert(AllBelow(corners, places.size()));
// Only the checked build asks. It may take a few times as long as the stage before, but not longer by a power.
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace kyl {

// Whether each index lies in a table of that size.
template <class Indices>
bool AllBelow(const Indices& indices, std::size_t size) {
    return std::ranges::all_of(indices, [size](auto i) { return std::size_t(i) < size; });
}

// Whether no two values are the same. They need an order.
template <class Values>
bool AreDistinct(const Values& values) {
    std::vector sorted(std::ranges::begin(values), std::ranges::end(values));
    std::ranges::sort(sorted);
    return std::ranges::adjacent_find(sorted) == sorted.end();
}

// Whether the indices are those of a table of that size, each once.
template <class Indices>
bool IsPermutation(const Indices& indices, std::size_t size) {
    return std::size_t(std::ranges::distance(indices)) == size && AllBelow(indices, size) && AreDistinct(indices);
}

}  // namespace kyl
