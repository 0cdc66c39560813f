// The entries lie somewhere inside one array. When an end runs out of room they slide, if the array is at most half
// full, or move to a larger array: either way the cost is spread over as many later additions.
#include "kyl/platform/table/TableSimple.h"

#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "kyl/platform/table/FindPointer_internal.h"

namespace kyl::Collection {
namespace {

constexpr std::uint64_t SmallestCapacity = 4;

}  // namespace

void Details::ThrowNotEnoughMemory() { throw Exception::E_NotEnoughMemory(); }

TableSimple::TableSimple(const TableSimple& other) {
    if (other.empty()) return;
    // m_Count is still 0 here, so MoveTo only gets an array, with room for exactly the entries to
    // come.
    MoveTo(other.m_Count, 0);
    m_Count = other.m_Count;
    std::memcpy(Slots(), other.Slots(), m_Count * sizeof(void*));
}

TableSimple& TableSimple::operator=(const TableSimple& other) {
    TableSimple copy(other);
    Swap(copy);
    return *this;
}

TableSimple& TableSimple::operator=(TableSimple&& other) noexcept {
    TableSimple old(std::move(other));
    Swap(old);
    return *this;
}

void* TableSimple::RemoveFirst() {
    if (m_Count == 0) return nullptr;
    void* const element = Load(0);
    --m_Count;
    // No entry moves: the start advances and the freed slot stays as room at the front. An emptied
    // table starts at 0 again, with all its room at the back.
    m_First = m_Count == 0 ? 0 : m_First + 1;
    return element;
}

// With five entries, position 2 and count 3, entries 2 to 4 move to 5 to 7 and slots 2 to 4 become
// null. At position 0 the start moves down instead. A position beyond the end appends. m_Count
// changes only after MakeRoom, so a failed allocation leaves the entries as they were.
void TableSimple::InsertNulls(std::uint32_t position, std::uint32_t count) {
    if (count == 0) return;
    position = std::min(position, m_Count);
    const auto move = [&](std::size_t from, std::size_t to, std::size_t n) {
        char* const slots = static_cast<char*>(Slots());
        std::memmove(slots + to * sizeof(void*), slots + from * sizeof(void*), n * sizeof(void*));
    };
    if (position == 0 && m_Count > 0) {
        if (m_First < count) MakeRoom(count, 0);
        m_First -= count;
    } else {
        if (m_Capacity - m_First - m_Count < count) MakeRoom(0, count);
        if (position < m_Count) move(position, std::size_t(position) + count, m_Count - position);
    }
    m_Count += count;
    std::memset(static_cast<char*>(Slots()) + position * sizeof(void*), 0, count * sizeof(void*));
}

void TableSimple::Resize(std::uint32_t count) {
    if (count > m_Count) InsertNulls(m_Count, count - m_Count);
    m_Count = count;
}

// Order does not matter, but repetition does: a, a, b differs from a, b, b. Equal order is settled
// by memcmp; otherwise sorted copies are compared.
bool TableSimple::HasSameContent(const TableSimple& other) const {
    if (m_Count != other.m_Count) return false;
    if (m_Count == 0 || std::memcmp(Slots(), other.Slots(), m_Count * sizeof(void*)) == 0) return true;
    const auto sorted = [](const TableSimple& table) {
        std::vector<void*> elements(table.m_Count);
        for (std::uint32_t i = 0; i < table.m_Count; ++i) elements[i] = table[i];
        std::sort(elements.begin(), elements.end(), std::less<void*>());
        return elements;
    };
    return sorted(*this) == sorted(other);
}

void TableSimple::Reserve(std::uint32_t count) {
    // Room in front of m_First does not count. With capacity 10, m_First 4 and count 8 only 6
    // slots are usable, so the entries slide to the start of the same array.
    if (count > m_Capacity - m_First) MoveTo(std::max(count, m_Capacity), 0);
}

void TableSimple::Swap(TableSimple& other) noexcept {
    std::swap(m_Memory, other.m_Memory);
    std::swap(m_First, other.m_First);
    std::swap(m_Count, other.m_Count);
    std::swap(m_Capacity, other.m_Capacity);
}

void TableSimple::Clear(bool release) {
    m_First = m_Count = 0;
    if (!release) return;
    Free(std::exchange(m_Memory, nullptr));
    m_Capacity = 0;
}

std::uint64_t TableSimple::Find(const void* element) const { return FindPointer(Slots(), m_Count, element); }

int TableSimple::RemoveAt(std::uint64_t index, bool keepOrder) {
    if (index >= m_Count) return 0;
    if (index == 0 && keepOrder) {
        RemoveFirst();
        return 1;
    }
    // From here m_Count is the index of the former last entry. Removing entry 1 of 5 in order
    // shifts 4 - 1 = 3 entries down.
    --m_Count;
    if (!keepOrder) {
        Store(index, Load(m_Count));
    } else {
        char* const hole = static_cast<char*>(Slots()) + index * sizeof(void*);
        std::memmove(hole, hole + sizeof(void*), (m_Count - index) * sizeof(void*));
    }
    return 1;
}

// Free slots at one end: "front" in front of the entries, or "back" behind them.
void TableSimple::MakeRoom(std::uint64_t front, std::uint64_t back) {
    // For one slot in front of 4 entries that fill an array of 4, needed is 5, capacity becomes 8
    // and the entries start at 1 + 3 / 2 = 2.
    const std::uint64_t needed = front + m_Count + back;
    std::uint64_t capacity = m_Capacity;
    if (needed > capacity / 2) capacity = std::max({needed, 2 * capacity, SmallestCapacity});
    constexpr std::uint64_t largest = std::numeric_limits<std::uint32_t>::max();
    // The doubled size is cut to what 32 bits hold; a need beyond that stays and makes MoveTo
    // throw.
    if (capacity > largest) capacity = std::max(needed, largest);
    // What grows at its front mostly grows at both ends, so both get half of the free room.
    MoveTo(capacity, front == 0 ? 0 : front + (capacity - needed) / 2);
}

void TableSimple::MoveTo(std::uint64_t capacity, std::uint64_t first) {
    if (capacity > std::numeric_limits<std::uint32_t>::max()) Details::ThrowNotEnoughMemory();
    void* const memory = capacity == m_Capacity ? m_Memory : Malloc(capacity * sizeof(void*));
    if (!memory) Details::ThrowNotEnoughMemory();
    // Slots() still goes by the old array and m_First, so the members change only after the copy.
    // Sliding within one array can make the ranges overlap, hence memmove.
    if (m_Count > 0) std::memmove(static_cast<char*>(memory) + first * sizeof(void*), Slots(), m_Count * sizeof(void*));
    if (memory != m_Memory) Free(std::exchange(m_Memory, memory));
    m_Capacity = static_cast<std::uint32_t>(capacity);
    m_First = static_cast<std::uint32_t>(first);
}

}  // namespace kyl::Collection
