// Memory for small objects that come by the million and go together, such as the vertices of a tetrahedrization.
//
//     class Vertex final : public SlabAllocated<Vertex> { ... };  // new and delete as ever
//
// Each thread takes its objects one after another from slabs of 2 MB. A slab goes back when all its objects are gone,
// whichever threads deleted them. So what is made together lies together, and an object costs no more than its size;
// but a single one that stays keeps a slab.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>

namespace kyl {

class Slabs {  // those of one thread, for objects of one size
public:
    explicit constexpr Slabs(std::size_t objectSize) noexcept : m_ObjectSize(objectSize) {}
    Slabs(const Slabs&) = delete;
    Slabs& operator=(const Slabs&) = delete;
    ~Slabs() { LeaveSlab(); }

    void* New();  // throws E_NotEnoughMemory
    void* NewOrNull() noexcept;
    static void Delete(void* object) noexcept;  // from any thread; null is allowed

private:
    struct Slab;
    void LeaveSlab() noexcept;

    Slab* m_Slab = nullptr;  // the last one
    std::byte* m_Next = nullptr;
    std::size_t m_ObjectSize;
    std::uint32_t m_Left = 0;  // objects that still fit into the slab
};

template <class T>
struct SlabAllocated {
    static void* operator new(std::size_t) { return Own().New(); }
    static void* operator new(std::size_t, const std::nothrow_t&) noexcept { return Own().NewOrNull(); }
    static void* operator new(std::size_t, void* place) noexcept { return place; }
    static void operator delete(void* object) noexcept { Slabs::Delete(object); }
    static void operator delete(void* object, const std::nothrow_t&) noexcept { Slabs::Delete(object); }
    static void operator delete(void*, void*) noexcept {}

private:
    static Slabs& Own() noexcept {
        static_assert(std::is_final_v<T>, "a derived class would have another size");
        static_assert(alignof(T) <= alignof(std::max_align_t));
        thread_local Slabs slabs(sizeof(T));
        return slabs;
    }
};

}  // namespace kyl
