// Places are found in one table of hashes, into which all threads enter their points. Then each place gets the list of
// its corners, and can be worked on by itself: the triangles at an edge stand in the lists of both its ends.
//
// All results are the lowest of several numbers, or come from sorted lists. So they don't depend on the threads.
#include "kyl/io/surface/import/TriangleSoup_internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cassert>
#include <utility>

#include "kyl/foundation/Invariants_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::IO::MeshImport {

using Multithread::Indices;
using Multithread::TBBHelper::BreakableParallelForRange;
using Multithread::TBBHelper::ParallelForEach;
using Multithread::TBBHelper::ParallelForRange;

namespace {

constexpr std::size_t LongGrain = 1 << 14;  // for elements that take less than a nanosecond

// ---- Places

// In a slot, more of the point's hash stands above its number. So other points are told apart without a look at them,
// and of those at the same place the first one has the lowest slot.
using Slot = std::uint64_t;
constexpr Slot EmptySlot = ~Slot(0);
std::uint32_t PointOf(Slot slot) { return std::uint32_t(slot); }
std::uint32_t TagOf(Slot slot) { return std::uint32_t(slot >> 32); }

using Coordinates = std::array<std::uint64_t, 3>;  // as bits, so that even what isn't a number equals itself

Coordinates CoordinatesOf(const GPointDouble& p) {
    return {std::bit_cast<std::uint64_t>(p.x + 0.0), std::bit_cast<std::uint64_t>(p.y + 0.0),
            std::bit_cast<std::uint64_t>(p.z + 0.0)};  // -0 is 0
}

std::uint64_t Hash(const GPointDouble& p) {
    std::uint64_t hash = 0;
    for (const std::uint64_t c : CoordinatesOf(p)) {
        hash = (hash ^ c) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

class PlaceTable {
public:
    PlaceTable(const TriangleSoup& soup, std::size_t slots) : m_Soup(soup), m_Slots(slots) {
        ParallelForEach(Indices<std::size_t>(0, slots, LongGrain), [this](std::size_t i) { m_Slots[i] = EmptySlot; });
    }

    void Prefetch(std::uint64_t hash) const { __builtin_prefetch(&m_Slots[hash & (m_Slots.size() - 1)], 1); }

    // The slot of the point's place. Nothing when the table is crowded.
    std::optional<std::uint32_t> Enter(std::uint32_t point, std::uint64_t hash, std::size_t mostSteps) {
        const Slot own = hash >> 32 << 32 | point;
        const std::size_t mask = m_Slots.size() - 1;
        std::size_t i = hash & mask;
        for (std::size_t step = 0; step < mostSteps; ++step, i = (i + 1) & mask) {
            const std::atomic_ref slot(m_Slots[i]);
            Slot present = slot.load(std::memory_order_relaxed);
            while (present == EmptySlot || IsSamePlace(present, own)) {
                if (present <= own || slot.compare_exchange_weak(present, own, std::memory_order_relaxed))
                    return std::uint32_t(i);
            }
        }
        return std::nullopt;
    }
    std::uint32_t GetFirstPoint(std::uint32_t slot) const { return PointOf(m_Slots[slot]); }

private:
    bool IsSamePlace(Slot a, Slot b) const {
        return TagOf(a) == TagOf(b) &&
               CoordinatesOf(m_Soup.GetPlace(PointOf(a))) == CoordinatesOf(m_Soup.GetPlace(PointOf(b)));
    }

    const TriangleSoup& m_Soup;
    LargeArray<Slot> m_Slots;
};

// Neighbouring triangles mostly stand near each other in the file. So most corners are found among the last few
// thousand, in a small table that stays in the processor's cache.
class RecentPlaces {
public:
    RecentPlaces(const TriangleSoup& soup, bool isUsed)
        : m_Soup(soup), m_Points(isUsed ? 2 * LongGrain : 0, SoupLinks::None) {}

    // The first point from begin on that lies at the same place; the point itself, if there is none.
    std::uint32_t FindOrAdd(std::uint32_t point, std::uint64_t hash, std::uint32_t begin) {
        for (std::size_t i = hash % m_Points.size();; i = (i + 1) % m_Points.size()) {
            const std::uint32_t known = m_Points[i];
            if (known == SoupLinks::None || known < begin) return m_Points[i] = point;  // of an earlier run
            if (CoordinatesOf(m_Soup.GetPlace(known)) == CoordinatesOf(m_Soup.GetPlace(point))) return known;
        }
    }

private:
    const TriangleSoup& m_Soup;
    std::vector<std::uint32_t> m_Points;
};

// False when the table is too small.
bool TryTable(const TriangleSoup& soup, std::size_t slots, LargeArray<std::uint32_t>& first) {
    constexpr std::size_t Ahead = 32;           // the table doesn't fit into the caches: its memory is fetched early
    constexpr std::uint32_t IsSlot = 1u << 31;  // else the number of a point that comes before
    static_assert(2 * SoupLinks::MostPoints <= IsSlot);
    const bool isIndexed = !soup.Corners.empty();  // then hardly any two points are at the same place
    const std::size_t mostSteps = slots >= 2 * first.size() ? slots : 64;
    PlaceTable table(soup, slots);
    std::atomic<bool> isCrowded = false;
    const auto blocks = Indices<std::size_t>(0, (first.size() + LongGrain - 1) / LongGrain, 1);
    const auto endOf = [&](std::size_t block) { return std::min(first.size(), (block + 1) * LongGrain); };
    ParallelForRange(blocks, [&](const auto& chunk) {
        RecentPlaces recent(soup, !isIndexed);
        struct Waiting {
            std::uint32_t point;
            std::uint64_t hash;
        } waiting[Ahead];
        std::size_t added = 0, entered = 0;
        const auto enter = [&] {
            const auto [point, hash] = waiting[entered++ % Ahead];
            const auto slot = table.Enter(point, hash, mostSteps);
            if (!slot) isCrowded = true;
            first[point] = slot.value_or(0) | IsSlot;
        };
        for (const std::size_t block : std::ranges::subrange(chunk.begin(), chunk.end())) {
            const auto begin = std::uint32_t(block * LongGrain);
            for (std::uint32_t i = begin; i < endOf(block) && !isCrowded.load(std::memory_order_relaxed); ++i) {
                const std::uint64_t hash = Hash(soup.GetPlace(i));
                first[i] = isIndexed ? i : recent.FindOrAdd(i, hash, begin);
                if (first[i] != i) continue;
                table.Prefetch(hash);
                waiting[added++ % Ahead] = {i, hash};
                if (added - entered == Ahead) enter();
            }
        }
        while (entered < added) enter();
    });
    if (isCrowded) return false;
    ParallelForEach(blocks, [&](std::size_t block) {
        for (std::size_t i = block * LongGrain; i < endOf(block); ++i)
            first[i] = first[i] & IsSlot ? table.GetFirstPoint(first[i] & ~IsSlot) : first[first[i]];
    });
    return true;
}

bool IsAnyAtPlaceOfOther(const LargeArray<std::uint32_t>& first) {
    const auto find = [&](const auto& chunk) {
        const bool isFound = std::any_of(chunk.begin(), chunk.end(), [&](std::size_t i) { return first[i] != i; });
        return isFound ? std::optional(true) : std::nullopt;
    };
    return BreakableParallelForRange(Indices(first), find).has_value();
}

// ---- Links

std::uint32_t NextIn(std::uint32_t corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; }
std::uint32_t PreviousIn(std::uint32_t corner) { return corner % 3 == 0 ? corner + 2 : corner - 1; }

using Places = std::span<const std::uint32_t>;  // of the corners: each a point that lies there

// Each corner names another one at the same place.
class CornersOfPlaces {
public:
    CornersOfPlaces(Places places, std::size_t count) : m_Last(count), m_Others(places.size()) {
        ParallelForEach(Indices<std::size_t>(0, count, LongGrain), [this](std::size_t i) { m_Last[i] = None; });
        ParallelForEach(Indices(places), [&](std::size_t c) {
            m_Others[c] = std::atomic_ref(m_Last[places[c]]).exchange(std::uint32_t(c), std::memory_order_relaxed);
        });
    }
    void Get(std::size_t place, std::vector<std::uint32_t>& corners) const {  // in any order
        corners.clear();
        for (std::uint32_t c = m_Last[place]; c != None; c = m_Others[c]) corners.push_back(c);
    }
    LargeArray<std::uint32_t> TakeMemory() && { return std::move(m_Others); }  // a number for each corner

private:
    static constexpr std::uint32_t None = SoupLinks::None;
    LargeArray<std::uint32_t> m_Last, m_Others;
};

// What a thread needs to link the triangles around one place after the other.
//
// Both ends of an edge see the same sides of it, in the same order, and so the same neighbours. Each writes down those
// of the sides that begin there.
class Umbrella {
public:
    Umbrella(Places places, const CornersOfPlaces& all, bool forgets, SoupLinks& links)
        : m_Places(places), m_All(all), m_Forgets(forgets), m_Links(links) {}

    // False when two triangles have the same corners.
    bool Link(std::uint32_t place) {
        m_All.Get(place, m_Corners);
        if (LinkClosedFan()) return true;
        std::ranges::sort(m_Corners);
        m_Sides.clear();
        for (std::size_t i = 0; i < m_Corners.size(); ++i) {
            m_Sides.push_back(SideTo(m_Places[NextIn(m_Corners[i])]) << 32 | 2 * i);
            m_Sides.push_back(SideTo(m_Places[PreviousIn(m_Corners[i])]) << 32 | (2 * i + 1));
        }
        std::ranges::sort(m_Sides);
        m_Opened.assign(m_Corners.size(), 0);
        for (auto first = m_Sides.begin(); first != m_Sides.end();) {
            const auto end = std::find_if(first, m_Sides.end(), [&](SideTo s) { return s >> 32 != *first >> 32; });
            if (!LinkEdge({first, end})) return false;
            first = end;
        }
        DivideIntoVertices();
        return true;
    }
    bool IsAnyTurned() const { return m_IsAnyTurned; }

private:
    // Around most places, each triangle begins where another one ends, until the first one is met again. The time grows
    // with their square: larger fans, such as the tip of a cone, are linked by their sorted sides.
    bool LinkClosedFan() {
        constexpr std::size_t FewestTriangles = 3, MostTriangles = 32;
        const std::size_t count = m_Corners.size();
        if (count < FewestTriangles || count > MostTriangles) return false;
        m_Before.clear();
        for (const std::uint32_t c : m_Corners) m_Before.push_back(m_Places[PreviousIn(c)]);
        std::size_t i = 0;
        for (std::size_t left = count; left > 0; --left) {
            const std::uint32_t next = m_Places[NextIn(m_Corners[i])];
            const auto found = std::size_t(std::ranges::find(m_Before, next) - m_Before.begin());
            if (found == count || (found == 0) != (left == 1)) return false;
            m_Links.Neighbors[m_Corners[i]] = m_Corners[found] / 3;
            i = found;
        }
        const std::uint32_t first = *std::ranges::min_element(m_Corners);
        for (const std::uint32_t c : m_Corners) m_Links.Vertices[c] = first;
        return true;
    }

    // The place at the other end; below it, twice the number of the corner here, and 1 more if the side ends here.
    using SideTo = std::uint64_t;
    std::uint32_t CornerOf(SideTo side) const { return m_Corners[std::uint32_t(side) / 2]; }
    std::uint32_t ThirdPlace(SideTo side) const {
        const std::uint32_t corner = CornerOf(side);
        return m_Places[side & 1 ? NextIn(corner) : PreviousIn(corner)];
    }

    bool LinkEdge(std::span<const SideTo> sides) {
        if (sides.size() == 2 && ThirdPlace(sides[0]) == ThirdPlace(sides[1])) return false;
        if (sides.size() > 2) {
            std::vector<std::uint32_t> thirds;
            for (const SideTo side : sides) thirds.push_back(ThirdPlace(side));
            std::ranges::sort(thirds);
            if (std::ranges::adjacent_find(thirds) != thirds.end()) return false;
        }
        for (std::size_t i = 0; i < sides.size(); i += 2) {
            const bool isFree = i + 1 == sides.size();
            if (!isFree) {
                SetNeighbor(sides[i], CornerOf(sides[i + 1]) / 3);
                SetNeighbor(sides[i + 1], CornerOf(sides[i]) / 3);
                const bool isTurned = (sides[i] & 1) == (sides[i + 1] & 1);
                m_IsAnyTurned |= isTurned;
                if (!isTurned) --m_Opened[std::uint32_t(sides[i + 1]) / 2];
            } else {
                SetNeighbor(sides[i], SoupLinks::None);
            }
            ++m_Opened[std::uint32_t(sides[i]) / 2];
        }
        return true;
    }
    void SetNeighbor(SideTo side, std::uint32_t triangle) {
        if (!(side & 1)) m_Links.Neighbors[CornerOf(side)] = triangle;
    }

    // Gives each corner the first one of the same vertex. An edge is open until its second triangle comes, and for good
    // if that is turned against the first.
    void DivideIntoVertices() {
        int open = 0;
        std::uint32_t first = SoupLinks::None;
        for (std::size_t i = 0; i < m_Corners.size(); ++i) {
            if (open == 0) first = m_Corners[i];
            m_Links.Vertices[m_Corners[i]] = first;
            open = m_Forgets ? open + m_Opened[i] : 1;
        }
    }

    const Places m_Places;
    const CornersOfPlaces& m_All;
    const bool m_Forgets;
    SoupLinks& m_Links;
    std::vector<std::uint32_t> m_Corners;  // at the place
    std::vector<std::uint32_t> m_Before;   // for each, the place before it in its triangle
    std::vector<SideTo> m_Sides;
    std::vector<int> m_Opened;  // of each corner's two edges: those that it opens, less those that it closes
    bool m_IsAnyTurned = false;
};

// Whether each neighbour of a triangle has it as one, too.
[[maybe_unused]] bool AreMutual(const LargeArray<std::uint32_t>& neighbors) {
    for (std::size_t i = 0; i < neighbors.size(); ++i) {
        if (neighbors[i] == SoupLinks::None) continue;
        const auto back = neighbors.begin() + 3 * std::ptrdiff_t(neighbors[i]);
        if (std::find(back, back + 3, i / 3) == back + 3) return false;
    }
    return true;
}

// In the order of their first corners, which the corners know so far. Memory that was used before costs less than new
// one: "numbers" has room for each corner.
void NumberVertices(SoupLinks& links, LargeArray<std::uint32_t> numbers) {
    LargeArray<std::uint32_t>& first = links.Vertices;
    const auto forEachFirst = [&](std::size_t block, auto visit) {
        const std::size_t end = std::min(first.size(), (block + 1) * LongGrain);
        for (std::size_t c = block * LongGrain; c < end; ++c)
            if (first[c] == c) visit(std::uint32_t(c));
    };
    std::vector<std::uint32_t> starts((first.size() + LongGrain - 1) / LongGrain);
    const auto blocks = Indices<std::size_t>(0, starts.size(), 1);
    ParallelForEach(blocks, [&](std::size_t b) { forEachFirst(b, [&](std::uint32_t) { ++starts[b]; }); });
    std::uint32_t count = 0;
    for (std::uint32_t& start : starts) start = std::exchange(count, count + start);

    links.FirstCorners = LargeArray<std::uint32_t>(count);
    ParallelForEach(blocks, [&](std::size_t b) {
        forEachFirst(b, [&, number = starts[b]](std::uint32_t c) mutable {
            links.FirstCorners[number] = c;
            numbers[c] = number++;
        });
    });
    ParallelForEach(Indices(first), [&](std::size_t c) { first[c] = numbers[first[c]]; });
    assert(AllBelow(first, links.FirstCorners.size()));
}

}  // namespace

LargeArray<std::uint32_t> FindFirstAtPlaces(const TriangleSoup& soup) {
    const std::size_t count = soup.GetPointCount(), inClosedMesh = count / 6;
    const std::size_t enough = std::bit_ceil(2 * count);  // even if no two are at the same place
    LargeArray<std::uint32_t> first(count);
    std::size_t slots = std::min(enough, std::bit_ceil(2 * (soup.Corners.empty() ? inClosedMesh : count) + 1024));
    while (!TryTable(soup, slots, first)) slots = std::min(enough, 4 * slots);
    assert(std::ranges::all_of(first, [&](std::uint32_t point) { return first[point] == point; }));
    return first;
}

std::optional<SoupLinks> LinkSoup(const TriangleSoup& soup, bool forgets) {
    const std::size_t pointCount = soup.GetPointCount();
    if (pointCount > SoupLinks::MostPoints || soup.GetTriangleCount() > SoupLinks::MostTriangles) return std::nullopt;
    LargeArray<std::uint32_t> found = FindFirstAtPlaces(soup);
    Places places(found.begin(), found.end());
    if (!soup.Corners.empty()) {
        places = {soup.Corners.begin(), soup.Corners.end()};
        if (IsAnyAtPlaceOfOther(found)) {
            LargeArray<std::uint32_t> ofCorners(places.size());
            ParallelForEach(Indices(ofCorners), [&](std::size_t c) { ofCorners[c] = found[places[c]]; });
            found = std::move(ofCorners);
            places = {found.begin(), found.end()};
        }
    }

    SoupLinks links;
    links.Neighbors = LargeArray<std::uint32_t>(places.size());
    links.Vertices = LargeArray<std::uint32_t>(places.size());
    CornersOfPlaces all(places, pointCount);
    std::atomic<bool> isAnyRepeated = false, isAnyTurned = false;
    ParallelForRange(Indices<std::uint32_t>(0, std::uint32_t(pointCount)), [&](const auto& chunk) {
        Umbrella umbrella(places, all, forgets, links);
        for (const std::uint32_t place : std::ranges::subrange(chunk.begin(), chunk.end()))
            if (!umbrella.Link(place)) isAnyRepeated = true;
        if (umbrella.IsAnyTurned()) isAnyTurned = true;
    });
    if (isAnyRepeated) return std::nullopt;
    links.IsAnyTurned = isAnyTurned;
    assert(AreMutual(links.Neighbors));
    NumberVertices(links, std::move(all).TakeMemory());
    return links;
}

bool IsOnePiece(const SoupLinks& links) {
    LargeArray<std::uint32_t> pieces(links.Neighbors.size() / 3);
    std::vector<std::uint32_t> joined;  // for each piece itself, or a lower one that it belongs to
    const auto find = [&](std::uint32_t piece) {
        while (joined[piece] != piece) piece = joined[piece] = joined[joined[piece]];
        return piece;
    };
    // Neighbours that come before a triangle are in its piece.
    std::size_t count = 0;
    for (std::uint32_t t = 0; t < pieces.size(); ++t) {
        std::uint32_t own = SoupLinks::None;
        for (std::size_t edge = 3 * std::size_t(t); edge < 3 * std::size_t(t) + 3; ++edge) {
            if (links.Neighbors[edge] >= t) continue;  // or None
            const std::uint32_t piece = find(pieces[links.Neighbors[edge]]), lower = std::min(own, piece);
            if (own != SoupLinks::None && own != piece) {
                joined[std::max(own, piece)] = lower;
                --count;
            }
            own = lower;
        }
        if (own == SoupLinks::None) {
            own = std::uint32_t(joined.size());
            joined.push_back(own);
            ++count;
        }
        pieces[t] = own;
    }
    return count == 1;
}

}  // namespace kyl::IO::MeshImport
