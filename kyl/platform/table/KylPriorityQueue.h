// A queue that gives out the cheapest of its records, and whose records may change their cost while they wait.
//
//     struct Record {
//         double Cost, TieBreak;  // the tie break decides among equal costs; neither may be NaN
//         std::uint32_t Index;    // the queue keeps the record's position here
//     };
//
// It is an indexed binary heap from position 1 on: the children of position i are 2i and 2i + 1. Records that are equal
// in both keys never pass each other. The queue borrows its records, which must stay where they are.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/platform/LargePages.h"

namespace kyl::Collection {

template <class Record>
class KylPriorityQueue {
public:
    static constexpr std::uint32_t NoIndex = 0xFFFF'FFFF;  // of a record that was popped

    std::uint32_t size() const { return std::uint32_t(m_Heap.size() - 1); }
    bool empty() const { return size() == 0; }
    void Reserve(std::size_t count) { ReserveLarge(m_Heap, count + 1); }

    bool Insert(Record* record) {  // false for null
        if (!record) return false;
        m_Heap.push_back(EntryOf(record));
        SiftUp(0);
        return true;
    }
    void Update(Record* record) {  // after the cost of a record in the queue has changed
        SiftUp(record->Index);
        SiftDown(record->Index);
    }
    Record* Top() const { return m_Heap[1].Owner; }  // what Pop would give
    Record* Pop() {                                  // of a queue that isn't empty
        Record* const cheapest = m_Heap[1].Owner;
        const Entry last = m_Heap.back();
        m_Heap.pop_back();
        if (!empty()) Sink(1, last);
        cheapest->Index = NoIndex;
        return cheapest;
    }

    // The steps of the heap. Sifting reads the cost of the record anew.
    void SiftUp(std::uint32_t i) {  // 0: the last one
        if (i == 0) i = size();
        const Entry entry = EntryOf(m_Heap[i].Owner);
        for (; i > 1 && entry < m_Heap[i / 2]; i /= 2) Place(i, m_Heap[i / 2]);
        Place(i, entry);
    }
    void SiftDown(std::uint32_t i) { Sink(i, EntryOf(m_Heap[i].Owner)); }
    void Swap(std::uint32_t i, std::uint32_t j) {  // nothing unless both hold records
        if (i == 0 || j == 0 || i > size() || j > size()) return;
        const Entry first = m_Heap[i];
        Place(i, m_Heap[j]);
        Place(j, first);
    }

    // With a copy of the keys: the records lie all over the memory, and comparing would wait for each of them.
    struct Entry {
        double Cost = 0.0, TieBreak = 0.0;
        Record* Owner = nullptr;
        bool operator<(const Entry& other) const {
            return Cost == other.Cost ? TieBreak < other.TieBreak : Cost < other.Cost;
        }
    };
    static Entry EntryOf(Record* record) { return {record->Cost, record->TieBreak, record}; }

private:
    void Place(std::size_t i, const Entry& entry) {
        m_Heap[i] = entry;
        entry.Owner->Index = std::uint32_t(i);
    }
    void Sink(std::size_t i, const Entry entry) {
        for (std::size_t child = 2 * i; child < m_Heap.size(); i = child, child *= 2) {
            if (4 * child + 8 <= m_Heap.size())  // two levels ahead
                for (std::size_t k = 0; k < 8; k += 2) __builtin_prefetch(&m_Heap[4 * child + k]);
            child += child + 1 < m_Heap.size() && m_Heap[child + 1] < m_Heap[child];
            if (!(m_Heap[child] < entry)) break;
            __builtin_prefetch(&m_Heap[child].Owner->Index, 1);  // stores would wait for their memory one by one
            Place(i, m_Heap[child]);
        }
        Place(i, entry);
    }

    std::vector<Entry> m_Heap{1};  // position 0 is empty
};

}  // namespace kyl::Collection
