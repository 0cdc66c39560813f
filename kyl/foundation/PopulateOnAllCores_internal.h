// Clearing the pages of a large table takes one thread longer than all that is written there.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/PopulatePages_internal.h"
#include "kyl/platform/table/LargeTable.h"

namespace kyl::Multithread {

inline void PopulateOnAllCores(const void* memory, std::size_t size) {
    const auto first = reinterpret_cast<std::uintptr_t>(memory), end = first + size;
    TBBHelper::ParallelForEach(Indices<std::size_t>(first / LargePage, end / LargePage + 1, 1), [&](std::size_t page) {
        PopulatePages(std::max(first, page * LargePage), std::min(end, (page + 1) * LargePage));
    });
}

// Gives an empty table so many slots, which are null.
template <class Element>
void MakeSlotsOnAllCores(Collection::TableIndexOf<Element>& table, std::size_t count) {
    ReserveLarge(table, count);
    PopulateOnAllCores(table.begin(), count * sizeof(Element*));
    table.Reallocate(count, true);
}

}  // namespace kyl::Multithread
