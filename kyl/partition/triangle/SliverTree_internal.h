// The triangles in a leaf of a mesh's octree that holds very many, as where thousands of slivers meet in a vertex:
// smaller cells would hardly part them. A hierarchy of boxes does, each turned as its slivers lie.
//
// Making one takes as long as looking at all triangles some four times. So the leaf gets its tree when so many searches
// have come, and loses it when its triangles change.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/segment/SegmentRun.h"
#include "kyl/partition/Simd_internal.h"

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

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
        // Slivers of a fan get wider along their way. So the second range is bounded by two lines, too, that lean as
        // its sides do: at a place on the third axis it goes on from Start + Slope * place.
        struct Side {
            float Start, Slope;
        } Low, High;
        float Share;  // of the squared distance beside the nearest end that is sure in spite of the slopes
    };

    SliverTree(std::span<Triangle* const> triangles, const Cell<3>& cell);

    // The tree of a leaf with that many triangles; null while it has none. Any number of threads may ask.
    static const SliverTree* Of(const VoxOctree3D& leaf, const Cell<3>& cell);
    // The same for any leaf: null for those that aren't worth it.
    static const SliverTree* OfCrowd(const VoxOctree3D& leaf, const Cell<3>& cell);

    // Calls visit(few) with the numbers of a few triangles at a time, until it has had all that may lie within a reach
    // of the point: the nearer ones first, as far as the boxes tell. It returns how far the reach still is.
    template <class Visit>
    void ForEachNear(const GPointDouble& p, const Cell<3>& cell, double reach, const Visit& visit) const {
        const double scale = 0.5 / cell.Quarter;
        Approach approach{(p - cell.Centre) * scale, scale, reach * scale};
        ComeNearer(Root(), visit, approach);
    }

    // Whether test(i) holds for a triangle i, among those in boxes that may matter.
    template <class BoxTest, class Test>
    bool Any(const BoxTest& mayMatter, const Test& test) const {
        return AnyOf(Root(), mayMatter, test);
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
    using Run = Segment::SegmentRun;  // of m_Order
    // A sliver in the cell, or a box around some: two places at one end, and two at the other.
    struct Piece {
        std::array<std::array<Simd::Double2, 2>, 3> Corners;  // along x, y and z
        GVector3 Along, Normal;
        GVector3 Half;  // of the thickness

        Simd::Double2 PlacesOn(const GVector3& axis, std::size_t end) const {
            return Corners[0][end] * axis.x + Corners[1][end] * axis.y + Corners[2][end] * axis.z;
        }
    };
    struct Approach {
        GVector3 From;
        double Scale, Reach;
    };

    struct Place {  // of a piece: the sum of two opposite corners
        float At[3];
        std::uint32_t Number;
    };

    static auto CornersOf(const GVector3& p, const GVector3& q, const GVector3& r, const GVector3& s) {
        using Simd::Double2;
        return std::array{std::array{Double2{p.x, q.x}, Double2{r.x, s.x}},
                          std::array{Double2{p.y, q.y}, Double2{r.y, s.y}},
                          std::array{Double2{p.z, q.z}, Double2{r.z, s.z}}};
    }
    static Piece PieceOf(const Triangle& t, const Cell<3>& cell);
    static Piece PieceOf(const Box& box, const GVector3& along, const GVector3& normal);
    static std::pair<double, double> RangeOf(std::span<const Piece* const> pieces, const GVector3& axis);
    static Box BoxAround(std::span<const Piece* const> pieces, const GVector3& course, GVector3 normal);
    static void LeanSides(Box& box, std::span<const Piece* const> pieces);
    Piece Build(const Run& run, std::span<Place> places, std::span<const Piece> pieces);

    Run Root() const { return {0, 0, std::uint32_t(m_Order.size())}; }

    static double SquareDistance(const GVector3& p, const Box& box) {
        const auto placeOn = [&p](const Box::Range& range) {
            return p.x * range.Axis[0] + p.y * range.Axis[1] + p.z * range.Axis[2];
        };
        const auto gapTo = [](double at, double low, double high) {
            return std::max(std::max(low - at, at - high), 0.0);
        };
        const auto& [normal, across, along] = box.Ranges;
        const double place = placeOn(along), nearest = std::min(std::max(place, double(along.Low)), double(along.High));
        const double height = gapTo(placeOn(normal), normal.Low, normal.High), ahead = place - nearest,
                     beside = gapTo(placeOn(across), box.Low.Start + box.Low.Slope * nearest,
                                    box.High.Start + box.High.Slope * nearest);
        return height * height + ahead * ahead + beside * beside * box.Share;
    }

    template <class Visit>
    void ComeNearer(const Run& run, const Visit& visit, Approach& approach) const {
        if (run.IsLeaf()) {
            approach.Reach = visit(std::span(m_Order).subspan(run.First, run.End - run.First)) * approach.Scale;
            return;
        }
        constexpr double Rounding = 1e-6;  // of the axes, which are floats
        const Run halves[2] = {run.Half(0), run.Half(1)};
        const double distances[2] = {SquareDistance(approach.From, m_Boxes[halves[0].Place]),
                                     SquareDistance(approach.From, m_Boxes[halves[1].Place])};
        const int nearer = distances[1] < distances[0];
        for (const int i : {nearer, 1 - nearer})
            if (!(distances[i] > approach.Reach * approach.Reach * (1 + Rounding)))
                ComeNearer(halves[i], visit, approach);
    }

    template <class BoxTest, class Test>
    bool AnyOf(const Run& run, const BoxTest& mayMatter, const Test& test) const {
        if (!mayMatter(m_Boxes[run.Place])) return false;
        if (!run.IsLeaf()) return AnyOf(run.Half(0), mayMatter, test) || AnyOf(run.Half(1), mayMatter, test);
        return std::any_of(m_Order.begin() + run.First, m_Order.begin() + run.End, test);
    }

    std::vector<std::uint32_t> m_Order;
    std::vector<Box> m_Boxes;  // by the places of the runs
};

}  // namespace kyl::Partition::Octree3D
