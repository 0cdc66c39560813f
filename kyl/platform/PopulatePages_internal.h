// New memory comes page by page when it is first written to. That takes longer than clearing the pages, unless the
// system is asked for all of them at once.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

namespace kyl {

// What the memory holds stays. Only whole pages between the addresses count.
inline void PopulatePages([[maybe_unused]] std::uintptr_t from, [[maybe_unused]] std::uintptr_t to) noexcept {
#ifdef MADV_POPULATE_WRITE
    constexpr std::uintptr_t SmallPage = 4096;
    from = (from + SmallPage - 1) / SmallPage * SmallPage;
    to = to / SmallPage * SmallPage;
    if (from < to) madvise(reinterpret_cast<void*>(from), to - from, MADV_POPULATE_WRITE);
#endif
}

}  // namespace kyl
