/*
 * Builds and updates boxes over runs of a contour's ears, and tells which of them a search can
 * leave out. The constructor lifts the corners to four dimensions and builds the boxes from the
 * whole contour down to the leaves. A search turns its limits into half spaces of the same four
 * dimensions and tests the boxes against them. Remove and Move must be called as the contour
 * changes; they touch only the boxes from the root down to one ear's leaf.
 */
#include "kyl/algo/reconstruction/hole/RemainingCorners_internal.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <Eigen/Dense>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/partition/PlainBox.h"

namespace kyl::Algo::Reconstruction::Details {

namespace {

double Product(const std::array<double, 4>& a, const std::array<double, 4>& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

}  // namespace

auto RemainingCorners::PlaceOfVertex(const Cell& cell) -> const GPointDouble& { return cell.BorderVertex->Position; }

RemainingCorners::RemainingCorners(const HoleEars& ears, PlaceOf placeOf) : m_Ears(ears), m_PlaceOf(placeOf) {
    const std::uint32_t count = ears.GetCountAtFirst();
    Partition::PlainBox box;
    for (std::uint32_t ear = 0; ear < count; ++ear)
        if (ears.IsLeft(ear)) box.Add(placeOf(ears.Cell(ear)));
    m_Middle = box.Low + (box.High - box.Low) * 0.5;
    m_Radius = (box.High - m_Middle).Length();
    std::vector<Place> places(count);
    // An ear that is already gone takes the place before it, so that it doesn't widen a box. With
    // none before it, the zero place stays, which is the middle of the contour.
    for (std::uint32_t ear = 0; ear < count; ++ear) {
        if (ears.IsLeft(ear))
            places[ear] = Lift(placeOf(ears.Cell(ear)));
        else if (ear > 0)
            places[ear] = places[ear - 1];
    }
    m_Boxes.resize(2 * std::bit_ceil(count / Run::LeafSize + 1));
    Build(Root(), places);
}

RemainingCorners::Place RemainingCorners::Lift(const GPointDouble& p) const {
    const GVector3 v = p - m_Middle;
    return {v.x, v.y, v.z, v.SquareLength() / m_Radius};
}

// The first axis is the chord of the run. Each further one takes up as much as can be of the way to another place in
// it; so the run extends along them as its length does, its sagitta, and so on.
void RemainingCorners::Build(const Run& run, const std::vector<Place>& places) {
    using Eigen::Matrix4d, Eigen::Vector4d;
    const auto at = [&](std::uint32_t i) { return Vector4d(places[i].data()); };
    const std::uint32_t length = run.End - run.First, last = run.End - 1;
    Matrix4d ways;
    // For a run of the ears 0 to 99 these are 99, 50, 25 and 74, each then taken as the way from
    // ear 0.
    ways << at(last), at(run.First + length / 2), at(run.First + length / 4), at(last - length / 4);
    ways.colwise() -= at(run.First);
    const Matrix4d axes = ways.householderQr().householderQ();
    Vector4d low = axes.transpose() * at(run.First), high = low;
    for (std::uint32_t i = run.First + 1; i < run.End; ++i) {
        const Vector4d along = axes.transpose() * at(i);
        low = low.cwiseMin(along);
        high = high.cwiseMax(along);
    }
    Box& box = m_Boxes[run.Place];
    for (int i = 0; i < 4; ++i) Vector4d::Map(box.Axes[std::size_t(i)].data()) = axes.col(i);
    Vector4d::Map(box.Low.data()) = low;
    Vector4d::Map(box.High.data()) = high;
    if (run.IsLeaf()) {
        for (std::uint32_t ear = run.First; ear < run.End; ++ear) box.Count += m_Ears.IsLeft(ear);
        return;
    }
    for (const Run& half : {run.Half(0), run.Half(1)}) {
        Build(half, places);
        box.Count += m_Boxes[half.Place].Count;
    }
}

template <class Function>
void RemainingCorners::ForEachBoxAround(std::uint32_t ear, const Function& function) {
    for (Run run = Root();; run = run.Half(ear < run.Half(1).First ? 0 : 1)) {
        function(m_Boxes[run.Place]);
        if (run.IsLeaf()) return;
    }
}

void RemainingCorners::Remove(std::uint32_t ear) {
    // The ear must be cut off first, and passed once only; otherwise the counts no longer match
    // the ears that are left, and a search may skip some.
    assert(!m_Ears.IsLeft(ear));
    ForEachBoxAround(ear, [](Box& box) { --box.Count; });
}

void RemainingCorners::Move(std::uint32_t ear) {
    const Place place = Lift(m_PlaceOf(m_Ears.Cell(ear)));
    // The boxes only grow, so the old place stays inside. That can cost a visit in vain, but hides
    // no corner.
    ForEachBoxAround(ear, [&](Box& box) {
        for (std::size_t i = 0; i < 4; ++i) {
            const double along = Product(box.Axes[i], place);
            box.Low[i] = std::min(box.Low[i], along);
            box.High[i] = std::max(box.High[i], along);
        }
    });
}

// The offsets are a little larger than they should be: more than rounding can amount to, here and for the caller.
RemainingCorners::Region::Region(const RemainingCorners& corners, std::initializer_list<Limit> limits)
    : Count(limits.size()) {
    constexpr double Rounding = 1e-13;
    assert(Count <= Limits.size());
    const double radius = corners.m_Radius;
    std::ranges::transform(limits, Limits.begin(), [&](const Limit& limit) -> HalfSpace {
        const GVector3 from = limit.From - corners.m_Middle, &up = limit.Upwards;
        const double reach = from.Length() + radius;
        // For v from the middle, a place is in the ball when 2 * Dot(from, v) - v.SquareLength() +
        // Reach - from.SquareLength() is positive; the radius in the slope undoes the division in
        // Lift. With from = 0, Reach = 4 and a radius of 10, distance 1 gives -10 * 0.1 + 4 = 3,
        // and distance 3 gives -5.
        if (up.equals({}))
            return {{2.0 * from.x, 2.0 * from.y, 2.0 * from.z, -radius},
                    limit.Reach - from.SquareLength() + Rounding * reach * reach};
        return {{up.x, up.y, up.z, 0.0}, limit.Reach - Dot(from, up) + Rounding * up.Length() * reach};
    });
}

bool RemainingCorners::Region::MayMeet(const Box& box) const {
    return std::all_of(Limits.begin(), Limits.begin() + Count, [&](const HalfSpace& limit) {
        // A linear function is greatest at a corner of the box, so the better end of each axis is
        // added. True is no promise, as each limit is tested by itself.
        double highest = limit.Offset;
        for (std::size_t i = 0; i < 4; ++i) {
            const double slope = Product(limit.Slope, box.Axes[i]);
            highest += std::max(slope * box.Low[i], slope * box.High[i]);
        }
        return !(highest < 0.0);  // also where a place isn't valid
    });
}

}  // namespace kyl::Algo::Reconstruction::Details
