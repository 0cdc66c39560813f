// A priority queue for millions of records whose costs change far more often than they come out.
//
//     struct Record {
//         double Cost, TieBreak;  // as for KylPriorityQueue; the cost isn't negative
//         std::uint32_t Index;    // these two are the queue's
//         std::uint16_t Band;
//     };
//
// In a heap of that size every step waits for memory. Here the records wait unsorted, in narrow bands of costs, and a
// band is sorted only when its turn comes. Those that get a cost of that band, or less, go into a small heap. A record
// that moves leaves its old entry behind, to be passed over. The order of records that are equal in both keys depends
// on the calls alone. The queue borrows its records, which must stay where they are until it is gone.
#pragma once

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstdint>
#include <limits>
#include <utility>
#include <vector>

#include "kyl/platform/table/KylPriorityQueue.h"

namespace kyl::Collection {

template <class Record>
class BandedPriorityQueue {
public:
    std::uint32_t size() const { return m_Size; }
    bool empty() const { return m_Size == 0; }

    void Insert(Record* record) {
        record->Band = Nowhere;
        Update(record);
        ++m_Size;
    }
    void Update(Record* record) {  // after the cost of a record in the queue has changed
        if (record->Band == InHeap) return m_Heap.Update(record);
        const std::uint16_t band = BandOf(record->Cost);
        if (band < m_NextBand) {
            m_Heap.Insert(record);
            record->Band = InHeap;
        } else if (band != record->Band) {
            m_Bands[band].push_back(record);
            record->Band = band;
        }
    }
    Record* Pop() {  // of a queue that isn't empty
        const Entry* const sorted = FirstSorted();
        const bool isFromHeap = !sorted || (!m_Heap.empty() && EntryOf(m_Heap.Top()) < *sorted);
        Record* const cheapest = isFromHeap ? m_Heap.Pop() : m_Sorted[m_Position++].Owner;
        cheapest->Band = Nowhere;
        --m_Size;
        return cheapest;
    }

    // A guess at the record that comes out so many turns from now, to fetch its data early; or null.
    const Record* Upcoming(std::size_t turns) const {
        return m_Position + turns < m_Sorted.size() ? m_Sorted[m_Position + turns].Owner : nullptr;
    }

private:
    // A band has the costs that agree, as floats, in the exponent and the five bits behind it.
    static constexpr int BitsWithinBand = 18;
    static constexpr std::uint16_t BandCount = 1 << (31 - BitsWithinBand);
    static constexpr std::uint16_t InSorted = BandCount, InHeap = BandCount + 1, Nowhere = BandCount + 2;
    static constexpr std::size_t FetchAhead = 16;  // records

    static std::uint16_t BandOf(double cost) {
        assert(cost >= 0.0);
        const float rounded = float(std::min(cost, double(std::numeric_limits<float>::max())));
        return (std::bit_cast<std::uint32_t>(rounded) >> BitsWithinBand) % BandCount;  // without the sign of -0
    }

    using Entry = typename KylPriorityQueue<Record>::Entry;
    static Entry EntryOf(Record* record) { return KylPriorityQueue<Record>::EntryOf(record); }

    const Entry* FirstSorted() {  // null when the bands are used up
        for (;; SortNextBand()) {
            for (; m_Position < m_Sorted.size(); ++m_Position) {
                if (const Record* const later = Upcoming(FetchAhead)) __builtin_prefetch(&later->Band);
                if (m_Sorted[m_Position].Owner->Band == InSorted) return &m_Sorted[m_Position];
            }
            if (m_NextBand == BandCount) return nullptr;
        }
    }
    void SortNextBand() {
        const std::uint16_t band = m_NextBand++;
        const std::vector<Record*> filed = std::exchange(m_Bands[band], {});
        m_Sorted.clear();
        m_Position = 0;
        for (std::size_t i = 0; i < filed.size(); ++i) {
            if (i + FetchAhead < filed.size()) __builtin_prefetch(&filed[i + FetchAhead]->Band);
            if (filed[i]->Band != band) continue;
            m_Sorted.push_back(EntryOf(filed[i]));
            filed[i]->Band = InSorted;
        }
        std::stable_sort(m_Sorted.begin(), m_Sorted.end());
    }

    std::vector<std::vector<Record*>> m_Bands{BandCount};
    std::uint16_t m_NextBand = 0;  // those before it are empty for good
    std::vector<Entry> m_Sorted;   // the band before it, of which m_Position entries are used up
    std::size_t m_Position = 0;
    KylPriorityQueue<Record> m_Heap;
    std::uint32_t m_Size = 0;
};

}  // namespace kyl::Collection
