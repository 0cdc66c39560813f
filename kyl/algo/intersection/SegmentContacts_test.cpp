/*
 * Checks the tolerance for each kind of accuracy, and the removal of duplicates with and without
 * erasing them from the grid's table.
 */
#include "kyl/algo/intersection/SegmentContacts.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"

namespace kyl::Algo::Intersection {
namespace {

TEST(SegmentContacts, AccuracyIsALengthOrAPartOfTheSize) {
    EXPECT_EQ(AdaptAccuracy(0.5, 200), 0.5);
    EXPECT_EQ(AdaptAccuracy(-0.01, 200), 2.0);
    EXPECT_EQ(AdaptAccuracy(0.0, 200), Math::Utility::s_AbsoluteAccuracy);
    EXPECT_EQ(AdaptAccuracy(2e37, 200), -1.0);
}

TEST(SegmentContacts, OfSegmentsWithTheSameEndsTheFirstStays) {
    // The lines give five segments, all[0] to all[4]. all[2] is all[0] reversed, in the middle of
    // the second line, and all[4] repeats all[0].
    const std::vector<Multiline> lines{
        {{0, 0, 0}, {1, 0, 0}}, {{1, 1, 0}, {1, 0, 0}, {0, 0, 0}, {0, 1, 0}}, {{0, 0, 0}, {1, 0, 0}}};
    for (const bool erase : {false, true}) {
        Partition::Segment::VoxBaseSegment3D grid(lines, 1);
        const auto all = grid.GetLinkedSegments();
        RemovedSegments removed{erase, {}};
        ASSERT_TRUE(RemoveDuplicateSegments(grid, removed, nullptr));
        EXPECT_EQ(std::get<1>(removed), std::unordered_set({all[2], all[4]}));
        EXPECT_EQ(grid.GetLinkedSegments().size(), erase ? 3u : 5u);
        // The second line is cut where all[2] was: its neighbours no longer point to it.
        EXPECT_FALSE(all[1]->Next || all[3]->Prev);
    }
}

}  // namespace
}  // namespace kyl::Algo::Intersection
