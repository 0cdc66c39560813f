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
    return std::aligned_alloc(a, (size + a - 1) / a * a);
}

void* OrThrow(void* block) {
    if (!block) throw Exception::E_NotEnoughMemory();
    return block;
}

// The system hands out memory page by page, when it is first touched. For large blocks that takes longer than most work
// on them, so they ask for pages of 2 MB instead of 4 KB. It is advice only: no harm when there are none.
void* WithLargePages(void* block, std::size_t size) noexcept {
    constexpr std::uintptr_t Page = 2 << 20;
    if (!block || size < 2 * Page) return block;
    const auto address = reinterpret_cast<std::uintptr_t>(block);
    const std::uintptr_t first = (address + Page - 1) / Page * Page, end = (address + size) / Page * Page;
    madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
    return block;
}

}  // namespace

void* Malloc(std::size_t size) noexcept { return WithLargePages(std::malloc(size), size); }
void* Calloc(std::size_t count, std::size_t size) noexcept {
    return WithLargePages(std::calloc(count, size), count * size);
}
void Free(void* block) noexcept { std::free(block); }

void PurgeMemory() noexcept {
    using Clock = std::chrono::steady_clock;
    static std::atomic<Clock::rep> last{0};
    const auto now = Clock::now().time_since_epoch();
    Clock::rep before = last.load(std::memory_order_relaxed);
    if (before != 0 && now - Clock::duration(before) < std::chrono::milliseconds(100)) return;
    if (last.compare_exchange_strong(before, now.count())) malloc_trim(0);
}

void* AllocatedObject::operator new(std::size_t size) { return OrThrow(Malloc(size)); }
void* AllocatedObject::operator new(std::size_t size, const std::nothrow_t&) noexcept { return Malloc(size); }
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
void AllocatedObject::operator delete(void* block, const std::nothrow_t&) noexcept { Free(block); }
void AllocatedObject::operator delete(void* block, std::align_val_t) noexcept { Free(block); }
void AllocatedObject::operator delete(void* block, std::align_val_t, const std::nothrow_t&) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block, const std::nothrow_t&) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block, std::align_val_t) noexcept { Free(block); }
void AllocatedObject::operator delete[](void* block, std::align_val_t, const std::nothrow_t&) noexcept { Free(block); }

}  // namespace kyl
