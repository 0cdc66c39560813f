// Many entries at once are passed over, unless the lower half of one is that of the pointer.
#include "kyl/platform/table/FindPointer_internal.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace kyl::Collection {

std::size_t FindPointer(const void* list, std::size_t count, const void* pointer) {
    using Int4 [[gnu::vector_size(16)]] = std::int32_t;
    constexpr std::size_t Together = 16;
    const char* const entries = static_cast<const char*>(list);
    const auto low = std::int32_t(reinterpret_cast<std::uintptr_t>(pointer));
    // Lanes 0 and 2 hold the lower halves of two pointers. The zeros in lanes 1 and 3 would match
    // upper halves of zero, so lowerHalves masks those lanes out.
    const Int4 wanted{low, 0, low, 0}, lowerHalves{-1, 0, -1, 0};
    const auto mayHold = [&](const char* first) {
        Int4 isEqual{};
        for (std::size_t k = 0; k < Together; k += 2) {
            Int4 two;
            std::memcpy(&two, first + k * sizeof(void*), sizeof two);
            isEqual |= two == wanted;
        }
        isEqual &= lowerHalves;
        return (isEqual[0] | isEqual[2]) != 0;
    };
    std::size_t i = 0;
    while (i < count) {
        const std::size_t end = std::min(i + Together, count);
        // A last group of fewer than 16 isn't given to mayHold, which would read past the list.
        if (end - i == Together && !mayHold(entries + i * sizeof(void*))) {
            i = end;
            continue;
        }
        // Pointers such as 0x100001000 and 0x200001000 share a lower half, so whole pointers
        // decide. Without a match, i ends at the next group.
        for (; i < end; ++i) {
            const void* entry;
            std::memcpy(&entry, entries + i * sizeof entry, sizeof entry);
            if (entry == pointer) return i;
        }
    }
    return i;
}

}  // namespace kyl::Collection
