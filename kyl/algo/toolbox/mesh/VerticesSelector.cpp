// The one-rings of all vertices are listed once, in blocks that threads fill side by side. A query is a breadth-first
// search over these lists. It remembers what it has met in a small hash set of its own: a bit for each vertex of the
// mesh would take longer to clear than the search takes.
#include "kyl/algo/toolbox/mesh/VerticesSelector.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <utility>

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::MeshToolbox {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr std::uint32_t BlockLength = 1024;  // vertices
constexpr std::size_t MostHandedOn = 500;    // neighbours: a query for each of n would take n² steps
constexpr std::uint32_t AllRings = std::numeric_limits<std::uint32_t>::max();

// The vertices met, in the order of meeting. Open addressing with linear probing, at most half full.
class MetVertices {
public:
    MetVertices() : m_Slots(128) { m_Order.reserve(m_Slots.size() / 2); }  // enough for four rings

    std::size_t size() const { return m_Order.size(); }
    const MeshVertex& operator[](std::size_t i) const { return *m_Order[i]; }

    void AddIfNew(const MeshVertex* v) {
        const MeshVertex*& slot = SlotOf(v);
        if (slot) return;
        m_Order.push_back(slot = v);
        if (2 * m_Order.size() <= m_Slots.size()) return;
        m_Slots.assign(4 * m_Slots.size(), nullptr);
        for (const MeshVertex* const each : m_Order) SlotOf(each) = each;
    }

private:
    const MeshVertex*& SlotOf(const MeshVertex* v) {
        constexpr std::uint64_t GoldenRatio = 0x9E3779B97F4A7C15;  // Fibonacci hashing
        const std::size_t mask = m_Slots.size() - 1;
        std::size_t i = (reinterpret_cast<std::uintptr_t>(v) * GoldenRatio >> 32) & mask;
        while (m_Slots[i] && m_Slots[i] != v) i = (i + 1) & mask;
        return m_Slots[i];
    }

    std::vector<const MeshVertex*> m_Slots, m_Order;
};

bool IsWithin(const MeshVertex& v, const MeshVertex& centre, double squaredDistance) {
    return (v.Position - centre.Position).SquareLength() <= squaredDistance;
}

}  // namespace

VerticesSelector::VerticesSelector(const Mesh& mesh)
    : m_VertexCount(mesh.GetVertexCount()),
      m_Neighbors((m_VertexCount + BlockLength - 1) / BlockLength),
      m_Ends(m_VertexCount) {
    constexpr int TrustLinks = 1;
    std::atomic<bool> hasLooseVertex = false;
    ParallelForEach(Indices<std::size_t>(0, m_Neighbors.size(), 1), [&](std::size_t block) {
        std::vector<const MeshVertex*>&rings = m_Neighbors[block], ring;
        const std::size_t end = std::min((block + 1) * BlockLength, m_Ends.size());
        for (std::size_t i = block * BlockLength; i < end; ++i) {
            const MeshVertex& v = mesh.GetVertex(std::uint32_t(i));
            if (!v.TriUsing) return hasLooseVertex.store(true);
            ring.clear();
            v.TriUsing->VerticesAroundVertex(&v, ring, false, TrustLinks);
            rings.insert(rings.end(), ring.begin(), ring.end());
            m_Ends[i] = std::uint32_t(rings.size());
        }
        rings.shrink_to_fit();
    });
    if (!hasLooseVertex) return;
    m_Neighbors.clear();
    m_Ends.clear();
}

std::span<const MeshVertex* const> VerticesSelector::NeighborsOf(std::uint32_t vertex) const {
    const std::uint32_t begin = vertex % BlockLength == 0 ? 0 : m_Ends[vertex - 1];
    return std::span(m_Neighbors[vertex / BlockLength]).subspan(begin, m_Ends[vertex] - begin);
}

template <class Accept>
VerticesSelector::Vertices VerticesSelector::Walk(const MeshVertex& start, std::uint32_t ringCount,
                                                  const Accept& accept) const {
    Vertices found;
    if (start.TableIndex >= m_Ends.size()) return found;
    MetVertices met;
    met.AddIfNew(&start);
    for (std::size_t ring = 0, next = 0; next < met.size(); ++ring) {
        for (const std::size_t ringEnd = met.size(); next < ringEnd; ++next) {
            const MeshVertex& v = met[next];
            if (!accept(v)) continue;
            found.push_back(&v);
            if (ring == ringCount) continue;
            const auto neighbors = NeighborsOf(v.TableIndex);
            if (&v != &start && ringCount != AllRings && neighbors.size() > MostHandedOn) continue;
            for (const MeshVertex* const neighbor : neighbors) met.AddIfNew(neighbor);
        }
    }
    return found;
}

VerticesSelector::Vertices VerticesSelector::GetWithKRing(const MeshVertex& start, std::uint32_t ringCount) const {
    return Walk(start, ringCount, [](const MeshVertex&) { return true; });
}

VerticesSelector::Vertices VerticesSelector::GetWithKRing(const MeshVertex& start, std::uint32_t ringCount,
                                                          const Predicate& accept) const {
    return Walk(start, ringCount, accept);
}

VerticesSelector::Vertices VerticesSelector::GetWithDistance(const MeshVertex& start, double squaredDistance) const {
    return Walk(start, AllRings, [&](const MeshVertex& v) { return IsWithin(v, start, squaredDistance); });
}

VerticesSelector::Vertices VerticesSelector::GetWithDistance(const MeshVertex& start, double squaredDistance,
                                                             const Predicate& accept) const {
    return Walk(start, AllRings, [&](const MeshVertex& v) { return IsWithin(v, start, squaredDistance) && accept(v); });
}

}  // namespace kyl::Algo::MeshToolbox
