// Addresses that the process reserves together for one kind of object: then 4 bytes tell where one lies, and a link
// between objects takes half as much memory as a pointer, see ShortPointer.h.
//
// Reserving takes no memory. That comes as objects do, and large parts go back to the system when they are free.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace kyl {

class AddressRange {
public:
    AddressRange(const AddressRange&) = delete;
    AddressRange& operator=(const AddressRange&) = delete;

    // Sizes are multiples of the unit. On any thread; throws E_NotEnoughMemory.
    void* Take(std::size_t size);
    void Give(void* memory, std::size_t size) noexcept;

protected:
    // There are 2^32 - 1 places of a unit each, or fewer where the system grants fewer addresses. Beside each one lies
    // a note.
    constexpr AddressRange(std::size_t unit, std::size_t noteSize) : m_Unit(unit), m_NoteSize(noteSize) {}
    ~AddressRange() = default;  // the memory stays to the end of the process

    [[noreturn]] static void ThrowStranger();

    std::uintptr_t m_PlaceZero = 0;  // where the place 0 would be: the first one is 1
    std::uintptr_t m_Notes = 0;
    std::size_t m_PlaceCount = 0;  // none before the first object

private:
    struct Gaps;

    void Reserve();
    void Use(std::size_t end);

    const std::size_t m_Unit, m_NoteSize;
    std::mutex m_Mutex;
    Gaps* m_Gaps = nullptr;
    std::size_t m_Used = 0;  // bytes from the start on that may be touched
};

// Note is a plain type. Notes are zero at first, and take no memory before they are written to. Whoever gives back
// memory leaves zeros in its notes, for the next owner.
template <std::size_t unit, class Note = std::byte>
class AddressRangeOf : public AddressRange {
public:
    constexpr AddressRangeOf() : AddressRange(unit, sizeof(Note)) {}

    // 0 is the place of null. An object that lies elsewhere can't be told: E_InconsistentValue.
    std::uint32_t PlaceOf(const void* object) const {
        if (!object) return 0;
        // An exact division: what isn't a multiple of the unit comes out too large, as strangers do.
        const std::uint64_t place =
            std::rotr((reinterpret_cast<std::uintptr_t>(object) - m_PlaceZero) * InverseOfOdd, TwosInUnit);
        if (place - 1 >= m_PlaceCount) [[unlikely]]
            ThrowStranger();
        return std::uint32_t(place);
    }
    void* At(std::uint32_t place) const { return reinterpret_cast<void*>(m_PlaceZero + place * unit); }  // not for 0
    Note& NoteOf(const void* object) const { return reinterpret_cast<Note*>(m_Notes)[PlaceOf(object)]; }

private:
    static constexpr int TwosInUnit = std::countr_zero(unit);
    static constexpr std::uint64_t InverseOfOdd = [] {  // modulo 2^64, by Newton: each step doubles the right bits
        constexpr std::uint64_t odd = unit >> TwosInUnit;
        std::uint64_t inverse = odd;  // right in 3 bits
        for (int bits = 3; bits < 64; bits *= 2) inverse *= 2 - odd * inverse;
        return inverse;
    }();
};

}  // namespace kyl
