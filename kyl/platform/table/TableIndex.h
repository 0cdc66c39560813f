// Tables of pointers to elements that know their own position, so that an element is found and removed without a
// search. They hold the triangles and vertices of meshes, the subsets of clouds, and heaps.
//
// The element's position is written whenever the table places or moves it. A table borrows its elements.
#pragma once

#include <algorithm>
#include <atomic>
#include <concepts>
#include <cstdint>
#include <new>
#include <stdexcept>
#include <utility>
#include <vector>

#include "kyl/platform/table/TableDetails.h"

namespace kyl::Collection {

constexpr std::uint32_t NoTableIndex = 4'000'000'000;  // the position of an element that was in no table yet

// Where an element keeps its position: in its public member TableIndex, unless the table gets another policy.
struct DefaultIndexPolicy {
    template <class T>
    static std::uint32_t GetIndex(const T* element) {
        return element->TableIndex;
    }
    template <class T>
    static void SetIndex(T* element, std::uint32_t index) {
        element->TableIndex = index;
    }
};

template <class T, class Policy = DefaultIndexPolicy>
class TableIndexOf {
public:
    using value_type = T*;
    using Iterator = T* const*;  // over all slots, null ones included
    using iterator = Iterator;
    using const_iterator = Iterator;

    std::uint32_t size() const { return static_cast<std::uint32_t>(m_Slots.size()); }  // of slots
    bool empty() const { return m_Slots.empty(); }
    T* operator[](std::size_t i) const { return m_Slots[i]; }
    T* GetElm(std::size_t i) const { return i < m_Slots.size() ? m_Slots[i] : nullptr; }  // null beyond the end
    Iterator begin() const { return m_Slots.data(); }
    Iterator end() const { return m_Slots.data() + m_Slots.size(); }

    bool IsPresent(const T* element, std::size_t index) const { return element && GetElm(index) == element; }
    bool IsPresent(const T* element) const { return element && IsPresent(element, Policy::GetIndex(element)); }

    // Appends an element: 1, or 0 when it is there already. Index then is its position.
    int RecordNewElm(T* element) {
        if (!element || IsPresent(element)) return 0;
        PushBack(element);
        return 1;
    }
    int RecordNewElm(T* element, std::uint32_t& index) {
        const int added = RecordNewElm(element);
        if (element) index = Policy::GetIndex(element);
        return added;
    }

    // Takes an element out without deleting it: 1, or 0 when there is none. The last element moves into its slot, or,
    // with keepOrder, all later ones move down. The element that is taken out keeps its old position.
    template <std::integral Index>
    int RemoveElm(Index index, int keepOrder) {
        const auto i = static_cast<std::uint64_t>(index);
        if (!GetElm(i)) return 0;
        if (keepOrder) {
            m_Slots.erase(m_Slots.begin() + i);
            NumberFrom(i);
        } else {
            m_Slots[i] = m_Slots.back();
            m_Slots.pop_back();
            if (i < m_Slots.size()) Number(i);
        }
        return 1;
    }
    int RemoveElm(const T* element, int keepOrder) {
        return IsPresent(element) ? RemoveElm(Policy::GetIndex(element), keepOrder) : 0;
    }
    T* RemoveLast() {  // null when the table is empty
        if (m_Slots.empty()) return nullptr;
        T* const element = m_Slots.back();
        m_Slots.pop_back();
        return element;
    }

    // Takes room for that many elements or, with slots, gives the table that many slots, of which new ones are null.
    void Reallocate(std::size_t count, bool slots) {
        WithMemory([&] { slots ? m_Slots.resize(count) : m_Slots.reserve(count); });
    }
    // Writing to slots that exist; several threads may do it at once. ClaimElm only writes to a null slot: true when
    // it did, for one caller alone.
    void SetElm(std::size_t i, T* element) {
        m_Slots[i] = element;
        Number(i);
    }
    bool ClaimElm(std::size_t i, T* element) {
        T* none = nullptr;
        if (!std::atomic_ref<T*>(m_Slots[i]).compare_exchange_strong(none, element)) return false;
        Policy::SetIndex(element, static_cast<std::uint32_t>(i));
        return true;
    }

    void SwapElements(std::size_t i, std::size_t j) {  // nothing when a position lies beyond the end
        if (i >= m_Slots.size() || j >= m_Slots.size()) return;
        std::swap(m_Slots[i], m_Slots[j]);
        Number(i);
        Number(j);
    }
    void Append(TableIndexOf& other) {  // takes over all elements in order; the other table is empty then
        if (&other == this) return;
        const std::size_t start = m_Slots.size();
        WithMemory([&] { m_Slots.insert(m_Slots.end(), other.m_Slots.begin(), other.m_Slots.end()); });
        other.m_Slots.clear();
        NumberFrom(start);
    }
    void DeleteAll() {  // from the last to the first
        while (!m_Slots.empty()) delete RemoveLast();
    }

    // Comparisons get two elements as const T*. Equal elements keep their order; null slots come last.
    template <class Compare>
    void Sort(Compare compare) {
        const auto end = std::stable_partition(m_Slots.begin(), m_Slots.end(), [](const T* e) { return e != nullptr; });
        std::stable_sort(m_Slots.begin(), end,
                         [&](const T* a, const T* b) { return Details::IsBefore(compare, a, b); });
        NumberFrom(0);
    }
    // The position of the first element that equals key, NoTableIndex without one. The table has no null slots and is
    // sorted; compare(element, key) is negative, 0 or positive.
    template <class Key, class Compare>
    std::uint32_t WhereSort(const Key& key, Compare compare) const {
        static_assert(!std::is_same_v<decltype(compare(static_cast<const T*>(nullptr), key)), bool>);
        const auto found =
            std::partition_point(m_Slots.begin(), m_Slots.end(), [&](const T* e) { return compare(e, key) < 0; });
        if (found == m_Slots.end() || compare(*found, key) != 0) return NoTableIndex;
        return static_cast<std::uint32_t>(found - m_Slots.begin());
    }

    // Neither touches the elements.
    void Clear() { m_Slots.clear(); }
    void Swap(TableIndexOf& other) noexcept { m_Slots.swap(other.m_Slots); }

private:
    void PushBack(T* element) {
        if (m_Slots.size() == m_Slots.capacity()) Grow();
        Policy::SetIndex(element, size());
        m_Slots.push_back(element);
    }
    [[gnu::noinline]] void Grow() {
        if (m_Slots.size() >= NoTableIndex) Details::ThrowNotEnoughMemory();
        Reallocate(std::max<std::size_t>(8, 2 * m_Slots.size()), false);
    }
    template <class Action>
    static void WithMemory(Action action) {
        try {
            action();
        } catch (const std::bad_alloc&) {
            Details::ThrowNotEnoughMemory();
        } catch (const std::length_error&) {
            Details::ThrowNotEnoughMemory();
        }
    }
    void Number(std::size_t i) {
        if (m_Slots[i]) Policy::SetIndex(m_Slots[i], static_cast<std::uint32_t>(i));
    }
    void NumberFrom(std::size_t i) {
        for (; i < m_Slots.size(); ++i) Number(i);
    }

    std::vector<T*> m_Slots;
};

}  // namespace kyl::Collection
