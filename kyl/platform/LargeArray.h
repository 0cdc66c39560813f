// Vectors of plain elements for many megabytes. Elements that resize adds have no value until they are written to: so
// their memory is first touched by whoever fills them, mostly on all cores, and not by one thread before.
#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

#include "kyl/platform/LargePages.h"

namespace kyl {

template <class T>
struct LargePageAllocator {
    using value_type = T;
    static_assert(std::is_trivially_copyable_v<T>);

    LargePageAllocator() = default;
    template <class U>
    LargePageAllocator(const LargePageAllocator<U>&) noexcept {}

    T* allocate(std::size_t count) {
        if (!IsLarge(count)) return std::allocator<T>().allocate(count);
        const std::size_t size = (count * sizeof(T) + LargePage - 1) / LargePage * LargePage;
        void* const memory = ::operator new(size, std::align_val_t(LargePage));
        AdviseLargePages(memory, size);
        return static_cast<T*>(memory);
    }
    void deallocate(T* elements, std::size_t count) {
        if (IsLarge(count)) return ::operator delete(elements, std::align_val_t(LargePage));
        std::allocator<T>().deallocate(elements, count);
    }
    void construct(T*) noexcept {}
    template <class... Args>
    void construct(T* place, Args&&... args) {
        std::construct_at(place, std::forward<Args>(args)...);
    }
    friend bool operator==(LargePageAllocator, LargePageAllocator) { return true; }

private:
    static bool IsLarge(std::size_t count) { return count >= LargePage / 2 / sizeof(T); }
};

template <class T>
using LargeArray = std::vector<T, LargePageAllocator<T>>;

}  // namespace kyl
