// The numbers below a count that pass a test, in order. The test runs on all cores.
#pragma once

#include <cstddef>
#include <ranges>
#include <vector>

#include "kyl/foundation/TBBHelper.h"

namespace kyl::IO::MeshImport {

template <class Test>
std::vector<std::size_t> FindAll(std::size_t count, const Test& test) {
    constexpr std::size_t Grain = 4096;
    using Numbers = std::vector<std::size_t>;
    return Multithread::TBBHelper::ParallelDeterministicReduce(
        Multithread::Indices<std::size_t>(0, count, Grain), Numbers(),
        [&](const auto& chunk, Numbers found) {
            for (const std::size_t i : std::ranges::subrange(chunk.begin(), chunk.end()))
                if (test(i)) found.push_back(i);
            return found;
        },
        [](Numbers left, const Numbers& right) {
            left.insert(left.end(), right.begin(), right.end());
            return left;
        });
}

}  // namespace kyl::IO::MeshImport
