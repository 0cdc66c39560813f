// A slab starts at a multiple of its size, so the address of an object leads to the slab. There a counter tells how
// many objects are still to be deleted. It starts with all that fit: only deleting has to count, and what a thread
// leaves unused counts as deleted.
#include "kyl/platform/Slabs.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdlib>
#include <utility>

#include "kyl/platform/Exception.h"
#include "kyl/platform/Memory.h"

namespace kyl {

struct Slabs::Slab {
    static constexpr std::size_t Size = std::size_t(2) << 20;  // a large page
    static constexpr std::size_t Header = 64;

    std::atomic<std::uint32_t> ToDelete;

    void Delete(std::uint32_t count) noexcept {
        if (ToDelete.fetch_sub(count, std::memory_order_acq_rel) == count) std::free(this);
    }
};

void* Slabs::New() {
    void* const object = NewOrNull();
    if (!object) throw Exception::E_NotEnoughMemory();
    return object;
}

#ifdef __SANITIZE_ADDRESS__  // which knows only what malloc gave

void* Slabs::NewOrNull() noexcept { return Malloc(m_ObjectSize); }
void Slabs::Delete(void* object) noexcept { Free(object); }
void Slabs::LeaveSlab() noexcept {}

#else

void* Slabs::NewOrNull() noexcept {
    const std::size_t step = (m_ObjectSize + alignof(std::max_align_t) - 1) & ~(alignof(std::max_align_t) - 1);
    if (m_Left == 0) {
        void* const block = std::aligned_alloc(Slab::Size, Slab::Size);
        if (!block) return nullptr;
        // A thread's first slab takes memory as it fills, for it may stay nearly empty. Later ones get it at once.
        if (m_Slab) madvise(block, Slab::Size, MADV_HUGEPAGE);
        m_Left = static_cast<std::uint32_t>((Slab::Size - Slab::Header) / step);
        m_Slab = new (block) Slab{{m_Left}};
        m_Next = static_cast<std::byte*>(block) + Slab::Header;
    }
    --m_Left;
    return std::exchange(m_Next, m_Next + step);
}

void Slabs::Delete(void* object) noexcept {
    if (!object) return;
    const auto address = reinterpret_cast<std::uintptr_t>(object);
    reinterpret_cast<Slab*>(address & ~(Slab::Size - 1))->Delete(1);
}

void Slabs::LeaveSlab() noexcept {
    if (m_Left > 0) m_Slab->Delete(m_Left);
    m_Left = 0;
}

#endif

}  // namespace kyl
