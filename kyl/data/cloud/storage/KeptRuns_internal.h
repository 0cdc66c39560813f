// Copies without the points that aren't kept, made on all cores.
#pragma once

#include <algorithm>
#include <cstddef>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Cloud {

// Calls copy(to, first, last) for the runs of kept positions: those from first to last, both included, go to the
// positions from "to" on. Several threads call it at once.
template <class Copy>
void ForEachKeptRun(const Collection::LightTableOfBit& keep, const Copy& copy) {
    constexpr std::size_t Grain = 1 << 16;  // bits for each task
    Multithread::TBBHelper::ParallelForRange(
        Multithread::Indices<std::size_t>(0, keep.size(), Grain), [&](const auto& chunk) {
            const std::size_t begin = *chunk.begin(), end = begin + chunk.size();
            std::size_t to = keep.GetLocalIndex(begin);
            const std::size_t next = end < keep.size() ? keep.GetLocalIndex(end) : keep.GetNumberOnBits();
            if (next - to == end - begin) {  // without a look for the end of the run, which may be far
                copy(to, begin, end - 1);
                return;
            }
            for (std::size_t first = begin, last = 0; to < next && keep.FindBlockAt(first, first, last);
                 first = last + 1) {
                last = std::min(last, end - 1);
                copy(to, first, last);
                to += last + 1 - first;
            }
        });
}

}  // namespace kyl::Data::Cloud
