/*
 * Checks that a search from the root cell of the index finds the nearest segment and, through it,
 * the polyline it came from. An index without lines must allow the search too and yield null.
 */
#include "kyl/data/line/MergeMultilines_internal.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"

namespace kyl::Algo::Fusion::Details {
namespace {

const GMultiLine* Nearest(const MergeMultilines_internal& index, const GPointDouble& p) {
    Partition::Selection::SelPrcSegPnt_3D nearest(p);
    Partition::Selection::SelectedComp best;
    Select(index.Cursor, nearest, nullptr, nullptr, &best, nullptr);
    return best.m_Comp ? static_cast<Partition::Segment::KylSeg3D*>(best.m_Comp)->Polyline : nullptr;
}

TEST(MergeMultilines_internal, LeadsFromAPointToItsPolyline) {
    Multiline low{{0, 0, 0}, {5, 0, 0}, {9, 1, 0}}, high{{0, 4, 0}, {9, 4, 0}};
    const MergeMultilines_internal index({&low.Convert(), &high.Convert()});
    // This point is 1.46 from the slanted part of low and 2.5 from high; the next is 2.43 and 1.5
    // away.
    EXPECT_EQ(Nearest(index, {5, 1.5, 0}), &low.Convert());
    EXPECT_EQ(Nearest(index, {5, 2.5, 0}), &high.Convert());
    EXPECT_EQ(Nearest(MergeMultilines_internal(std::vector<GMultiLine*>()), {}), nullptr);
}

}  // namespace
}  // namespace kyl::Algo::Fusion::Details
