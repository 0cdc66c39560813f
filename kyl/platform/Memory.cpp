/*
 * Takes blocks from the C library's allocator and offers them through plain functions and the
 * operators of AllocatedObject. Aligned or not, these blocks can all go to free, so every delete
 * defined here ends in Free. Inside, failure is a null pointer; OrThrow turns it into an exception
 * for the forms of new that throw.
 */
#include "kyl/platform/Memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>

#include "kyl/platform/Exception.h"

namespace kyl {
namespace {

void* AlignedOrNull(std::size_t size, std::align_val_t alignment) noexcept {
    const auto a = static_cast<std::size_t>(alignment);
    // The size is rounded up to a multiple of the alignment, as aligned_alloc may demand: 100
    // bytes at 64 become 128.
    return std::aligned_alloc(a, (size + a - 1) / a * a);
}

void* OrThrow(void* block) {
    if (!block) throw Exception::E_NotEnoughMemory();
    return block;
}

}  // namespace

// The system hands out memory page by page, when it is first written to. For large blocks that may take longer than the
// work on them, so they ask for pages of 2 MB instead of 4 KB. It is advice only: no harm when there are none.
void* Malloc(std::size_t size) noexcept {
    constexpr std::size_t Page = std::size_t(2) << 20;
    // Sizes above PTRDIFF_MAX go to malloc, which refuses them; past this line the rounding can't
    // overflow.
    if (size < 2 * Page || size > PTRDIFF_MAX) return std::malloc(size);
    // 5 MB become 6 MB: as the start is aligned too, the block consists of whole 2 MB pages.
    size = (size + Page - 1) / Page * Page;
    void* const block = std::aligned_alloc(Page, size);
    if (block) madvise(block, size, MADV_HUGEPAGE);
    return block;
}
void* Calloc(std::size_t count, std::size_t size) noexcept { return std::calloc(count, size); }
void Free(void* block) noexcept { std::free(block); }

void PurgeMemory() noexcept {
    using Clock = std::chrono::steady_clock;
    // When the last call went through, in ticks of the clock; 0 before the first.
    static std::atomic<Clock::rep> last{0};
    const auto now = Clock::now().time_since_epoch();
    Clock::rep before = last.load(std::memory_order_relaxed);
    if (before != 0 && now - Clock::duration(before) < std::chrono::milliseconds(100)) return;
    // Of several threads that got past the check together, one stores its time and trims; the
    // others find the value changed and leave.
    if (last.compare_exchange_strong(before, now.count())) malloc_trim(0);
}

void* AllocatedObject::operator new(std::size_t size) { return OrThrow(Malloc(size)); }
void* AllocatedObject::operator new(std::size_t size, const std::nothrow_t&) noexcept { return Malloc(size); }
// The compiler picks the forms with an alignment for types that need more than plain new
// guarantees.
void* AllocatedObject::operator new(std::size_t size, std::align_val_t alignment) {
    return OrThrow(AlignedOrNull(size, alignment));
}
void* AllocatedObject::operator new(std::size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept {
    return AlignedOrNull(size, alignment);
}
void* AllocatedObject::operator new[](std::size_t size) { return OrThrow(Malloc(size)); }
void* AllocatedObject::operator new[](std::size_t size, const std::nothrow_t&) noexcept { return Malloc(size); }
void* AllocatedObject::operator new[](std::size_t size, std::align_val_t alignment) {
    return OrThrow(AlignedOrNull(size, alignment));
}
void* AllocatedObject::operator new[](std::size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept {
    return AlignedOrNull(size, alignment);
}

void AllocatedObject::operator delete(void* block) noexcept { Free(block); }
// The nothrow forms of delete run when a constructor throws after the matching new.
void AllocatedObject::operator delete(void* block, const std::nothrow_t&) noexcept { Free(block); }
void AllocatedObject::operator delete(void* block, std::align_val_t) noexcept { Free(block); }
void AllocatedObject::operator delete(void* block, std::align_val_t, const std::nothrow_t&) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block, const std::nothrow_t&) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block, std::align_val_t) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block, std::align_val_t, const std::nothrow_t&) noexcept { Free(block); }

}  // namespace kyl
