// Tables of pointers in one array with free room at both ends: lists of components, work queues, leaves of search
// trees.
//
// TableSimple is untyped, so that one tree node can hold points, vertices or triangles; TableSimpleOf<T> adds the
// type, and TableSimpleDOf<T> also deletes its elements. An element must leave a table as the type it entered with:
// an address seen through another base class may differ. Entries may be null. At most 4,294,967,295 entries.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <span>

#include "kyl/platform/Exception.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableDetails.h"

namespace kyl::Collection {

class TableSimple {
public:
    TableSimple() noexcept = default;
    TableSimple(const TableSimple& other);
    TableSimple(TableSimple&& other) noexcept { Swap(other); }
    TableSimple& operator=(const TableSimple& other);
    TableSimple& operator=(TableSimple&& other) noexcept;
    ~TableSimple() { Free(m_Memory); }

    std::uint32_t size() const { return m_Count; }
    bool empty() const { return m_Count == 0; }
    void* operator[](std::size_t i) const { return Load(i); }
    template <class T>
    std::span<T* const> As() const {  // the entries, all of which entered as T*
        return {static_cast<T* const*>(m_Memory) + m_First, m_Count};
    }

    void Add(void* element) {  // at the end, present or not
        if (m_First + m_Count == m_Capacity) MakeRoom(0, 1);
        Store(m_Count++, element);
    }
    void AddFront(void* element) {
        if (m_First == 0) MakeRoom(1, 0);
        --m_First;
        ++m_Count;
        Store(0, element);
    }
    // Adds an element at the end unless it is there: 1 when added, else 0. Looks at every entry: for short tables.
    int RecordNewElm(void* element) { return IsPresent(element) ? 0 : (Add(element), 1); }

    // Takes an entry out without deleting the element: 1, or 0 when there is no such entry. The later entries move
    // down, or, without keepOrder, the last one moves into the hole.
    template <std::integral Index>
    int RemoveElm(Index index, int keepOrder) {
        return RemoveAt(static_cast<std::uint64_t>(index), keepOrder != 0);
    }
    int RemoveElm(const void* element, int keepOrder) { return RemoveAt(Find(element), keepOrder != 0); }
    void* RemoveFirst();  // null when empty
    void* RemoveLast() { return m_Count == 0 ? nullptr : Load(--m_Count); }

    void InsertNulls(std::uint32_t position, std::uint32_t count);  // in front of the entry at position
    void Resize(std::uint32_t count);                               // new entries are null

    int IsPresent(const void* element) const { return Find(element) < m_Count; }
    bool HasSameContent(const TableSimple& other) const;  // the same elements equally often, in any order

    void Reserve(std::uint32_t count);  // room for that many entries in all
    void Swap(TableSimple& other) noexcept;
    void Clear(bool release = false);  // deletes no element; release gives the memory back too

protected:
    // The array holds pointers of whatever type the typed tables write, hence no void* but plain bytes.
    void* Load(std::size_t i) const {
        void* element;
        std::memcpy(&element, static_cast<const char*>(m_Memory) + (m_First + i) * sizeof(void*), sizeof(void*));
        return element;
    }
    void Store(std::size_t i, void* element) {
        std::memcpy(static_cast<char*>(m_Memory) + (m_First + i) * sizeof(void*), &element, sizeof(void*));
    }
    void* Slots() const { return static_cast<char*>(m_Memory) + m_First * sizeof(void*); }

private:
    std::uint64_t Find(const void* element) const;  // the count when absent
    int RemoveAt(std::uint64_t index, bool keepOrder);
    void MakeRoom(std::uint64_t front, std::uint64_t back);
    void MoveTo(std::uint64_t capacity, std::uint64_t first);

    void* m_Memory = nullptr;
    std::uint32_t m_First = 0;  // free slots in front of the entries
    std::uint32_t m_Count = 0;
    std::uint32_t m_Capacity = 0;  // free slots included
};

// Borrows its elements. Comparisons get two elements as const T*.
template <class T>
class TableSimpleOf : public TableSimple {
public:
    using value_type = T*;
    using iterator = T**;
    using const_iterator = T* const*;

    TableSimpleOf() noexcept = default;
    // A table of constant elements is also made from one of changeable elements.
    template <class U>
    requires(std::is_const_v<T>&& std::same_as<const U, T>) TableSimpleOf(const TableSimpleOf<U>& other)
        : TableSimple(other) {}

    T** begin() { return static_cast<T**>(Slots()); }
    T** end() { return begin() + size(); }
    T* const* begin() const { return static_cast<T* const*>(Slots()); }
    T* const* end() const { return begin() + size(); }
    T*& operator[](std::size_t i) { return begin()[i]; }
    T* operator[](std::size_t i) const { return begin()[i]; }

    void Add(T* element) { TableSimple::Add(Untyped(element)); }
    void AddFront(T* element) { TableSimple::AddFront(Untyped(element)); }
    void Add(const TableSimpleOf& other) {  // all entries in order; the table itself: nothing
        if (&other == this) return;
        const std::uint32_t start = size();
        InsertNulls(start, other.size());
        std::copy(other.begin(), other.end(), begin() + start);
    }
    template <class Compare>
    void Add(const TableSimpleOf& other, Compare compare) {  // merges two tables that are in ascending order
        if (&other == this) return;
        const std::uint32_t middle = size();
        Add(other);
        std::inplace_merge(begin(), begin() + middle, end(), Less(compare));
    }
    int RecordNewElm(T* element) { return TableSimple::RecordNewElm(Untyped(element)); }
    int insert(T* element) { return RecordNewElm(element); }
    template <class Compare>
    void RecordSort(T* element, Compare compare) {  // into a table in ascending order, after its equals
        const auto place = std::upper_bound(begin(), end(), element, Less(compare)) - begin();
        InsertNulls(static_cast<std::uint32_t>(place), 1);
        (*this)[place] = element;
    }

    using TableSimple::RemoveElm;
    int RemoveElm(const T* element, int keepOrder) {
        return TableSimple::RemoveElm(static_cast<const void*>(element), keepOrder);
    }
    T* RemoveFirst() { return static_cast<T*>(TableSimple::RemoveFirst()); }
    T* RemoveLast() { return static_cast<T*>(TableSimple::RemoveLast()); }

    int IsPresent(const T* element) const { return TableSimple::IsPresent(element); }
    template <class Compare>
    void Sort(Compare compare) {  // equal elements keep their order
        std::stable_sort(begin(), end(), Less(compare));
    }

    // For tables whose elements have no other owner: destroys them from the last to the first, or only frees their
    // memory, and clears the table.
    void DeleteAllAndClear() {
        static_assert(sizeof(T) > 0, "the element's class must be known");
        while (!empty()) {
            T* const element = RemoveLast();
            try {
                delete element;
            } catch (...) {
                HandleException();
            }
        }
        Clear();
    }
    void FreeAllAndClear() {
        while (!empty()) Free(Untyped(RemoveLast()));
        Clear();
    }

private:
    static void* Untyped(T* element) { return const_cast<std::remove_const_t<T>*>(element); }
    template <class Compare>
    static auto Less(Compare& compare) {
        return [&compare](const T* a, const T* b) { return Details::IsBefore(compare, a, b); };
    }
};

// Owns its elements, and deletes what is still in it at its end. Taking an entry out hands the element over.
template <class T>
class TableSimpleDOf : public TableSimpleOf<T> {
public:
    TableSimpleDOf() noexcept = default;
    TableSimpleDOf(TableSimpleDOf&&) noexcept = default;
    TableSimpleDOf& operator=(TableSimpleDOf&& other) noexcept {
        TableSimpleDOf old(std::move(other));
        this->Swap(old);
        return *this;
    }
    ~TableSimpleDOf() { DeleteAll(); }

    void DeleteAll() { this->DeleteAllAndClear(); }  // from the last to the first
};

}  // namespace kyl::Collection
