/*
 * Asks for large pages where whole ones fit into the given memory, and leaves the rest to
 * PopulatePages.
 */
#include "kyl/platform/LargePages.h"

#include <sys/mman.h>

#include <cstdint>

#include "kyl/platform/PopulatePages_internal.h"

namespace kyl {

void AdviseLargePages(const void* untouched, std::size_t size) noexcept {
    constexpr std::size_t FewBytes = 128 << 10;  // they come from the heap, where most pages have been used before
    if (size < FewBytes) return;
    const auto address = reinterpret_cast<std::uintptr_t>(untouched);
    // Both ends are rounded inwards: for memory from 3 MB to 7 MB, first is 4 MB and end is 6 MB.
    const std::uintptr_t first = (address + LargePage - 1) / LargePage * LargePage,
                         end = (address + size) / LargePage * LargePage;
    if (first >= end) return PopulatePages(address, address + size);
    madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
    PopulatePages(address, first);
    PopulatePages(end, address + size);
}

}  // namespace kyl
