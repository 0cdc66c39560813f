// Places are hashed by small cells, and one near the border of its cell also visits the next one. A table of millions
// of cells would cost a wait for memory at each look. So they are first dealt out by their hash into portions that the
// processor has at hand.
#include "kyl/partition/RepeatedPlaces_internal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <utility>

#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Partition {

using Math::Algebra::GPointDouble;

namespace {

constexpr double Width = 32.0;  // of a cell, in accuracies: few places lie near to its sides
constexpr double Shift = 0.1;   // so that round coordinates, as of many planes, don't lie on them
constexpr double Near = 1.01 / Width;

constexpr std::uint32_t VisitBit = 1u << 31;

struct Entry {
    std::uint32_t Hash;
    std::uint32_t Number;  // of the place, with the bit when it only visits the cell
};

using Cell = std::array<std::uint64_t, 3>;

std::uint32_t HashOf(const Cell& cell) {
    std::uint64_t hash = cell[0] * 0x9E3779B97F4A7C15u ^ cell[1] * 0xC2B2AE3D27D4EB4Fu ^ cell[2] * 0x165667B19E3779F9u;
    hash = (hash ^ hash >> 32) * 0xD6E8FEB86659FD93u;
    return std::uint32_t(hash >> 32);
}

template <class Add>
[[gnu::always_inline]] inline void ForEachCell(const GPointDouble& p, double cellsPerUnit, const Add& add) {
    // A number that is added to it loses its fraction, and its last bits are the whole number next to it.
    constexpr double Whole = 6755399441055744.0;  // 1.5 * 2^52
    Cell cell, step;
    unsigned beside = 0;
    for (std::size_t a = 0; a < 3; ++a) {
        const double place = p[a] * cellsPerUnit + Shift, rounded = place + Whole, from = place - (rounded - Whole);
        cell[a] = std::bit_cast<std::uint64_t>(rounded);
        step[a] = from < 0.0 ? ~std::uint64_t(0) : 1;
        beside |= unsigned(std::abs(from) > 0.5 - Near) << a;
    }
    add(HashOf(cell), false);
    for (unsigned axes = beside; axes != 0; axes = (axes - 1) & beside)
        add(HashOf({cell[0] + (axes & 1 ? step[0] : 0), cell[1] + (axes & 2 ? step[1] : 0),
                    cell[2] + (axes & 4 ? step[2] : 0)}),
            true);
}

// The entries of one portion after the other, each in the order in which they came.
class Portions {
public:
    Portions(std::span<const GPointDouble> places, double cellsPerUnit, const Thermometer* onlyForStop) {
        constexpr std::size_t Usual = 1024, Most = 4096;  // entries, and portions
        const std::size_t count = std::bit_ceil(std::clamp<std::size_t>(places.size() / Usual, 2, Most));
        const int shift = 32 - std::countr_zero(count);
        std::vector<Entry> entries;
        ReserveLarge(entries, places.size() + places.size() / 4);
        m_Ends.resize(count);
        for (std::uint32_t i = 0; i < places.size(); ++i) {
            if (i % 65536 == 0) ThrowIfStopped(onlyForStop);
            const GPointDouble& p = places[i];
            if (!std::isfinite(p.x + p.y + p.z)) continue;  // repeats nothing, and all others would be compared with it
            ForEachCell(p, cellsPerUnit, [&](std::uint32_t hash, bool isVisit) {
                AppendLarge(entries, Entry{hash, i | (isVisit ? VisitBit : 0)});
                ++m_Ends[hash >> shift];
            });
        }
        std::size_t end = 0;
        for (std::size_t& each : m_Ends) end += std::exchange(each, end);
        m_Entries = MakeLarge<Entry>(entries.size());
        for (const Entry& entry : entries) m_Entries[m_Ends[entry.Hash >> shift]++] = entry;
    }

    template <class Visit>
    void ForEach(const Visit& visit) const {
        std::size_t begin = 0;
        for (const std::size_t end : m_Ends) visit(std::span(m_Entries).subspan(begin, end - begin)), begin = end;
    }

private:
    std::vector<Entry> m_Entries;
    std::vector<std::size_t> m_Ends;
};

}  // namespace

std::vector<bool> FindRepeats(std::span<const GPointDouble> places, double accuracy, const Thermometer* onlyForStop) {
    if (places.size() >= VisitBit) throw std::length_error("too many places");
    std::vector<bool> areRepeats(places.size());
    std::vector<std::uint32_t> last, former;  // of each slot, and before each entry in its slot; counted from 1, or 0
    // Those that will be compared are fetched together.
    const auto fetchAlike = [&](std::span<const Entry> entries) {
        for (std::uint32_t i = 0; i < entries.size(); ++i) {
            const std::uint32_t other = std::exchange(last[entries[i].Hash & (last.size() - 1)], i + 1);
            if (other == 0 || entries[other - 1].Hash != entries[i].Hash) continue;
            for (const std::uint32_t k : {other - 1, i}) __builtin_prefetch(&places[entries[k].Number & ~VisitBit]);
        }
    };
    Portions(places, 1.0 / (Width * accuracy), onlyForStop).ForEach([&](std::span<const Entry> entries) {
        ThrowIfStopped(onlyForStop);
        last.assign(2 * std::bit_ceil(entries.size() + 1), 0);
        fetchAlike(entries);
        std::ranges::fill(last, 0u);
        if (former.size() < entries.size()) former.resize(entries.size());
        for (std::uint32_t i = 0; i < entries.size(); ++i) {
            const std::uint32_t number = entries[i].Number & ~VisitBit;
            std::uint32_t& slot = last[entries[i].Hash & (last.size() - 1)];
            std::uint32_t other = slot;
            const auto isSame = [&](const Entry& entry) {
                return entry.Hash == entries[i].Hash && entry.Number != number &&
                       (places[entry.Number] - places[number]).SquareLength() < accuracy * accuracy;
            };
            while (other != 0 && !isSame(entries[other - 1])) other = former[other - 1];
            if (other != 0) {
                areRepeats[number] = true;
            } else if (!(entries[i].Number & VisitBit)) {
                former[i] = slot;
                slot = i + 1;
            }
        }
    });
    return areRepeats;
}

}  // namespace kyl::Partition
