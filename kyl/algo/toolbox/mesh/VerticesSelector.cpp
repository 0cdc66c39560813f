// The one-rings of all vertices are listed once, in blocks that threads fill side by side. A query is a breadth-first
// search over these lists. It notes its own number at each vertex that it meets: so nothing has to be cleared for the
// next one, which would take longer than the search.
#include "kyl/algo/toolbox/mesh/VerticesSelector.h"

#include <oneapi/tbb/enumerable_thread_specific.h>

#include <algorithm>
#include <atomic>
#include <limits>
#include <memory>
#include <new>
#include <utility>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Memory.h"

namespace kyl::Algo::MeshToolbox {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr std::uint32_t BlockLength = 1024;  // vertices
constexpr std::uint32_t AllRings = std::numeric_limits<std::uint32_t>::max();

bool IsWithin(const MeshVertex& v, const MeshVertex& centre, double squaredDistance) {
    return (v.Position - centre.Position).SquareLength() <= squaredDistance;
}

}  // namespace

// What a query works with. Later ones take it again. Of the numbers, only the pages around the vertices that one
// thread meets ever take memory.
struct VerticesSelector::Search {
    explicit Search(std::size_t vertexCount)
        : VertexCount(vertexCount),
          Numbers(static_cast<std::uint32_t*>(Calloc(vertexCount + 1, sizeof(std::uint32_t)))) {
        if (!Numbers) throw std::bad_alloc();
    }

    void Begin() {
        Count = 0;
        Found.clear();
        if (++Number != 0) return;
        std::fill_n(Numbers.get(), VertexCount, 0u);
        Number = 1;
    }
    void AddNew(std::span<const std::uint32_t> vertices) {
        if (Met.size() < Count + vertices.size()) Met.resize(2 * (Count + vertices.size()));
        std::uint32_t *const numbers = Numbers.get(), *next = Met.data() + Count;
        const std::uint32_t number = Number;  // as a member it would be read anew after each store
        const auto isNew = [=](std::uint32_t vertex) { return std::exchange(numbers[vertex], number) != number; };
        if (vertices.size() <= 2) {  // along a line the processor foresees the answer, and goes on without it
            for (const std::uint32_t vertex : vertices)
                if (isNew(vertex)) *next++ = vertex;
        } else {  // no branch for each, as nobody can foresee it
            for (const std::uint32_t vertex : vertices) {
                *next = vertex;
                next += isNew(vertex);
            }
        }
        Count = std::size_t(next - Met.data());
    }

    struct Release {
        void operator()(std::uint32_t* memory) const { kyl::Free(memory); }
    };
    std::size_t VertexCount;
    std::unique_ptr<std::uint32_t[], Release> Numbers;  // of the last search that met each vertex
    std::uint32_t Number = 0;
    std::vector<std::uint32_t> Met;  // the first so many, in the order of meeting
    std::size_t Count = 0;
    std::vector<const MeshVertex*> Found;
};

// One for each thread, so that none waits for another, nor for what another has in its cache.
struct VerticesSelector::Searches {
    tbb::enumerable_thread_specific<std::unique_ptr<Search>> Idle;
};

class VerticesSelector::BorrowedSearch {
public:
    explicit BorrowedSearch(const VerticesSelector& selector)
        : m_Idle(selector.m_Searches->Idle.local()), m_Search(std::move(m_Idle)) {
        if (!m_Search) m_Search = std::make_unique<Search>(selector.m_Ends.size());
        m_Search->Begin();
    }
    ~BorrowedSearch() { m_Idle = std::move(m_Search); }
    Search& operator*() { return *m_Search; }

private:
    std::unique_ptr<Search>& m_Idle;  // null meanwhile: what is accepted may depend on another search
    std::unique_ptr<Search> m_Search;
};

VerticesSelector::VerticesSelector(const Mesh& mesh, double greatestDistance)
    : m_Mesh(&CoreOf(mesh)),
      m_VertexCount(mesh.GetVertexCount()),
      m_Neighbors((m_VertexCount + BlockLength - 1) / BlockLength),
      m_Ends(m_VertexCount),
      m_Searches(std::make_shared<Searches>()) {
    constexpr int TrustLinks = 1;
    constexpr double Rounding = 1.0 + 1e-9;
    const double longest = 4.0 * greatestDistance * greatestDistance * Rounding;  // squared: across the whole ball
    std::atomic<bool> hasLooseVertex = false;
    ParallelForEach(Indices<std::size_t>(0, m_Neighbors.size(), 1), [&](std::size_t block) {
        std::vector<std::uint32_t>& rings = m_Neighbors[block];
        std::vector<const MeshVertex*> ring;
        const std::size_t end = std::min((block + 1) * BlockLength, m_Ends.size());
        for (std::size_t i = block * BlockLength; i < end; ++i) {
            const MeshVertex& v = mesh.GetVertex(std::uint32_t(i));
            if (!v.TriUsing) return hasLooseVertex.store(true);
            ring.clear();
            v.TriUsing->VerticesAroundVertex(&v, ring, false, TrustLinks);
            for (const MeshVertex* const neighbor : ring)
                if (!((neighbor->Position - v.Position).SquareLength() > longest))
                    rings.push_back(neighbor->TableIndex);
            m_Ends[i] = std::uint32_t(rings.size());
        }
        rings.shrink_to_fit();
    });
    if (!hasLooseVertex) return;
    m_Neighbors.clear();
    m_Ends.clear();
}

std::span<const std::uint32_t> VerticesSelector::NeighborsOf(std::uint32_t vertex) const {
    const std::uint32_t begin = vertex % BlockLength == 0 ? 0 : m_Ends[vertex - 1];
    return std::span(m_Neighbors[vertex / BlockLength]).subspan(begin, m_Ends[vertex] - begin);
}

template <class Accept>
VerticesSelector::Vertices VerticesSelector::Walk(const MeshVertex& start, std::uint32_t ringCount,
                                                  const Accept& accept) const {
    if (start.TableIndex >= m_Ends.size()) return {};
    const auto& vertices = m_Mesh->Vertices;
    BorrowedSearch borrowed(*this);
    Search& search = *borrowed;
    search.AddNew(std::span(&start.TableIndex, 1));
    for (std::size_t ring = 0, next = 0; next < search.Count; ++ring) {
        for (const std::size_t ringEnd = search.Count; next < ringEnd; ++next) {
            const std::uint32_t i = search.Met[next];
            const MeshVertex& v = *vertices[i];
            if (!accept(v)) continue;
            search.Found.push_back(&v);
            if (ring != ringCount) search.AddNew(NeighborsOf(i));
        }
    }
    return Vertices(search.Found.begin(), search.Found.end());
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
