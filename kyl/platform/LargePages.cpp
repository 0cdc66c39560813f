#include "kyl/platform/LargePages.h"

#include <sys/mman.h>

#include <cstdint>

namespace kyl {

void AdviseLargePages(const void* untouched, std::size_t size) noexcept {
    const auto address = reinterpret_cast<std::uintptr_t>(untouched);
    const std::uintptr_t first = (address + LargePage - 1) / LargePage * LargePage,
                         end = (address + size) / LargePage * LargePage;
    if (first >= end) return;
    madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
#ifdef MADV_POPULATE_WRITE
    // What lies before and behind them comes at once, rather than page by page.
    constexpr std::uintptr_t SmallPage = 4096;
    const std::uintptr_t start = (address + SmallPage - 1) / SmallPage * SmallPage,
                         rest = (address + size) / SmallPage * SmallPage;
    if (start < first) madvise(reinterpret_cast<void*>(start), first - start, MADV_POPULATE_WRITE);
    if (end < rest) madvise(reinterpret_cast<void*>(end), rest - end, MADV_POPULATE_WRITE);
#endif
}

}  // namespace kyl
