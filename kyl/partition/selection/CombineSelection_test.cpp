/*
 * Runs combined selections over sample clouds and compares them with plain loops over all points.
 * One combination intersects a ball, a box and a filter on the index; another puts the same filter
 * before a search for the nearest point. The last test uses a callable on cells to count points
 * leaf by leaf.
 */
#include "kyl/partition/selection/CombineSelection.h"

#include <gtest/gtest.h>

#include "kyl/partition/selection/point/SelPrcPnt.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcBox.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"
#include "kyl/testing/OctreeSamples.h"

namespace kyl::Partition::Selection {
namespace {

TEST(CombineSelection, SelectsWhatAllMembersSelect) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        SCOPED_TRACE(sample.name);
        const auto root = Octree3D::ConstructVoxOcExplo3D(sample.cloud);
        const std::vector<PointInfo> points = Testing::PointsOf(sample.cloud);
        // The summand keeps the size positive even for a cloud without extent.
        const double size = sample.cloud.GetMaxDimension() / 3 + 1e-3;
        // The uneven shift takes the centre off the cloud point it starts from, so that point does
        // not lie on the box's face through the centre.
        const GPointDouble centre = sample.cloud.GetPoint(points.size() / 2) + size * GVector3(0.011, 0.017, 0.013);

        const auto isThird = [](const PointInfo& point, SelectedComp*) {
            return point.Index % 3 == 0 ? SelProc_CompIn : SelProc_CompOut;
        };
        std::size_t expected = 0;
        double nearest = std::numeric_limits<double>::max();
        for (const PointInfo& p : points) {
            const GVector3 v = WorldPoint(p.Point, p.Subset) - centre;
            if (p.Index % 3 != 0) continue;
            expected += v.SquareLength() <= size * size && v.x > 0 && v.x < 9 * size && std::abs(v.y) < 9 * size &&
                        std::abs(v.z) < 9 * size;
            // Comes after the index filter but ignores ball and box, as the second selection does.
            nearest = std::min(nearest, v.SquareLength());
        }

        SelPrcSph ball(size, centre, false);
        SelPrcBox box(centre - 9 * size * GVector3(0, 1, 1), centre + 9 * size * GVector3(1, 1, 1));
        CombineSelection all(SelPrcSph(size, centre, false), box, SelectElements(isThird));
        SelectedList selected;
        Select(root, all, &selected, nullptr, nullptr, nullptr);
        EXPECT_EQ(selected.size(), expected);

        SelPrcPnt nearestOfAll(centre, SelPrcPnt::NoLimit, 0.0);
        SelectElements filter(isThird);
        // Reference types make the combination use these two objects themselves and not copies.
        // The filter stands first, otherwise the search would remember a nearer point that the
        // filter rejects.
        CombineSelection<decltype(filter)&, SelPrcPnt&> nearestThird(filter, nearestOfAll);
        SelectedComp best;
        Select(root, nearestThird, nullptr, nullptr, &best, nullptr);
        // The score is a squared distance, like the value from the loop.
        EXPECT_EQ(best.m_Score, nearest);
    }
}

TEST(CombineSelection, TestsCellsByACallable) {
    const Testing::Sample sample = std::move(Testing::Samples()[2]);
    std::size_t count = 0;
    const auto visit = [&](VoxOcExplo3D* cell) {
        if (cell->voxel->IsInternal()) return SelProc_VoxExplore;
        count += cell->voxel->GetPointCount();
        // Rejecting a leaf after counting it means its points are never tested one by one. The
        // callable is copied into the selection, but it holds the count by reference, so the total
        // arrives here.
        return SelProc_VoxAllOut;
    };
    CombineSelection leaves{SelectVoxels(visit)};
    Select(Octree3D::ConstructVoxOcExplo3D(sample.cloud), leaves, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(count, sample.cloud.GetNumber());
}

}  // namespace
}  // namespace kyl::Partition::Selection
