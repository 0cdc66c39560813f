// The triangles in a leaf of a mesh's octree that holds very many, as where thousands of slivers meet in a vertex:
// smaller cells would hardly part them. A hierarchy of boxes does, each turned as its slivers lie.
//
// Making one takes as long as looking at all triangles some four times. So the leaf gets its tree when so many searches
// have come, and loses it when its triangles change.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/Simd_internal.h"

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

// Asks early for the corners of triangles that will soon be looked at, one after another.
inline void PrefetchAfter(std::size_t i, std::span<Data::Primitive::Triangle* const> triangles) {
    constexpr std::size_t Ahead = 8;
    if (i + 2 * Ahead >= triangles.size()) return;
    __builtin_prefetch(triangles[i + 2 * Ahead]->Vertex);
    for (const auto* const v : triangles[i + Ahead]->Vertex) __builtin_prefetch(v);
}

class SliverTree {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Triangle = Data::Primitive::Triangle;

    static constexpr std::uint32_t WorthTriangles = 64;  // fewer are looked at one by one

    // What lies between two places along each of three axes, which are upright on each other: across the surface,
    // across the slivers, and along them. Places are measured from the cell's centre, in half sides.
    struct Box {
        struct Range {
            std::array<float, 3> Axis;
            float Low, High;
        } Ranges[3];
    };

    SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell);

    // The tree of a leaf with that many triangles; null while it has none. Any number of threads may ask.
    static const SliverTree* Of(const VoxOctree3D& leaf, const Cell<3>& cell);
    // The same for any leaf: null for those that aren't worth it.
    static const SliverTree* OfCrowd(const VoxOctree3D& leaf, const Cell<3>& cell);

    // Calls visit(numbers) with those of a few triangles at a time, until it has had all that may lie within a reach of
    // the point: the nearer ones first, as far as the boxes tell. It returns how far the reach still is, squared.
    template <class Visit>
    void ForEachNear(const GPointDouble& p, const Cell<3>& cell, double squareReach, const Visit& visit) const {
        const double scale = 0.5 / cell.Quarter;
        Approach approach((p - cell.Centre) * scale, scale * scale);
        if (approach.IsFar) approach.SquareBase = SquareHeight(approach);
        approach.SetReach(squareReach);
        ComeNearer(m_Root, visit, approach);
    }

    // Whether test(i) holds for a triangle i, among those in boxes that may matter.
    template <class BoxTest, class Test>
    bool Any(const BoxTest& mayMatter, const Test& test) const {
        return AnyOf(m_Root, mayMatter, test);
    }

    // Calls visit(i) for all of these.
    template <class BoxTest, class Visit>
    void ForEachWhere(const BoxTest& mayMatter, const Visit& visit) const {
        Any(mayMatter, [&visit](std::uint32_t i) { return visit(i), false; });
    }

    // The numbers of all in boxes that may matter, the last triangle first: as a walk takes them.
    template <class BoxTest>
    std::vector<std::uint32_t> FindWhere(const BoxTest& mayMatter) const {
        std::vector<std::uint32_t> found;
        ForEachWhere(mayMatter, [&found](std::uint32_t i) { found.push_back(i); });
        std::ranges::sort(found, std::greater());
        return found;
    }

private:
    static constexpr std::size_t Lanes = 4;
    using Float4 = Simd::Float4;
    using Link = std::uint32_t;  // to a leaf or a node, by its place
    static constexpr Link LeafBit = 1u << 31;

    // Four boxes, as ranges across the surface and along the slivers. Slivers of a fan get wider along their way. So
    // the sides beside them are lines that lean as they do: at a place on the third axis the box goes from
    // Start + Slope * place on the second one.
    struct Extents {
        static constexpr int NoBox = std::numeric_limits<int>::max();

        Float4 Floor, Ceiling, From, To;
        Float4 LowStart, LowSlope, HighStart, HighSlope;
        Simd::Int4 Lane = {NoBox, NoBox, NoBox, NoBox};  // the number of each, where there is one

        bool Has(std::size_t lane) const { return Lane[lane] != NoBox; }
    };
    using Axis = std::array<Float4, 3>;  // one for each of four boxes
    struct Node {
        Axis Axes[3];
        Extents Boxes;
        std::array<Link, Lanes> Below;
    };
    struct Leaf {
        std::array<std::uint32_t, Lanes> Numbers;
        std::uint32_t Count;
        auto begin() const { return Numbers.begin(); }
        auto end() const { return Numbers.begin() + Count; }
    };

    // Numbers that aren't negative have the order of their bits. So a key is a distance that ends in the box's number.
    static constexpr int LaneBits = 3;

    // From afar, slivers beside each other are nearly as far: their heights are measured as doubles then, and all
    // squared distances from what is sure for the whole tree.
    struct Approach {
        GVector3 From;
        double SquareScale;
        bool IsFar;
        float Rounding;
        double SquareBase = 0.0;
        int Farthest = 0;  // key

        Approach(const GVector3& from, double squareScale)
            : From(from),
              SquareScale(squareScale),
              IsFar(!(from.MaxAbs() <= 1.0)),
              Rounding(float(5e-7 * (1 + std::abs(from.x) + std::abs(from.y) + std::abs(from.z)))) {}
        void SetReach(double square) {
            const double scaled = square * SquareScale;
            Farthest = std::bit_cast<int>(float(std::max(0.0, (scaled - SquareBase) * (1 + 4e-6) + scaled * 1e-14))) |
                       LaneBits;
        }
    };

    static Simd::Double2 SquareHeights(const Approach& approach, const Axis& axis, const Extents& boxes,
                                       Simd::Double2 (*half)(Float4)) {
        const Simd::Double2 x = half(axis[0]), y = half(axis[1]), z = half(axis[2]);
        const Simd::Double2 place = approach.From.x * x + approach.From.y * y + approach.From.z * z;
        const Simd::Double2 gap =
            Simd::Max(Simd::Max(half(boxes.Floor) - place, place - half(boxes.Ceiling)), Simd::Double2{});
        return gap * gap / (x * x + y * y + z * z);  // an axis of floats is hardly ever of length 1
    }

    // Not more than to the boxes.
    [[gnu::always_inline]] static Float4 SquareDistances(const Approach& approach, const Axis& normals,
                                                         const Axis& across, const Axis& along, const Extents& boxes) {
        const auto placeOn = [x = float(approach.From.x), y = float(approach.From.y), z = float(approach.From.z)](
                                 const Axis& axis) { return x * axis[0] + y * axis[1] + z * axis[2]; };
        const auto squareGap = [&approach](Float4 at, Float4 low, Float4 high) __attribute__((always_inline)) {
            const Float4 gap = Simd::Max(Simd::Max(low - at, at - high) - approach.Rounding, Float4{});
            return gap * gap;
        };
        const Float4 place = placeOn(along), nearest = Simd::Min(Simd::Max(place, boxes.From), boxes.To);
        const Float4 high =
            approach.IsFar ? Simd::Join(SquareHeights(approach, normals, boxes, Simd::FirstHalf) - approach.SquareBase,
                                        SquareHeights(approach, normals, boxes, Simd::LastHalf) - approach.SquareBase)
                           : squareGap(placeOn(normals), boxes.Floor, boxes.Ceiling);
        const Float4 aside = squareGap(placeOn(across), boxes.LowStart + boxes.LowSlope * nearest,
                                       boxes.HighStart + boxes.HighSlope * nearest);
        // Along a leaning side, the way to it is shorter.
        const Float4 share = 1 - Simd::Max(boxes.LowSlope * boxes.LowSlope, boxes.HighSlope * boxes.HighSlope);
        // At least 0 also where the place is too far for floats.
        return Simd::Max(high + squareGap(place, nearest, nearest) + aside * share, Float4{});
    }

    // Calls visit(lane) for the boxes within reach, the nearest first.
    template <class Visit>
    static void VisitInOrder(const Extents& boxes, Float4 squareDistances, const Approach& approach,
                             const Visit& visit) {
        const Simd::Int4 keys = (Simd::Int4(squareDistances) & ~LaneBits) | boxes.Lane;
        const int a = std::min(keys[0], keys[1]), b = std::max(keys[0], keys[1]), c = std::min(keys[2], keys[3]),
                  d = std::max(keys[2], keys[3]), e = std::max(a, c), f = std::min(b, d);
        for (const int key : {std::min(a, c), std::min(e, f), std::max(e, f), std::max(b, d)}) {
            if (key > approach.Farthest) return;
            visit(std::size_t(key & LaneBits));
        }
    }

    class Builder;

    static Box BoxAt(const Node& node, std::size_t lane);
    double SquareHeight(const Approach& approach) const;  // over the surface, at least

    template <class Visit>
    void ComeNearer(Link link, const Visit& visit, Approach& approach) const {
        if (link & LeafBit) {
            const Leaf& leaf = m_Leaves[link & ~LeafBit];
            approach.SetReach(visit(std::span(leaf.Numbers).first(leaf.Count)));
            return;
        }
        const Node& node = m_Nodes[link];
        VisitInOrder(node.Boxes, SquareDistances(approach, node.Axes[0], node.Axes[1], node.Axes[2], node.Boxes),
                     approach, [&](std::size_t lane) { ComeNearer(node.Below[lane], visit, approach); });
    }

    template <class BoxTest, class Test>
    bool AnyOf(Link link, const BoxTest& mayMatter, const Test& test) const {
        if (link & LeafBit) {
            return std::ranges::any_of(m_Leaves[link & ~LeafBit], test);
        }
        const Node& node = m_Nodes[link];
        for (std::size_t lane = 0; lane < Lanes && node.Boxes.Has(lane); ++lane)
            if (mayMatter(BoxAt(node, lane)) && AnyOf(node.Below[lane], mayMatter, test)) return true;
        return false;
    }

    std::vector<Node> m_Nodes;
    std::vector<Leaf> m_Leaves;
    Link m_Root;
};

}  // namespace kyl::Partition::Octree3D
