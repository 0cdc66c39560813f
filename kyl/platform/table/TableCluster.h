// Tables of elements by value that never move while the table grows, so that others may point at them.
//
// The elements lie in clusters of equal size; all but the last are full. The clusters lie in blocks of 1, 2, 4, 8, ...
// clusters, so that the position of an element is found from its address by looking at a handful of blocks.
//
// TableCluster holds untyped elements; TableClusterOf<T> builds and destroys objects of type T.
// The cluster size is rounded up to a power of two; 0 stands for 64. No memory is taken before the first element.
#pragma once

#include <algorithm>
#include <bit>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

namespace kyl::Collection {

class TableCluster {
public:
    class Iterator;

    // Elements of elementSize bytes, at most 65535; the first count ones are zero.
    explicit TableCluster(std::size_t elementSize, std::size_t count = 0, std::size_t clusterSize = 0);
    TableCluster(const TableCluster& other);
    TableCluster(TableCluster&& other) noexcept;
    TableCluster& operator=(const TableCluster& other);
    TableCluster& operator=(TableCluster&& other) noexcept;
    ~TableCluster() { ReleaseBlocks(0); }

    std::size_t size() const { return m_Size; }
    bool empty() const { return m_Size == 0; }
    std::size_t GetElementSize() const { return m_ElementSize; }
    std::size_t GetClusterSize() const { return std::size_t(m_Mask) + 1; }
    std::size_t GetClusterCount() const { return (m_Size + m_Mask) >> m_Shift; }

    void* GetElm(std::size_t i) { return i < m_Size ? Address(i) : nullptr; }  // null beyond the end
    const void* GetElm(std::size_t i) const { return i < m_Size ? Address(i) : nullptr; }
    void* GetElm(std::size_t cluster, std::size_t i) { return GetElm((cluster << m_Shift) + i); }
    const void* GetElm(std::size_t cluster, std::size_t i) const { return GetElm((cluster << m_Shift) + i); }

    // The position of the element at this address; -1 when it is not in the table.
    std::int64_t GetIndex(const void* element) const { return IndexOf(element, m_ElementSize); }

    // The operations below treat elements as plain bytes. On a TableClusterOf they are for plain types only.
    void* New(bool zero = true);      // appends an element; its bytes are zero or left as they are
    void DeleteLast() { --m_Size; }   // of a table that isn't empty
    bool Resize(std::size_t count);   // new elements are zero; true when the count changed
    void Extend(std::size_t count) {  // only grows
        if (count > m_Size) Resize(count);
    }
    // Copies the elements first to last, both included, to the position "to" and on. False, and nothing changes, when
    // a position lies beyond the end, "to" is first, or first comes after last.
    bool CopyBlock(std::size_t to, std::size_t first, std::size_t last);
    TableCluster& operator+=(const TableCluster& other);  // appends all elements in order
    bool operator==(const TableCluster& other) const;     // byte by byte
    void Clear() { Resize(0); }                           // keeps the first cluster's memory
    void Swap(TableCluster& other) noexcept;

protected:
    // Elements that follow each other in memory.
    struct Run {
        std::byte* first = nullptr;
        std::byte* end = nullptr;
        std::size_t position = 0;  // of the first one
    };
    // The run around position i; for the end, the run that ends there. Null for an empty table.
    Run GetRun(std::size_t i) const;

    void SetLayout(std::size_t elementSize, std::size_t clusterSize);  // of a table without memory
    void Reserve(std::size_t count);
    void ReleaseBlocks(int kept);
    void ReleaseUnusedBlocks();

    std::byte* Address(std::size_t i) const { return m_Clusters[i >> m_Shift] + (i & m_Mask) * m_ElementSize; }
    std::size_t BlockStart(int block) const { return ((std::size_t(1) << block) - 1) << m_Shift; }
    std::size_t BlockEnd(std::size_t i) const {  // of the block around position i
        return BlockStart(std::bit_width((i >> m_Shift) + 1));
    }
    std::size_t RoomFrom(std::size_t i) const { return BlockEnd(i) - i; }  // elements that follow each other in memory
    std::int64_t IndexOf(const void* element, std::size_t elementSize) const {
        const auto address = reinterpret_cast<std::uintptr_t>(element);
        for (int b = m_BlockCount - 1; b >= 0; --b) {  // half of all elements are in the last block
            const std::size_t start = BlockStart(b);
            const std::size_t offset = address - reinterpret_cast<std::uintptr_t>(m_Clusters[start >> m_Shift]);
            if (offset >= (elementSize << m_Shift) << b) continue;
            const std::size_t i = start + offset / elementSize;
            return i < m_Size ? static_cast<std::int64_t>(i) : -1;
        }
        return -1;
    }
    template <class T>
    T* ElementAt(std::size_t i) const {
        return reinterpret_cast<T*>(m_Clusters[i >> m_Shift]) + (i & m_Mask);
    }

    std::size_t m_Size = 0;
    std::size_t m_Capacity = 0;

private:
    std::byte** m_Clusters = &m_OnlyCluster;  // small tables need no list
    std::byte* m_OnlyCluster = nullptr;
    std::uint32_t m_ElementSize = 1;
    std::uint32_t m_Mask = 0;  // the cluster size less one
    // Not of 8 bits: writing to an element would make the compiler fetch them again.
    std::uint16_t m_Shift = 0;  // the cluster size is 2 to this power
    std::uint16_t m_BlockCount = 0;
};

// Walks over the elements of a table without knowing their type. Elements may be appended meanwhile.
class TableCluster::Iterator {
public:
    Iterator() = default;  // stands at its end for ever
    Iterator(const TableCluster& table, std::size_t position) : m_Table(&table) { GoTo(position); }

    void* GetElm() const { return m_Current == m_Run.end ? nullptr : m_Current; }  // null at the end
    std::size_t GetPosition() const { return m_Table ? m_Run.position + (m_Current - m_Run.first) / m_Step : 0; }

    Iterator& operator++() {
        if (m_Current != m_Run.end) m_Current += m_Step;
        if (m_Current == m_Run.end && m_Table) GoTo(GetPosition());
        return *this;
    }
    Iterator& operator+=(std::size_t count) {  // stops at the end
        const auto left = static_cast<std::size_t>(m_Run.end - m_Current);
        if (count < left && count * m_Step < left) {
            m_Current += count * m_Step;
        } else if (m_Table) {
            GoTo(GetPosition() + count);
        }
        return *this;
    }
    bool operator==(const Iterator& other) const { return m_Current == other.m_Current; }

private:
    void GoTo(std::size_t position);

    const TableCluster* m_Table = nullptr;
    std::byte* m_Current = nullptr;
    Run m_Run;
    std::size_t m_Step = 1;
};

template <class T>
class TableClusterOf : public TableCluster {
    // E is T or const T. Appending elements makes end() stale, and nothing else.
    template <class E>
    class Walker {
    public:
        using iterator_category = std::random_access_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = E*;
        using reference = E&;

        Walker() = default;
        Walker(const TableClusterOf& table, std::size_t position) : m_Table(&table) { GoTo(position); }
        operator Walker<const E>() const requires(!std::is_const_v<E>) {
            return m_Table ? Walker<const E>(*m_Table, Position()) : Walker<const E>();
        }

        E& operator*() const { return *m_Current; }
        E* operator->() const { return m_Current; }
        E& operator[](std::ptrdiff_t n) const { return *(*this + n); }

        Walker& operator++() {
            if (++m_Current == m_End) GoTo(Position());
            return *this;
        }
        Walker& operator--() {
            if (m_Current == m_First) return *this -= 1;
            --m_Current;
            return *this;
        }
        Walker operator++(int) {
            Walker old = *this;
            ++*this;
            return old;
        }
        Walker operator--(int) {
            Walker old = *this;
            --*this;
            return old;
        }
        Walker& operator+=(std::ptrdiff_t n) {
            if (n >= m_First - m_Current && n < m_End - m_Current) {
                m_Current += n;
            } else if (n != 0) {
                GoTo(Position() + n);
            }
            return *this;
        }
        Walker& operator-=(std::ptrdiff_t n) { return *this += -n; }
        friend Walker operator+(Walker a, std::ptrdiff_t n) { return a += n; }
        friend Walker operator+(std::ptrdiff_t n, Walker a) { return a += n; }
        friend Walker operator-(Walker a, std::ptrdiff_t n) { return a += -n; }
        friend std::ptrdiff_t operator-(const Walker& a, const Walker& b) {
            return static_cast<std::ptrdiff_t>(a.Position() - b.Position());
        }
        friend bool operator==(const Walker& a, const Walker& b) { return a.m_Current == b.m_Current; }
        friend std::strong_ordering operator<=>(const Walker& a, const Walker& b) {
            return a.Position() <=> b.Position();
        }

    private:
        std::size_t Position() const { return m_FirstPosition + (m_Current - m_First); }
        void GoTo(std::size_t position) {
            const Run run = m_Table->GetRun(position);
            m_First = reinterpret_cast<E*>(run.first);
            m_End = reinterpret_cast<E*>(run.end);
            m_FirstPosition = run.position;
            m_Current = m_First + (position - run.position);
        }

        const TableClusterOf* m_Table = nullptr;
        E* m_Current = nullptr;
        E* m_First = nullptr;
        E* m_End = nullptr;
        std::size_t m_FirstPosition = 0;
    };

public:
    using Iterator = Walker<T>;
    using ConstIterator = Walker<const T>;
    using value_type = T;
    using iterator = Iterator;
    using const_iterator = ConstIterator;

    explicit TableClusterOf(std::size_t count = 0, std::size_t clusterSize = 0) : TableClusterOf(Empty(), clusterSize) {
        Extend(count);
    }
    TableClusterOf(const TableClusterOf& other) : TableClusterOf(Empty(), other.GetClusterSize()) { *this += other; }
    TableClusterOf(TableClusterOf&& other) noexcept = default;
    TableClusterOf& operator=(const TableClusterOf& other) {
        TableClusterOf copy(other);
        Swap(copy);
        return *this;
    }
    TableClusterOf& operator=(TableClusterOf&& other) noexcept {
        TableClusterOf old(std::move(other));
        Swap(old);
        return *this;
    }
    ~TableClusterOf() { DestroyFrom(0); }

    void Init(std::size_t count, std::size_t clusterSize) { *this = TableClusterOf(count, clusterSize); }

    T& operator[](std::size_t i) { return *At(i); }
    const T& operator[](std::size_t i) const { return *At(i); }
    T* GetElm(std::size_t i) { return i < m_Size ? At(i) : nullptr; }  // null beyond the end
    const T* GetElm(std::size_t i) const { return i < m_Size ? At(i) : nullptr; }
    T* GetElm(std::size_t cluster, std::size_t i) { return GetElm(cluster * GetClusterSize() + i); }
    const T* GetElm(std::size_t cluster, std::size_t i) const { return GetElm(cluster * GetClusterSize() + i); }
    std::int64_t GetIndex(const T* element) const { return IndexOf(element, sizeof(T)); }  // -1 when not in the table

    std::span<T> GetCluster(std::size_t c) { return {At(c * GetClusterSize()), CountInCluster(c)}; }
    std::span<const T> GetCluster(std::size_t c) const { return {At(c * GetClusterSize()), CountInCluster(c)}; }

    Iterator begin() { return {*this, 0}; }
    Iterator end() { return {*this, m_Size}; }
    ConstIterator begin() const { return {*this, 0}; }
    ConstIterator end() const { return {*this, m_Size}; }

    template <class... Args>
    T* New(Args&&... args) {  // appends T(args...); without arguments, plain types are zero
        if (m_Size == m_Capacity) Reserve(m_Size + 1);
        T* const element = ::new (static_cast<void*>(At(m_Size))) T(std::forward<Args>(args)...);
        ++m_Size;
        return element;
    }
    void DeleteLast() { DestroyFrom(m_Size - 1); }  // of a table that isn't empty

    bool Resize(std::size_t count) {  // true when the count changed
        if (count == m_Size) return false;
        Extend(count);
        DestroyFrom(count);
        ReleaseUnusedBlocks();
        return true;
    }
    void Extend(std::size_t count) {  // only grows
        Reserve(count);
        while (m_Size < count) {
            const std::size_t n = std::min(count - m_Size, RoomFrom(m_Size));
            std::uninitialized_value_construct_n(At(m_Size), n);
            m_Size += n;
        }
    }
    void Clear() { Resize(0); }  // keeps the first cluster's memory

    // As for untyped elements, by assignment.
    bool CopyBlock(std::size_t to, std::size_t first, std::size_t last) {
        if constexpr (std::is_trivially_copyable_v<T>) {
            return TableCluster::CopyBlock(to, first, last);
        } else {
            if (to == first || first > last || last >= m_Size || to >= m_Size - (last - first)) return false;
            if (to < first) {
                std::copy(begin() + first, begin() + last + 1, begin() + to);
            } else {
                std::copy_backward(begin() + first, begin() + last + 1, begin() + to + (last - first) + 1);
            }
            return true;
        }
    }
    TableClusterOf& operator+=(const TableClusterOf& other) {  // appends copies of all elements in order
        const std::size_t count = other.m_Size;
        Reserve(m_Size + count);
        for (std::size_t i = 0; i < count;) {
            const std::size_t n = std::min({count - i, other.RoomFrom(i), RoomFrom(m_Size)});
            std::uninitialized_copy_n(other.At(i), n, At(m_Size));
            m_Size += n;
            i += n;
        }
        return *this;
    }
    void Swap(TableClusterOf& other) noexcept { TableCluster::Swap(other); }

private:
    // Constructors start from an empty table, so that its destructor runs when building an element fails.
    struct Empty {};
    TableClusterOf(Empty, std::size_t clusterSize) : TableCluster(sizeof(T), 0, clusterSize) {
        static_assert(alignof(T) <= alignof(std::max_align_t));
    }

    T* At(std::size_t i) const { return ElementAt<T>(i); }
    std::size_t CountInCluster(std::size_t c) const {
        return std::min(GetClusterSize(), m_Size - c * GetClusterSize());
    }
    void DestroyFrom(std::size_t count) {
        if constexpr (std::is_trivially_destructible_v<T>) {
            m_Size = std::min(m_Size, count);
        } else {
            while (m_Size > count) std::destroy_at(At(--m_Size));
        }
    }
};

// Plain records: all bytes of a new one are zero, unless its members have other initial values.
template <class T>
requires std::is_trivially_copyable_v<T>
using TableClusterBinOf = TableClusterOf<T>;

template <class T>
using TableClusterClassOf = TableClusterOf<T>;

}  // namespace kyl::Collection
