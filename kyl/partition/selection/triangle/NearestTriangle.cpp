// Most points lie close to the surface. For them it is enough to look into the leaf around the point, when no other can
// hold a triangle as near as the best one there. Otherwise the search starts at the root: the nearest cell comes first,
// and the search ends where the next one is farther than the best triangle. Both ways give the same triangle, also
// where several are equally near.
//
// Its time goes into waiting for memory and into branches that can't be foreseen. So the children of a node are
// measured together and queue as one family, most of whose members never get their turn; and what will be needed is
// asked for early, and all at once.
//
// Where thousands of slivers meet in a vertex, a cell holds hundreds of them. There a SliverTree finds the few that the
// procedure has to look at. It judges them in the order of the cell, and so as if there were no tree yet.
#include "kyl/partition/selection/triangle/NearestTriangle_internal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory_resource>
#include <ranges>
#include <tuple>
#include <utility>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMeshDetails.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"
#include "kyl/partition/triangle/SliverTree_internal.h"
#include "kyl/partition/triangle/SurfaceSlab_internal.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Partition::Octree3D {
namespace {

using Algo::Projection::Details::FootAt;
using Data::Primitive::HasFreeEdgeAt;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Selection::SelectedComp;
using Selection::SelPrcTriPnt3;

// The children of a node, which wait for their turn.
class Family {
public:
    Family(const VoxOctree3D& parent, const Cell<3>& cell, const GPointDouble& p) : m_Parent(&parent), m_Cell(cell) {
        const std::array<double, 8> distances = SurfaceSlab::SquareDistances(p, parent, cell);
#pragma GCC unroll 8
        for (unsigned i = 0; i < 8; ++i) m_Keys[i] = (std::bit_cast<std::uint64_t>(distances[i]) & ~ChildBits) | i;
        FindNearest();
    }

    // Of the nearest one. When none is left, the distance isn't below any other.
    double SquareDistance() const { return std::bit_cast<double>(m_Nearest & ~ChildBits); }
    const VoxOctree3D& Node() const { return *m_Parent->children[m_Nearest & ChildBits]; }
    Cell<3> NodeCell() const { return m_Cell.Child(int(m_Nearest & ChildBits)); }
    void DropNearest() {
        m_Keys[m_Nearest & ChildBits] = std::bit_cast<std::uint64_t>(std::numeric_limits<double>::infinity());
        FindNearest();
    }

private:
    // Numbers that aren't negative have the order of their bits. So a key is a distance that ends in the child's
    // number.
    static constexpr std::uint64_t ChildBits = 7;

    void FindNearest() {
        const auto least = [](std::uint64_t a, std::uint64_t b) { return a < b ? a : b; };
        const auto& k = m_Keys;
        m_Nearest = least(least(least(k[0], k[1]), least(k[2], k[3])), least(least(k[4], k[5]), least(k[6], k[7])));
    }

    const VoxOctree3D* m_Parent;
    Cell<3> m_Cell;
    std::uint64_t m_Keys[8];
    std::uint64_t m_Nearest;
};

// Seen from afar, a triangle comes hardly nearer than its corners do along the line to one of them.
bool IsBeyond(const Triangle& t, const GPointDouble& p, double squareDistance) {
    const GVector3 line = t.Corner(0) - p;
    const double square = line.SquareLength();
    const double along = std::min(std::min(Dot(t.Corner(1) - p, line), Dot(t.Corner(2) - p, line)), square);
    return along * std::abs(along) > squareDistance * square * (1 + 1e-9);
}

// Whether both edges at a corner lead clearly away from a point. Then the corner is the triangle's nearest place to it.
// "way" goes from the corner to the point.
bool LeadsAway(const Triangle& t, int corner, const GVector3& way, double squareWay) {
    constexpr double LeastCosine = 0.01;  // far above all rounding
    const auto leadsAway = [&](int end) {
        const GVector3 edge = t.Corner(end) - t.Corner(corner);
        const double along = Dot(edge, way);
        return along < 0.0 && along * along > LeastCosine * LeastCosine * edge.SquareLength() * squareWay;
    };
    return leadsAway(NextCorner(corner)) && leadsAway(PreviousCorner(corner));
}

// A node touches two lines of the cache. (A function that only prefetches is dropped unless it is inlined.)
[[gnu::always_inline]] inline void PrefetchContent(const VoxOctree3D& node) {
    if (!node.IsInternal()) return __builtin_prefetch(TriangleTree::TrianglesOf(node).data());
    for (const VoxOctree3D* const child : node.children) {
        const void* const start = child ? child : &node;
        __builtin_prefetch(start);
        __builtin_prefetch(static_cast<const char*>(start) + 64);
    }
}

template <class Triangles>
[[gnu::always_inline]] inline void PrefetchCorners(const Triangles& triangles) {
    for (const Triangle* const t : triangles) __builtin_prefetch(t->Vertex);
    for (const Triangle* const t : triangles)
        for (const auto* const v : t->Vertex) __builtin_prefetch(v);
}

// Among the many triangles of a leaf: those that the procedure may take.
class Candidates {
public:
    Candidates(std::span<Triangle* const> triangles, const SelPrcTriPnt3& procedure, double bestSquare,
               std::pmr::memory_resource& memory)
        : m_Triangles(triangles), m_Procedure(procedure), m_Limit(SquareReach(bestSquare)), m_Found(&memory) {
        m_Found.reserve(16);
    }

    double SquareLimit() const { return m_Limit; }  // beyond it, no triangle is taken any more

    void Consider(std::uint32_t i) {
        if (IsAtTip(i)) return;
        const Triangle& t = *m_Triangles[i];
        const SelPrcTriPnt3& p = m_Procedure;
        signed char where = Triangle::Location::Nowhere;
        GVector3 normal;
        const double square = t.SquareDistPtTri(p.m_Center, where, normal, m_Limit);
        if (!(square <= m_Limit) || (p.m_HasDirection && !Selection::IsFacing(normal, p.m_Direction, p.m_MinCos)))
            return;
        m_Limit = std::min(m_Limit, SquareReach(square));  // also when another cell will bring this one
        m_Found.push_back({i, where, square});
        if (where < FirstCorner || p.m_HasDirection || HasFreeEdgeAt(t, where - FirstCorner)) return;
        m_Tip = t.Vertex[where - FirstCorner];
        m_LastAtTip = m_Found.size() - 1;
    }

    // In their order. A triangle that comes nearest in another cell is left to that one: a SliverTree doesn't know it
    // here.
    void ListThoseIn(const Cell<3>& cell, std::pmr::vector<Triangle*>& list) {
        std::erase_if(m_Found, [&](const Candidate& c) {
            constexpr double Rounding = 1e-8;
            const double margin = Rounding * (cell.Quarter + std::sqrt(c.SquareDistance));
            return c.SquareDistance > m_Limit || !Cell<3>{cell.Centre, cell.Quarter + margin}.Contains(
                                                     FootAt(*m_Triangles[c.Number], c.Where, m_Procedure.m_Center));
        });
        std::ranges::sort(m_Found, {}, &Candidate::Number);
        list.clear();
        for (const Candidate& c : m_Found) list.push_back(m_Triangles[c.Number]);
    }

private:
    struct Candidate {
        std::uint32_t Number;
        signed char Where;
        double SquareDistance;
    };
    static constexpr int FirstCorner = Triangle::Location::FirstCorner;

    double SquareReach(double square) const {
        constexpr double Rounding = 1e-9;  // more than the quick answers of the procedure allow for
        const double around = square * (1 + Rounding) + Math::Utility::s_AbsoluteAccuracySquare;
        return std::min(m_Procedure.m_SqDist, std::max(around, m_Procedure.m_SqStopDist));
    }

    // The nearest point may be the vertex in which thousands of slivers meet. Unless they are at the border of the
    // mesh, the procedure takes the last of them: so that one stands for all.
    bool IsAtTip(std::uint32_t i) {
        const Triangle& t = *m_Triangles[i];
        const int corner = m_Tip ? t.FindVertexIndex(m_Tip) : -1;
        if (corner < 0 || HasFreeEdgeAt(t, corner)) return false;
        Candidate& last = m_Found[m_LastAtTip];
        if (!LeadsAway(t, corner, m_Procedure.m_Center - m_Tip->Position, last.SquareDistance)) return false;
        if (i > last.Number) last.Number = i, last.Where = static_cast<signed char>(FirstCorner + corner);
        return true;
    }

    std::span<Triangle* const> m_Triangles;
    const SelPrcTriPnt3& m_Procedure;
    double m_Limit;
    std::pmr::vector<Candidate> m_Found;
    const Data::Primitive::MeshVertex* m_Tip = nullptr;  // the nearest point so far, if that is a vertex
    std::size_t m_LastAtTip = 0;                         // among those found
};

class Search {
public:
    explicit Search(SelPrcTriPnt3& procedure) : m_Procedure(procedure) {
        m_Families.reserve(InPlace);
        m_Queue.reserve(InPlace);
    }

    SelectedComp Run(std::span<const VoxOcExplo3D> roots) {
        if (roots.size() == 1 && roots[0].voxel && roots[0].voxel->IsInternal()) {
            const Cell<3> cell{roots[0].centre, roots[0].size / 4};
            if (cell.Contains(m_Procedure.m_Center) && FindInLeafAround(roots[0].voxel, cell)) return m_Best;
            if (m_Best.m_Comp) StartAnew();
        }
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

    void Enqueue(std::uint32_t index) {
        const Family& family = m_Families[index];
        if (!MayBeat(family.SquareDistance())) return;
        PrefetchContent(family.Node());
        m_Queue.push_back({family.SquareDistance(), index});
        std::push_heap(m_Queue.begin(), m_Queue.end());
    }

    // The others of the family go on waiting.
    std::pair<const VoxOctree3D*, Cell<3>> TakeNearest(std::uint32_t index) {
        Family& family = m_Families[index];
        const std::pair nearest(&family.Node(), family.NodeCell());
        family.DropNearest();
        Enqueue(index);
        return nearest;
    }

    // Goes down as long as no other cell is nearer. False when the procedure has found what it wants.
    bool Visit(const VoxOctree3D* node, Cell<3> cell) {
        while (node->IsInternal()) {
            const auto index = std::uint32_t(m_Families.size());
            const Family& family = m_Families.emplace_back(*node, cell, m_Procedure.m_Center);
            if (!MayBeat(family.SquareDistance())) return true;
            if (!m_Queue.empty() && m_Queue.front().distance < family.SquareDistance()) {
                Enqueue(index);
                return true;
            }
            PrefetchContent(family.Node());
            std::tie(node, cell) = TakeNearest(index);
        }
        return TestLeaf(*node, cell);
    }

    bool TestLeaf(const VoxOctree3D& leaf, const Cell<3>& cell) {
        const std::span triangles = TriangleTree::TrianglesOf(leaf);
        return TestTriangles(triangles.size() < SliverTree::WorthTriangles ? triangles : FindNearest(leaf, cell));
    }

    // Whether the leaf around the point has the nearest triangle, because all other cells are farther. Then a search
    // from the root would come to that leaf first, and look into no other.
    bool FindInLeafAround(const VoxOctree3D* node, Cell<3> cell) {
        constexpr double Rounding = 1e-3;  // more than that of the measured distances, in squared quarters of the cell
        const GPointDouble& p = m_Procedure.m_Center;
        double others = m_Procedure.m_SqDist;
        for (;;) {
            const auto child = std::size_t(cell.ChildAt(p));
            const VoxOctree3D* const next = node->children[child];
            if (!next) return false;
            const Cell<3> nextCell = cell.Child(int(child));
            if (!next->IsInternal()) {
                std::array<double, 8> distances = SurfaceSlab::SquareDistances(p, *node, cell);
                const double own = std::exchange(distances[child], std::numeric_limits<double>::infinity());
                others = std::min(others, std::ranges::min(distances));
                if (!(own < others)) return false;
                TestLeaf(*next, nextCell);
                return m_Best.m_Comp && m_Best.m_Score < others;
            }
            const double room = cell.Quarter - (p - nextCell.Centre).MaxAbs();
            others = std::min(others, room * room - Rounding * cell.Quarter * cell.Quarter);
            node = next;
            cell = nextCell;
        }
    }

    void StartAnew() {
        m_Best = {};
        m_Procedure.Init(m_Procedure.m_Center);
        m_Procedure.m_BestFeature = Triangle::Location::Nowhere;
    }

    // Those that the procedure may take, in their order. Kept out of the way of the usual search.
    [[gnu::noinline]] std::span<Triangle* const> FindNearest(const VoxOctree3D& leaf, const Cell<3>& cell) {
        const std::span triangles = TriangleTree::TrianglesOf(leaf);
        Candidates candidates(triangles, m_Procedure, m_Best.m_Score, m_Memory);
        if (const SliverTree* const slivers = SliverTree::Of(leaf, cell)) {
            slivers->ForEachNear(
                m_Procedure.m_Center, cell, candidates.SquareLimit(), [&](std::span<const std::uint32_t> numbers) {
                    PrefetchCorners(numbers | std::views::transform([&](std::uint32_t i) { return triangles[i]; }));
                    for (const std::uint32_t i : numbers) candidates.Consider(i);
                    return candidates.SquareLimit();
                });
        } else {
            for (std::uint32_t i = 0; i < triangles.size(); ++i) {
                PrefetchAfter(i, triangles);
                candidates.Consider(i);
            }
        }
        candidates.ListThoseIn(cell, m_Nearest);
        return m_Nearest;
    }

    bool TestTriangles(std::span<Triangle* const> triangles) {
        PrefetchCorners(triangles);
        return std::none_of(triangles.rbegin(), triangles.rend(), [this](Triangle* t) {
            return !IsBeyond(*t, m_Procedure.m_Center, m_Best.m_Score) &&
                   m_Procedure.CompSelected(t, nullptr, &m_Best) == Selection::SelProc_CompStopIn;
        });
    }

    SelPrcTriPnt3& m_Procedure;
    SelectedComp m_Best;
    static constexpr std::size_t InPlace = 128, InCrowd = 1024;  // most searches need no memory beyond these
    alignas(16) std::byte m_Buffer[InPlace * (sizeof(Family) + sizeof(Turn)) + InCrowd];
    std::pmr::monotonic_buffer_resource m_Memory{m_Buffer, sizeof m_Buffer};
    std::pmr::vector<Family> m_Families{&m_Memory};
    std::pmr::vector<Turn> m_Queue{&m_Memory};         // a heap
    std::pmr::vector<Triangle*> m_Nearest{&m_Memory};  // in a leaf with many triangles
};

}  // namespace

SelectedComp FindNearestTriangle(std::span<const VoxOcExplo3D> roots, SelPrcTriPnt3& procedure) {
    return Search(procedure).Run(roots);
}

}  // namespace kyl::Partition::Octree3D
