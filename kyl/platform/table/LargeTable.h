// Tables of millions of elements, which several threads fill: see LargePages.h.
#pragma once

#include "kyl/platform/LargePages.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Collection {

template <class Element>
void ReserveLarge(TableIndexOf<Element>& table, std::size_t count) {
    table.Reallocate(count, false);
    AdviseLargePages(table.end(), (count - table.size()) * sizeof(Element*));
}

// Gives the table so many slots, of which new ones are null.
template <class Element>
void ResizeLarge(TableIndexOf<Element>& table, std::size_t count) {
    if (count > table.size()) ReserveLarge(table, count);
    table.Reallocate(count, true);
}

}  // namespace kyl::Collection
