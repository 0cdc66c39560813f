#include "kyl/platform/LargePages.h"

#include <sys/mman.h>

#include <cstdint>

namespace kyl {

void AdviseLargePages(const void* untouched, std::size_t size) noexcept {
    constexpr std::uintptr_t Page = 2 << 20;
    const auto address = reinterpret_cast<std::uintptr_t>(untouched);
    const std::uintptr_t first = (address + Page - 1) / Page * Page, end = (address + size) / Page * Page;
    if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

}  // namespace kyl
