// A sparse table over the cells of a hexagonal lattice, which grows in all directions.
//
// It is a table of lines, each a table of pointers into one store: a look-up is two range checks and two loads. An
// element stays at its address as long as the grid lives. Several threads may read, or change different elements, while
// nobody creates any.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <deque>
#include <memory>
#include <vector>

#include "kyl/foundation/TBBHelper.h"

namespace kyl {

struct GPoint2DIndex {
    int i = 0;  // the line
    int j = 0;  // the place in it

    friend constexpr GPoint2DIndex operator+(GPoint2DIndex a, GPoint2DIndex b) { return {a.i + b.i, a.j + b.j}; }
    friend constexpr GPoint2DIndex operator-(GPoint2DIndex a, GPoint2DIndex b) { return {a.i - b.i, a.j - b.j}; }
    friend constexpr bool operator==(GPoint2DIndex, GPoint2DIndex) = default;
};

// The steps to the six neighbours of a cell, clockwise when the second axis lies 60 degrees to the left of the first.
inline constexpr std::array<GPoint2DIndex, 6> HexNeighbours{{{0, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 0}, {1, -1}}};

// Pointers for the indices from First() up to, not including, End(). Any of them may be null.
template <class Pointer>
class iS3_GridLine {
public:
    int First() const { return m_First; }
    int End() const { return m_First + m_Count; }

    auto* At(int index) const {  // null outside the range, too
        const std::size_t slot = unsigned(index) - unsigned(m_Base);
        return slot < m_Slots.size() ? std::to_address(m_Slots[slot]) : nullptr;
    }

    Pointer& Reach(int index) {  // extends the range to the index
        if (m_Count == 0) m_Base = m_First = index;
        const int end = std::max(End(), index + 1);
        m_First = std::min(m_First, index);
        m_Count = end - m_First;
        if (index < m_Base || index - m_Base >= int(m_Slots.size())) Grow(index);
        return m_Slots[std::size_t(index - m_Base)];
    }

private:
    // By an eighth only: the slots are a third of a grid's memory.
    void Grow(int index) {
        const int spare = 8 + m_Count / 8;
        const int base = index < m_Base ? index - spare : m_Base;
        const int end = index < m_Base ? m_Base + int(m_Slots.size()) : index + 1 + spare;
        std::vector<Pointer> slots(std::size_t(end - base));
        std::move(m_Slots.begin(), m_Slots.end(), slots.begin() + (m_Base - base));
        m_Slots = std::move(slots);
        m_Base = base;
    }

    std::vector<Pointer> m_Slots;
    int m_Base = 0;  // the index of slot 0
    int m_First = 0;
    int m_Count = 0;
};

template <class T>
class iS3_Grid {
public:
    using Line = iS3_GridLine<T*>;
    using LineTable = iS3_GridLine<std::unique_ptr<Line>>;

    iS3_Grid() = default;
    iS3_Grid(iS3_Grid&&) = default;
    iS3_Grid& operator=(iS3_Grid&&) = default;

    const LineTable& Lines() const { return m_Lines; }

    T* Find(const GPoint2DIndex& c) {
        const Line* const line = m_Lines.At(c.i);
        return line ? line->At(c.j) : nullptr;
    }
    const T* Find(const GPoint2DIndex& c) const { return const_cast<iS3_Grid*>(this)->Find(c); }

    T* GetOrCreate(const GPoint2DIndex& c) {  // a new element is T()
        if (T* const found = Find(c)) return found;
        std::unique_ptr<Line>& line = m_Lines.Reach(c.i);
        if (!line) line = std::make_unique<Line>();
        return line->Reach(c.j) = &m_Store.emplace_back();
    }

    void Remove(const GPoint2DIndex& c) {  // empties the slot; the element's memory stays taken
        if (Find(c)) m_Lines.At(c.i)->Reach(c.j) = nullptr;
    }

    bool IsSurrounded(const GPoint2DIndex& c) const {  // all six neighbours exist
        return std::ranges::all_of(HexNeighbours, [&](GPoint2DIndex step) { return Find(c + step) != nullptr; });
    }

    // These call visit(index, element) by rising i, then j. What it creates farther on is visited too.
    template <class Visit>
    void ForEachInLine(int i, const Visit& visit) {
        const Line* const line = m_Lines.At(i);
        if (!line) return;
        for (int j = line->First(); j < line->End(); ++j)
            if (T* const element = line->At(j)) visit(GPoint2DIndex{i, j}, *element);
    }
    template <class Visit>
    void ForEach(const Visit& visit) {
        for (int i = m_Lines.First(); i < m_Lines.End(); ++i) ForEachInLine(i, visit);
    }
    template <class Visit>
    void ForEach(const Visit& visit) const {
        const_cast<iS3_Grid*>(this)->ForEach([&](GPoint2DIndex c, const T& element) { visit(c, element); });
    }

private:
    std::deque<T> m_Store;
    LineTable m_Lines;
};

// ForEach on all cores: each line is walked by one thread. The visits create and remove nothing.
template <class T, class Visit, std::size_t LinesPerChunk = 128>
void ParallelForGrid(iS3_Grid<T>& grid, const Visit& visit) {
    Multithread::TBBHelper::ParallelForEach(
        Multithread::Indices(grid.Lines().First(), grid.Lines().End(), LinesPerChunk),
        [&](int i) { grid.ForEachInLine(i, visit); });
}

}  // namespace kyl
