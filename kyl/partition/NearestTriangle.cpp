// The nearest cell comes first, and the search ends where the next one is farther than the best triangle.
//
// Its time goes into waiting for memory and into branches that can't be foreseen. So the children of a node are
// measured together and queue as one family, most of whose members never get their turn; and what will be needed is
// asked for early, and all at once.
#include "kyl/partition/NearestTriangle.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory_resource>
#include <tuple>
#include <utility>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/SurfaceSlab.h"
#include "kyl/partition/TriangleTree.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Primitive::Triangle;
using Selection::SelectedComp;
using Selection::SelPrcTriPnt3;

constexpr double Infinity = std::numeric_limits<double>::infinity();

// The children of a node, which wait for their turn.
struct Family {
    const VoxOctree3D* parent;
    Cell<3> cell;
    std::array<double, 8> distances;  // squared; infinite for those that are missing or have had their turn
    int nearest;

    double FindNearest() {
        double least = distances[0];
        int which = 0;
        for (int i = 1; i < 8; ++i) {
            which += (i - which) * (distances[i] < least);
            least = std::min(least, distances[i]);
        }
        nearest = which;
        return least;
    }
};

// A node touches two lines of the cache. (A function that only prefetches is dropped unless it is inlined.)
[[gnu::always_inline]] inline void PrefetchContent(const VoxOctree3D& node) {
    if (!node.IsInternal()) return __builtin_prefetch(TriangleTree::TrianglesOf(node).data());
    for (const VoxOctree3D* const child : node.children) {
        const void* const start = child ? child : &node;
        __builtin_prefetch(start);
        __builtin_prefetch(static_cast<const char*>(start) + 64);
    }
}

class Search {
public:
    explicit Search(SelPrcTriPnt3& procedure) : m_Procedure(procedure) {
        m_Families.reserve(InPlace);
        m_Queue.reserve(InPlace);
    }

    SelectedComp Run(std::span<const VoxOcExplo3D> roots) {
        for (const VoxOcExplo3D& root : roots) {
            if (!root.voxel || !MayBeat(Selection::SquareDistPtCube(m_Procedure.m_Center, root.size / 2, root.centre)))
                continue;
            if (!Visit(root.voxel, {root.centre, root.size / 4})) return m_Best;
        }
        while (!m_Queue.empty() && MayBeat(m_Queue.front().distance)) {
            const std::uint32_t family = m_Queue.front().family;
            std::pop_heap(m_Queue.begin(), m_Queue.end());
            m_Queue.pop_back();
            const auto [node, cell] = TakeNearest(family);
            if (!Visit(node, cell)) break;
        }
        return m_Best;
    }

private:
    struct Turn {
        double distance;
        std::uint32_t family;
        bool operator<(const Turn& other) const { return distance > other.distance; }  // comes later
    };

    bool MayBeat(double distance) const { return distance <= m_Best.m_Score && distance < m_Procedure.m_SqDist; }

    void Enqueue(std::uint32_t index, double distance) {
        if (!MayBeat(distance)) return;
        const Family& family = m_Families[index];
        PrefetchContent(*family.parent->children[family.nearest]);
        m_Queue.push_back({distance, index});
        std::push_heap(m_Queue.begin(), m_Queue.end());
    }

    // The others of the family go on waiting.
    std::pair<const VoxOctree3D*, Cell<3>> TakeNearest(std::uint32_t index) {
        Family& family = m_Families[index];
        const int child = family.nearest;
        family.distances[child] = Infinity;
        Enqueue(index, family.FindNearest());
        return {family.parent->children[child], family.cell.Child(child)};
    }

    // Goes down as long as no other cell is nearer. False when the procedure has found what it wants.
    bool Visit(const VoxOctree3D* node, Cell<3> cell) {
        while (node->IsInternal()) {
            const auto index = std::uint32_t(m_Families.size());
            m_Families.push_back({node, cell, SurfaceSlab::SquareDistances(m_Procedure.m_Center, *node, cell), 0});
            Family& family = m_Families.back();
            const double distance = family.FindNearest();
            if (!MayBeat(distance)) return true;
            if (!m_Queue.empty() && m_Queue.front().distance < distance) {
                Enqueue(index, distance);
                return true;
            }
            PrefetchContent(*node->children[family.nearest]);
            std::tie(node, cell) = TakeNearest(index);
        }
        return TestTriangles(TriangleTree::TrianglesOf(*node));
    }

    bool TestTriangles(std::span<Triangle* const> triangles) {
        for (const Triangle* const t : triangles) __builtin_prefetch(&t->SearchNumber);
        for (const Triangle* const t : triangles)
            for (const auto* const v : t->Vertex) __builtin_prefetch(v);
        return std::none_of(triangles.rbegin(), triangles.rend(), [this](Triangle* t) {
            return m_Procedure.CompSelected(t, nullptr, &m_Best) == Selection::SelProc_CompStopIn;
        });
    }

    SelPrcTriPnt3& m_Procedure;
    SelectedComp m_Best;

    static constexpr std::size_t InPlace = 128;  // most searches need no memory beyond these
    alignas(16) std::byte m_Buffer[InPlace * (sizeof(Family) + sizeof(Turn))];
    std::pmr::monotonic_buffer_resource m_Memory{m_Buffer, sizeof m_Buffer};
    std::pmr::vector<Family> m_Families{&m_Memory};
    std::pmr::vector<Turn> m_Queue{&m_Memory};  // a heap
};

}  // namespace

SelectedComp FindNearestTriangle(std::span<const VoxOcExplo3D> roots, SelPrcTriPnt3& procedure) {
    return Search(procedure).Run(roots);
}

}  // namespace kyl::Partition::Octree3D
