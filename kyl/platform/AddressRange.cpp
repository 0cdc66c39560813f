// The gaps, free stretches between what is in use, are known by their start and by their size: the smallest one that is
// large enough is taken, and what is given back grows together with the gaps around it.
//
// The whole range is mapped without any right at first. The part that may be touched grows in steps, so that a system
// which counts what its processes might use only counts that.
#include "kyl/platform/AddressRange.h"

#include <sys/mman.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <new>
#include <set>
#include <utility>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/LargePages.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(memory, size) static_cast<void>(0)
#define ASAN_UNPOISON_MEMORY_REGION(memory, size) static_cast<void>(0)
#endif

namespace kyl {
namespace {

constexpr std::size_t SmallPage = 4096;

constexpr std::size_t RoundUp(std::size_t size, std::size_t step) { return (size + step - 1) / step * step; }

void* MapAddresses(std::size_t size) {
    void* const memory = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return memory == MAP_FAILED ? nullptr : memory;
}

// Gives the pages that lie wholly between two addresses back to the system. They are zero when they are touched again.
void GiveBackPages(std::uintptr_t first, std::uintptr_t end, std::size_t page) {
    first = RoundUp(first, page);
    end = end / page * page;
    if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_DONTNEED);
}

}  // namespace

struct AddressRange::Gaps {  // by their offsets from the start of the range
    std::map<std::size_t, std::size_t> SizeAt;
    std::set<std::pair<std::size_t, std::size_t>> BySize;  // and offset

    void Add(std::size_t offset, std::size_t size) {
        const auto entry = SizeAt.emplace(offset, size).first;
        try {
            BySize.emplace(size, offset);
        } catch (...) {
            SizeAt.erase(entry);
            throw;
        }
    }
    // Takes the front of a gap. Needs no memory.
    void TakeFront(std::size_t offset, std::size_t size) {
        auto entry = SizeAt.extract(offset);
        auto bySize = BySize.extract({entry.mapped(), offset});
        if (entry.mapped() == size) return;
        entry.key() += size;
        entry.mapped() -= size;
        bySize.value() = {entry.mapped(), entry.key()};
        SizeAt.insert(std::move(entry));
        BySize.insert(std::move(bySize));
    }
    void Remove(std::map<std::size_t, std::size_t>::iterator gap) {
        BySize.erase({gap->second, gap->first});
        SizeAt.erase(gap);
    }
};

void AddressRange::ThrowStranger() { throw Exception::E_InconsistentValue(); }

void AddressRange::Reserve() {
    constexpr std::size_t mostPlaces = (std::size_t(1) << 32) - 1, fewestPlaces = 1 << 16;
    const auto sizeFor = [&](std::size_t places) { return places * (m_Unit + m_NoteSize) + 2 * LargePage; };
    std::size_t places = mostPlaces;
    void* memory = MapAddresses(sizeFor(places));
    if (!memory) {
        // The process may only use so many addresses, and needs them for other things, too.
        while (!memory && (places /= 2) >= fewestPlaces) memory = MapAddresses(sizeFor(places));
        if (!memory) throw Exception::E_NotEnoughMemory();
        munmap(memory, sizeFor(places));
        memory = MapAddresses(sizeFor(places /= 2));
        if (!memory) throw Exception::E_NotEnoughMemory();
    }
    const std::uintptr_t start = RoundUp(reinterpret_cast<std::uintptr_t>(memory), LargePage);
    auto* const gaps = new Gaps;
    gaps->Add(0, places * m_Unit);
    madvise(reinterpret_cast<void*>(start), places * m_Unit, MADV_HUGEPAGE);
    m_Gaps = gaps;
    m_PlaceCount = places;
    m_PlaceZero = start - m_Unit;
    m_Notes = RoundUp(start + places * m_Unit, SmallPage);
}

// Allows to touch the range up to there.
void AddressRange::Use(std::size_t end) {
    constexpr std::size_t step = 16 * LargePage;
    if (end <= m_Used) return;
    const std::size_t used = std::min(RoundUp(end, step), m_PlaceCount * m_Unit),
                      notes = (used / m_Unit + 1) * m_NoteSize;
    const auto allow = [](std::uintptr_t address, std::size_t size) {
        return mprotect(reinterpret_cast<void*>(address), RoundUp(size, SmallPage), PROT_READ | PROT_WRITE) == 0;
    };
    if (!allow(m_PlaceZero + m_Unit, used) || (m_NoteSize > 0 && !allow(m_Notes, notes)))
        throw Exception::E_NotEnoughMemory();
    m_Used = used;
}

void* AddressRange::Take(std::size_t size) {
    const std::lock_guard lock(m_Mutex);
    try {
        if (!m_Gaps) Reserve();
    } catch (const std::bad_alloc&) {
        throw Exception::E_NotEnoughMemory();
    }
    const auto gap = m_Gaps->BySize.lower_bound({size, 0});
    if (gap == m_Gaps->BySize.end()) throw Exception::E_NotEnoughMemory();
    const std::size_t offset = gap->second;
    Use(offset + size);
    m_Gaps->TakeFront(offset, size);
    void* const memory = reinterpret_cast<void*>(m_PlaceZero + m_Unit + offset);
    ASAN_UNPOISON_MEMORY_REGION(memory, size);
    return memory;
}

void AddressRange::Give(void* memory, std::size_t size) noexcept {
    constexpr std::size_t worthACall = LargePage / 8;
    if (!memory) return;
    ASAN_POISON_MEMORY_REGION(memory, size);
    const std::lock_guard lock(m_Mutex);
    const std::uintptr_t start = m_PlaceZero + m_Unit;
    const std::size_t offset = reinterpret_cast<std::uintptr_t>(memory) - start;
    std::size_t first = offset, end = offset + size;
    try {
        auto& sizeAt = m_Gaps->SizeAt;
        if (const auto behind = sizeAt.find(end); behind != sizeAt.end()) {
            end += behind->second;
            m_Gaps->Remove(behind);
        }
        const auto next = sizeAt.lower_bound(first);
        if (next != sizeAt.begin())
            if (const auto before = std::prev(next); before->first + before->second == first) {
                first = before->first;
                m_Gaps->Remove(before);
            }
        m_Gaps->Add(first, end - first);
    } catch (const std::bad_alloc&) {  // then these addresses aren't used again
    }
    if (size < worthACall) return;
    // Whole pages only, but those in which the neighbours were free already, too.
    GiveBackPages(start + std::max(first, offset / LargePage * LargePage),
                  start + std::min(end, RoundUp(offset + size, LargePage)), LargePage);
    const auto noteAt = [&](std::size_t at) { return m_Notes + (at / m_Unit + 1) * m_NoteSize; };
    GiveBackPages(noteAt(offset), noteAt(offset + size), SmallPage);
}

}  // namespace kyl
