// Memory for small objects of which there are millions: triangles, vertices.
//
// They stand close together, without the 8 to 16 bytes that the general allocator puts between them, and making or
// deleting one takes a few nanoseconds on any thread. Checked builds use the general allocator, which knows of every
// object whether it is alive.
#pragma once

#include <cstddef>

#include "kyl/platform/Memory.h"

namespace kyl {

// An empty base. Objects of up to 128 bytes come from pools, larger ones from Malloc. Throws E_NotEnoughMemory.
struct PooledObject : AllocatedObject {
    static void* operator new(std::size_t size);
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void operator delete(void* block, std::size_t size) noexcept;  // on any thread
    static void operator delete(void*, void*) noexcept {}

    static std::size_t GetReservedMemory();  // bytes that all pools hold of the system now
};

}  // namespace kyl
