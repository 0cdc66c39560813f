// All cores put the corners into one hash table, which keeps for each position the first corner that has it. So it
// doesn't matter who comes first. These corners become the points, in their order.
#include "kyl/io/surface/stl/VertexWelder_internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cassert>
#include <cstdint>
#include <numeric>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/Invariants_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::IO {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr std::uint32_t None = ~0u;

// By their bits, so that even what isn't a number equals itself.
using Position = std::array<std::uint32_t, 3>;
Position PositionOf(const GPointSimple& p) {
    const auto bits = [](float c) { return std::bit_cast<std::uint32_t>(c + 0.0f); };  // this makes 0 of -0
    return {bits(p.x()), bits(p.y()), bits(p.z())};
}

std::uint64_t Hash(const Position& position) {
    std::uint64_t hash = 0;
    for (const std::uint32_t c : position) {
        hash = (hash ^ c) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

class FirstCorners {
public:
    explicit FirstCorners(std::span<const GPointSimple> corners)
        : m_Corners(corners), m_Slots(std::bit_ceil(corners.size() + corners.size() / 3 + 1)) {
        ParallelForEach(Indices(m_Slots), [&](std::size_t i) { m_Slots[i] = None; });
    }

    // Where the search for a corner begins. The table is far larger than the processor's caches: whoever asks for many
    // slots before he adds the first corner has their memory on its way.
    std::size_t FindStart(std::size_t corner) const {
        const std::size_t slot = Hash(PositionOf(m_Corners[corner])) & (m_Slots.size() - 1);
        __builtin_prefetch(&m_Slots[slot]);
        return slot;
    }
    // For several threads at once. Returns the slot of the corner's position, which stays the same.
    std::uint32_t Add(std::uint32_t corner, std::size_t start) {
        const Position position = PositionOf(m_Corners[corner]);
        for (std::size_t slot = start;; slot = (slot + 1) & (m_Slots.size() - 1)) {
            const std::atomic_ref shared(m_Slots[slot]);
            std::uint32_t first = shared.load(std::memory_order_relaxed);
            if (first == None && shared.compare_exchange_strong(first, corner, std::memory_order_relaxed))
                return std::uint32_t(slot);
            if (PositionOf(m_Corners[first]) != position) continue;
            while (corner < first && !shared.compare_exchange_weak(first, corner, std::memory_order_relaxed)) {
            }
            return std::uint32_t(slot);
        }
    }
    std::uint32_t operator[](std::uint32_t slot) const { return m_Slots[slot]; }

private:
    std::span<const GPointSimple> m_Corners;
    LargeArray<std::uint32_t> m_Slots;
};

// For each corner, the first one in the same place.
LargeArray<std::uint32_t> FindFirstCorners(std::span<const GPointSimple> corners) {
    constexpr std::size_t AtOnce = 64;  // corners whose slots are fetched while others are looked at
    FirstCorners firstCorners(corners);
    LargeArray<std::uint32_t> found(corners.size());  // at first the slots
    Multithread::TBBHelper::ParallelForRange(Indices(corners), [&](const auto& chunk) {
        std::array<std::size_t, AtOnce> starts;
        for (std::size_t i = *chunk.begin(), end = *chunk.end(); i < end; i += AtOnce) {
            const std::size_t count = std::min(AtOnce, end - i);
            for (std::size_t k = 0; k < count; ++k) starts[k] = firstCorners.FindStart(i + k);
            for (std::size_t k = 0; k < count; ++k) found[i + k] = firstCorners.Add(std::uint32_t(i + k), starts[k]);
        }
    });
    ParallelForEach(Indices(found), [&](std::size_t i) { found[i] = firstCorners[found[i]]; });
    return found;
}

}  // namespace

WeldedTriangles WeldCorners(std::span<const GPointSimple> corners) {
    if (corners.size() >= None / 2) throw Exception::E_NotEnoughMemory();
    WeldedTriangles result;
    result.Triangles = FindFirstCorners(corners);

    // The points of a block of corners come behind those of all blocks before it.
    constexpr std::size_t BlockSize = 1 << 14;
    const auto forEachFirst = [&](std::size_t block, const auto& visit) {
        const std::size_t end = std::min((block + 1) * BlockSize, corners.size());
        for (std::size_t i = block * BlockSize; i < end; ++i)
            if (result.Triangles[i] == i) visit(i);
    };
    std::vector<std::uint32_t> pointCounts(corners.size() / BlockSize + 1);
    const auto blocks = Indices<std::size_t>(0, pointCounts.size(), 1);
    ParallelForEach(blocks, [&](std::size_t b) { forEachFirst(b, [&](std::size_t) { ++pointCounts[b]; }); });
    result.Points.resize(std::reduce(pointCounts.begin(), pointCounts.end()));
    std::exclusive_scan(pointCounts.begin(), pointCounts.end(), pointCounts.begin(), 0u);
    LargeArray<std::uint32_t> pointOf(corners.size());  // for the first corners
    ParallelForEach(blocks, [&](std::size_t b) {
        std::uint32_t next = pointCounts[b];
        forEachFirst(b, [&](std::size_t i) {
            const GPointSimple& p = corners[i];
            result.Points[next] = GPointDouble(p.x() + 0.0f, p.y() + 0.0f, p.z() + 0.0f);
            pointOf[i] = next++;
        });
    });
    ParallelForEach(Indices(corners), [&](std::size_t i) { result.Triangles[i] = pointOf[result.Triangles[i]]; });
    assert(AllBelow(result.Triangles, result.Points.size()));

    std::size_t kept = 0;
    for (std::size_t i = 0; i + 2 < corners.size(); i += 3) {
        const unsigned a = result.Triangles[i], b = result.Triangles[i + 1], c = result.Triangles[i + 2];
        if (a == b || b == c || c == a) continue;
        for (const unsigned corner : {a, b, c}) result.Triangles[kept++] = corner;
    }
    result.CollapsedCount = (corners.size() - kept) / 3;
    result.Triangles.resize(kept);
    return result;
}

}  // namespace kyl::IO
