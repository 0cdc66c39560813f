// Memory for small objects that others link by a ShortPointer. For the rest, it is as that of PooledObject.
#pragma once

#include <cstddef>

#include "kyl/platform/AddressRange.h"

namespace kyl {

// An empty base, for classes whose size is a multiple of 8. Objects beyond the largest size throw E_InconsistentValue.
struct LinkedObject {
    static constexpr std::size_t LargestSize = 128;
    static AddressRangeOf<8> Memory;

    static void* operator new(std::size_t size);
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void operator delete(void* block, std::size_t size) noexcept;  // on any thread
    static void operator delete(void*, void*) noexcept {}
    static void* operator new[](std::size_t) = delete;
};

}  // namespace kyl
