// Memory of the library: blocks that Free gives back, and the base of classes that are allocated with them.
#pragma once

#include <cstddef>
#include <new>

namespace kyl {

void* Malloc(std::size_t size) noexcept;                     // null when memory is exhausted
void* Calloc(std::size_t count, std::size_t size) noexcept;  // all bytes zero; null when exhausted
void Free(void* block) noexcept;                             // null is allowed

// Hands freed memory back to the system. Worth calling after more than 10,000 elements were freed;
// does nothing when the last call was less than 100 ms ago.
void PurgeMemory() noexcept;

// An empty base. Objects of derived classes come from Malloc: plain new throws E_NotEnoughMemory when
// memory is exhausted, the std::nothrow form returns null.
struct AllocatedObject {
    static void* operator new(std::size_t size);
    static void* operator new(std::size_t size, const std::nothrow_t&) noexcept;
    static void* operator new(std::size_t size, std::align_val_t alignment);
    static void* operator new(std::size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept;
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void* operator new[](std::size_t size);
    static void* operator new[](std::size_t size, const std::nothrow_t&) noexcept;
    static void* operator new[](std::size_t size, std::align_val_t alignment);
    static void* operator new[](std::size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept;
    static void* operator new[](std::size_t, void* place) noexcept { return place; }

    static void operator delete(void* block) noexcept;
    static void operator delete(void* block, const std::nothrow_t&) noexcept;
    static void operator delete(void* block, std::align_val_t) noexcept;
    static void operator delete(void* block, std::align_val_t, const std::nothrow_t&) noexcept;
    static void operator delete(void*, void*) noexcept {}
    static void operator delete[](void* block) noexcept;
    static void operator delete[](void* block, const std::nothrow_t&) noexcept;
    static void operator delete[](void* block, std::align_val_t) noexcept;
    static void operator delete[](void* block, std::align_val_t, const std::nothrow_t&) noexcept;
    static void operator delete[](void*, void*) noexcept {}
};

}  // namespace kyl
