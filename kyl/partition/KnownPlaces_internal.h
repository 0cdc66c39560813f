// Tells places from those that came before, also when there are millions: nearly each one is new, and a single look at
// a table tells so. That look costs most of the time, unless the place was announced a little earlier.
//
//     KnownPlaces places(accuracy);
//     for (const GPointDouble& p : few) places.Expect(p);
//     for (const GPointDouble& p : few) if (places.Add(p)) { ... }
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Partition {

class KnownPlaces {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    // Places nearer to each other than the accuracy are one. With 0, only equal ones are.
    explicit KnownPlaces(double accuracy)
        : m_SquareAccuracy(accuracy * accuracy), m_CellsPerUnit(accuracy > 0.0 ? 1 / (Width * accuracy) : 0.0) {}

    // (A function that only prefetches is dropped unless it is inlined.)
    [[gnu::always_inline]] void Expect(const GPointDouble& p) const {
        const GPointDouble cell = CellOf(p);
        const auto expect = [this](const GPointDouble& each) __attribute__((always_inline)) {
            __builtin_prefetch(&m_Slots[HashOf(each) & m_Mask]);
            return false;
        };
        expect(cell);
        if (m_CellsPerUnit > 0.0) AnyBeside(cell, p, expect);
    }

    bool Add(const GPointDouble& p) {  // false when it was known
        if (2 * m_Places.size() >= m_Slots.size()) Grow();
        const GPointDouble cell = CellOf(p);
        const std::uint32_t hash = HashOf(cell);
        std::uint64_t& slot = m_Slots[SlotOf(hash)];
        const auto isThere = [&](const GPointDouble& next) { return IsIn(m_Slots[SlotOf(HashOf(next))], p); };
        if (IsIn(slot, p) || (m_CellsPerUnit > 0.0 && AnyBeside(cell, p, isThere))) return false;
        AppendLarge(m_Places, p);
        AppendLarge(m_Former, std::uint32_t(slot));
        slot = std::uint64_t(hash) << 32 | m_Places.size();
        return true;
    }

private:
    static constexpr double Width = 32.0;  // of a cell, in accuracies: few places lie near to its sides
    static constexpr double Shift = 0.4;   // so that round coordinates, as of many planes, don't lie on them

    double PlaceOf(double coordinate) const { return coordinate * m_CellsPerUnit + Shift; }
    GPointDouble CellOf(const GPointDouble& p) const {
        if (!(m_CellsPerUnit > 0.0)) return p;
        return {std::floor(PlaceOf(p.x)), std::floor(PlaceOf(p.y)), std::floor(PlaceOf(p.z))};
    }
    static std::uint32_t HashOf(const GPointDouble& cell) { return std::uint32_t(Math::Algebra::PlaceHash(cell)); }

    std::size_t SlotOf(std::uint32_t hash) const {  // that of the hash, or the empty one where it belongs
        std::size_t i = hash & m_Mask;
        while (m_Slots[i] != 0 && m_Slots[i] >> 32 != hash) i = (i + 1) & m_Mask;
        return i;
    }

    bool IsIn(std::uint64_t slot, const GPointDouble& p) const {
        for (auto number = std::uint32_t(slot); number != 0; number = m_Former[number - 1]) {
            const double square = (m_Places[number - 1] - p).SquareLength();
            if (square < m_SquareAccuracy || square == 0.0) return true;
        }
        return false;
    }

    // Whether test(next) holds for one of the next cells that a place near p may lie in.
    template <class Test>
    [[gnu::always_inline]] bool AnyBeside(const GPointDouble& cell, const GPointDouble& p, const Test& test) const {
        constexpr double Near = 1.01 / Width;
        GPointDouble step;
        unsigned near = 0;
        for (std::size_t a = 0; a < 3; ++a) {
            const double within = PlaceOf(p[a]) - cell[a];
            step[a] = within < Near ? -1.0 : within > 1.0 - Near ? 1.0 : 0.0;
            near |= unsigned(step[a] != 0.0) << a;
        }
        for (unsigned axes = near; axes != 0; axes = (axes - 1) & near)
            if (test(GPointDouble(cell.x + (axes & 1 ? step.x : 0.0), cell.y + (axes & 2 ? step.y : 0.0),
                                  cell.z + (axes & 4 ? step.z : 0.0))))
                return true;
        return false;
    }

    void Grow() {
        std::vector<std::uint64_t> former = MakeLarge<std::uint64_t>(2 * m_Slots.size());
        former.swap(m_Slots);
        m_Mask = m_Slots.size() - 1;
        for (const std::uint64_t slot : former)
            if (slot != 0) m_Slots[SlotOf(std::uint32_t(slot >> 32))] = slot;
    }

    double m_SquareAccuracy, m_CellsPerUnit;
    std::vector<GPointDouble> m_Places;
    std::vector<std::uint32_t> m_Former;  // the place that came before each one in its cell, counted from 1; or 0
    // Of the cells: half a hash, and the last place there.
    std::vector<std::uint64_t> m_Slots = std::vector<std::uint64_t>(1024);
    std::size_t m_Mask = 1023;
};

}  // namespace kyl::Partition
