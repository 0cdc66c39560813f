// Sets of points of a cloud, in the order of their places in it, so that they can be united and subtracted in single
// passes. They are picked by walks through the cloud's octree.
#include "kyl/algo/extraction/line/PickedPoints.h"

#include <algorithm>
#include <cassert>
#include <initializer_list>
#include <iterator>
#include <memory>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"

namespace kyl::Algo::Extraction {
namespace {

using Data::Cloud::PointInfo;
using namespace Partition::Selection;

// Compares by subset first and by position within it second, so that position 9 of subset 0 comes
// before position 2 of subset 1. Place plays no part: two entries with the same Ref count as the
// same point.
bool IsBefore(const PickedPoint& a, const PickedPoint& b) {
    return a.Ref.Subset != b.Ref.Subset ? a.Ref.Subset < b.Ref.Subset : a.Ref.Position < b.Ref.Position;
}

// Every point of a ball or cylinder lies within the radius of its centre or axis, so stretching
// the box by the radius along each axis around the given points is enough to hold the whole shape.
GBBox BoxAround(std::initializer_list<GPointDouble> points, double radius) {
    const GVector3 reach(radius, radius, radius);
    GBBox box;
    for (const GPointDouble& p : points) box.Update(p - reach), box.Update(p + reach);
    return box;
}

// The box spares most cells the shape's own test, which sees only the ball around a cell.
template <class Shape>
struct Picking : Shape {
    Picking(const Shape& shape, const GBBox& box) : Shape(shape), Box(box) {}

    // One axis on which the cell lies beyond the box is enough to drop it. The shape is asked
    // about the cells that remain.
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) {
        const double half = cell->size * 0.501;  // a little more, for rounding
        for (int axis = 0; axis < 3; ++axis)
            if (cell->centre[axis] + half < Box.GetLowerPt()[axis] ||
                cell->centre[axis] - half > Box.GetUpperPt()[axis])
                return SelProc_VoxAllOut;
        const SelProc_VoxSelectedOutput answer = Shape::VoxSelected(cell);
        // A cell wholly inside is still explored, because the points are gathered one by one in
        // CompSelected. If it were taken as a whole, its points wouldn't reach the list.
        return answer == SelProc_VoxAllIn ? SelProc_VoxExplore : answer;
    }
    SelProc_CompSelectedOutput CompSelected(const PointInfo& point, SelectedComp*) {
        if (IsIn(point))
            Points.push_back(
                {WorldPoint(point.Point, point.Subset), {std::uint32_t(point.Subset->GetIndexInCloud()), point.Index}});
        // The result is the list, so the walk is told to ignore even the points that were just
        // stored.
        return SelProc_CompIgnore;
    }

    const GBBox Box;  // around the shape
    PickedPoints Points;

private:
    // Shapes take either the whole PointInfo or the point and its subset, and the one that
    // compiles is chosen. The qualified name is needed, since the CompSelected of this struct
    // hides that of the shape.
    bool IsIn(const PointInfo& point) const {
        if constexpr (requires { Shape::CompSelected(point, nullptr); }) {
            return Shape::CompSelected(point, nullptr) == SelProc_CompIn;
        } else {
            return Shape::CompSelected(point.Point, point.Subset, nullptr) == SelProc_CompIn;
        }
    }
};

template <class Shape>
PickedPoints Pick(const PointCloud& cloud, const Shape& shape, const GBBox& box) {
    // Returns before an octree is asked for, as there is nothing to build one from.
    if (cloud.IsEmpty()) return {};
    Picking<Shape> picking(shape, box);
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), picking);
    // The walk meets points cell by cell, which is not their order in the cloud. RemovePoints
    // relies on this sort.
    std::ranges::sort(picking.Points, IsBefore);
    // A member of a local object isn't moved on return by itself; without the move the list would
    // be copied.
    return std::move(picking.Points);
}

}  // namespace

PickedPoints PickInCylinder(const PointCloud& cloud, const GPointDouble& start, const GPointDouble& end,
                            double diameter) {
    return Pick(cloud, SelPrcCyl(start, end, 0.0, diameter / 2.0, false), BoxAround({start, end}, diameter / 2.0));
}

PickedPoints PickInCylinder(const PickedPoints& points, const GPointDouble& start, const GPointDouble& end,
                            double diameter) {
    const SelPrcCyl cylinder(start, end, 0.0, diameter / 2.0, false);
    PickedPoints inside;
    // Tests the stored world places without a walk through an octree. Copying in sequence keeps
    // the order, so a sorted list stays sorted.
    std::ranges::copy_if(points, std::back_inserter(inside),
                         [&](const PickedPoint& p) { return cylinder.IsNear(p.Place); });
    return inside;
}

PickedPoints PickInBall(const PointCloud& cloud, const GPointDouble& centre, double radius) {
    return Pick(cloud, SelPrcSph(radius, centre, false), BoxAround({centre}, radius));
}

// The middle of the extent, not the mean: places at 0, 0 and 1 on an axis give 0.5, however many
// points crowd at one end.
GPointDouble CentreOfBox(const PickedPoints& points) {
    GBBox box;
    for (const PickedPoint& p : points) box.Update(p.Place);
    return box.GetCenter();
}

void SortAndUnite(PickedPoints& points) {
    std::ranges::sort(points, IsBefore);
    // After the sort the earlier of two neighbours can't be behind the later, so "not before"
    // leaves just the case that they are the same point.
    const auto isSame = [](const PickedPoint& a, const PickedPoint& b) { return !IsBefore(a, b); };  // a isn't behind b
    points.erase(std::unique(points.begin(), points.end(), isSame), points.end());
}

// Points of the second list that the first lacks do no harm. Each entry there cancels one entry
// here, so a point that stands twice in the first list and once in the second would stay once;
// SortAndUnite rules that out.
void RemovePoints(PickedPoints& points, const PickedPoints& others) {
    assert(std::ranges::is_sorted(points, IsBefore) && std::ranges::is_sorted(others, IsBefore));
    PickedPoints kept;
    std::ranges::set_difference(points, others, std::back_inserter(kept), IsBefore);
    points = std::move(kept);
}

// The references must come from this cloud, since they are used as indices into the subsets of its
// clone. The list needs no order, and a repeated point just sets its bit again.
PointCloud CloneWith(const PointCloud& cloud, const PickedPoints& points) {
    std::unique_ptr<GCloud> clone(cloud.Convert().GetClone());
    std::vector<Collection::QuickTableOfBit> bits;
    for (const Data::Cloud::GCloudSubset* const subset : clone->GetSubsets())
        bits.emplace_back(subset->GetTotalNumber());
    for (const PickedPoint& point : points) bits[point.Ref.Subset].SetBit(point.Ref.Position, true);
    // Subsets without a picked point get their table too, with no bit set; skipping them would
    // leave their points in the clone.
    for (std::size_t s = 0; s < bits.size(); ++s) clone->GetSubsets()[s]->ApplyBitTable(bits[s]);
    return PointCloud(std::move(clone));
}

}  // namespace kyl::Algo::Extraction
