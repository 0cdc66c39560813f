// The triangles in a leaf of a mesh's octree that holds very many, as where thousands of slivers meet in a vertex:
// smaller cells would hardly part them. A hierarchy of capsules does. A capsule is all that lies within a radius of a
// segment, which in a sliver runs from its sharp corner to the middle of the opposite side, as far as that is in the
// cell.
//
// Making one takes as long as looking at all triangles some ten times. So the leaf gets its tree when so many searches
// have come, and loses it when its triangles change.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/segment/SegmentRun.h"

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

class SliverTree {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Triangle = Data::Primitive::Triangle;

    static constexpr std::uint32_t WorthTriangles = 64;  // fewer are looked at one by one

    SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell);

    // The tree of a leaf with that many triangles; null while it has none. Any number of threads may ask.
    static const SliverTree* Of(const VoxOctree3D& leaf, const Cell<3>& cell);

    // Calls visit(i) for each triangle i that may lie within a reach of the point, the nearer ones first as far as the
    // capsules tell. It returns how far the reach still is.
    template <class Visit>
    void ForEachNear(const GPointDouble& p, const Cell<3>& cell, double reach, const Visit& visit) const {
        const double scale = 0.5 / cell.Quarter;
        Approach approach{(p - cell.Centre) * scale, scale, reach * scale};
        ComeNearer(Root(), visit, approach);
    }

private:
    using Run = Segment::SegmentRun;  // of m_Order
    struct Capsule {                  // measured from the cell's centre, in half sides
        std::array<float, 3> Start, Along;
        float Radius;
    };
    struct Piece {  // of a triangle, in the cell
        GVector3 Start, End;
        double Radius;
        std::uint32_t Number;

        GVector3 Middle() const { return (Start + End) * 0.5; }
    };
    struct Approach {
        GVector3 From;
        double Scale, Reach;
    };

    static Piece PieceOf(const Triangle& t, const Cell<3>& cell, std::uint32_t number);
    static Capsule Enclose(std::span<const Piece> pieces);
    void Build(const Run& run, std::span<Piece> pieces);

    Run Root() const { return {0, 0, std::uint32_t(m_Order.size())}; }

    static double SquareDistance(const GVector3& p, const Capsule& c) {
        const GVector3 along(c.Along[0], c.Along[1], c.Along[2]), q = p - GVector3(c.Start[0], c.Start[1], c.Start[2]);
        const double square = along.SquareLength(), t = Dot(q, along);
        return (q - along * (t <= 0.0 ? 0.0 : t >= square ? 1.0 : t / square)).SquareLength();
    }

    template <class Visit>
    void ComeNearer(const Run& run, const Visit& visit, Approach& approach) const {
        if (run.IsLeaf()) {
            for (std::uint32_t i = run.First; i < run.End; ++i) approach.Reach = visit(m_Order[i]) * approach.Scale;
            return;
        }
        const Run halves[2] = {run.Half(0), run.Half(1)};
        const Capsule capsules[2] = {m_Capsules[halves[0].Place], m_Capsules[halves[1].Place]};
        const double distances[2] = {SquareDistance(approach.From, capsules[0]),
                                     SquareDistance(approach.From, capsules[1])};
        const int nearer = distances[1] < distances[0];
        for (const int i : {nearer, 1 - nearer}) {
            const double reach = approach.Reach + capsules[i].Radius;
            if (!(distances[i] > reach * reach * (1 + 1e-12))) ComeNearer(halves[i], visit, approach);
        }
    }

    std::vector<std::uint32_t> m_Order;
    std::vector<Capsule> m_Capsules;  // by the places of the runs; the root needs none
};

}  // namespace kyl::Partition::Octree3D
