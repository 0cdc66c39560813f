// Many lists in one array, as the rows of a sparse matrix are kept: list i is Values[Starts[i]] up to, not including,
// Values[Starts[i + 1]].
//
//     const PackedLists<std::uint32_t> cellsOfPoints(pointCount, [&](const auto& add) {
//         for (std::uint32_t cell = 0; cell < cells.size(); ++cell)
//             for (const std::uint32_t point : cells[cell]) add(point, cell);
//     });
//     for (const std::uint32_t cell : cellsOfPoints[point]) ...
#pragma once

#include <cassert>
#include <cstddef>
#include <numeric>
#include <span>
#include <vector>

#include "kyl/platform/LargePages.h"

namespace kyl::Collection {

template <class Value, class Index = std::size_t>
struct PackedLists {
    std::vector<Index> Starts = {0};
    std::vector<Value> Values;

    PackedLists() = default;
    // A counting sort. forEach(add) calls add(list, value) for all values. It runs twice, and must do the same both
    // times. Each list keeps this order.
    template <class ForEach>
    PackedLists(std::size_t count, const ForEach& forEach);

    std::size_t size() const { return Starts.size() - 1; }  // of the lists
    std::span<Value> operator[](std::size_t i) { return {Values.data() + Starts[i], Values.data() + Starts[i + 1]}; }
    std::span<const Value> operator[](std::size_t i) const {
        return {Values.data() + Starts[i], Values.data() + Starts[i + 1]};
    }
};

// Each list is counted two places on. So the sums are the starts one place on, where filling the list moves its start
// to its end, which is the start of the next one.
template <class Value, class Index>
template <class ForEach>
PackedLists<Value, Index>::PackedLists(std::size_t count, const ForEach& forEach)
    : Starts(MakeLarge<Index>(count + 2)) {
    forEach([this](std::size_t i, const Value&) { ++Starts[i + 2]; });
    std::partial_sum(Starts.begin(), Starts.end(), Starts.begin());
    Values = MakeLarge<Value>(Starts.back());
    forEach([this](std::size_t i, const Value& value) { Values[Starts[i + 1]++] = value; });
    Starts.pop_back();
    assert(std::size_t(Starts.back()) == Values.size());  // else the second run wasn't like the first
}

}  // namespace kyl::Collection
