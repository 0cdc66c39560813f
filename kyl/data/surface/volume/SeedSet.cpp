#include "kyl/data/surface/volume/SeedSet.h"

#include <algorithm>

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/tetra/StlComparExtrSfr1_internal.h"

namespace kyl::Data::Surface {

namespace {

constexpr std::size_t Children = 4;  // of an entry: each move of one writes to a block, far away in memory

}  // namespace

bool SeedSet::Entry::IsBefore(const Entry& other) const {
    if (Quality != other.Quality) return Quality > other.Quality;
    return X != other.X ? X < other.X : Primitive::StlComparExtrSfr1()(Vertex, other.Vertex);
}

std::size_t SeedSet::Find(const TetraVertex* v) const {
    const std::size_t place = v->ExtractionBlock()->SeedPlace;
    return place < size() && m_Heap[place].Vertex == v ? place : size();
}

void SeedSet::Put(const Entry& entry, std::size_t place) {
    m_Heap[place] = entry;
    entry.Vertex->ExtractionBlock()->SeedPlace = static_cast<std::uint32_t>(place);
}

// Moves a gap up or down until the entry fits into it.
void SeedSet::Settle(Entry entry, std::size_t gap) {
    while (gap > 0 && entry.IsBefore(m_Heap[(gap - 1) / Children])) {
        Put(m_Heap[(gap - 1) / Children], gap);
        gap = (gap - 1) / Children;
    }
    for (std::size_t first; (first = Children * gap + 1) < size();) {
        std::size_t best = first;
        for (std::size_t i = first + 1; i < std::min(first + Children, size()); ++i)
            if (m_Heap[i].IsBefore(m_Heap[best])) best = i;
        if (!m_Heap[best].IsBefore(entry)) break;
        Put(m_Heap[best], gap);
        gap = best;
    }
    Put(entry, gap);
}

void SeedSet::insert(TetraVertex* v) {
    const Entry entry{v->ExtractionBlock()->FanQuality, v->Position.x, v};
    const std::size_t place = Find(v);
    if (place == size())
        m_Heap.emplace_back();
    else if (m_Heap[place].Quality == entry.Quality)
        return;
    Settle(entry, place);
}

void SeedSet::erase(TetraVertex* v) {
    const std::size_t place = Find(v);
    if (place == size()) return;
    const Entry last = m_Heap.back();
    m_Heap.pop_back();
    if (place < size()) Settle(last, place);
}

}  // namespace kyl::Data::Surface
