// For loops that follow pointers to memory that is in no cache. One by one, waiting for it is most of the time. Asked
// for some turns ahead, all of it is under way together.
#pragma once

#include <cstdint>

namespace kyl {

// Inlined by force: the compiler drops a call of a function that does nothing else.
template <class T>
[[gnu::always_inline]] inline void Prefetch(const T* object) {
    constexpr std::uintptr_t CacheLine = 64;  // bytes
    if (!object) return;                      // harmless, but it would cost a search of the page tables each time
    const auto address = reinterpret_cast<std::uintptr_t>(object);
    for (std::uintptr_t line = address & ~(CacheLine - 1); line < address + sizeof(T); line += CacheLine)
        __builtin_prefetch(reinterpret_cast<const void*>(line));
}

}  // namespace kyl
