/*
 * Checks the three steps on small hand-made slices, with radii chosen so that a single rule
 * decides each result.
 */
#include "kyl/algo/extraction/tunnel/PolarLines.h"

#include <gtest/gtest.h>

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

PolarLine Arc(double radius, double from, double to) { return {{radius, from, 0.0}, {radius, to, 0.0}}; }

TEST(PolarLines, ALineMergesOnlyWhenBothItsNeighboursAreNear) {
    // The line at 3.1 is 0.1 from both neighbours and goes into the first. The one after it is
    // near that end too, but 1 away from the radius 2 behind it, so it stays.
    PolarLines lines{Arc(3, -3, -2), Arc(3.1, -1.5, -1), Arc(3, 0, 1), Arc(2, 2, 3)};
    MergeConsecutiveLinesWithAcceptableGap(lines, 0.2);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0].size(), 4u);
}

TEST(PolarLines, AJointDropsTheVerticesThatStray) {
    PolarLines lines{{{3, 0, 0}, {3, 1, 0}, {2, 1.1, 0}}, {{4, 1.2, 0}, {3, 1.3, 0}, {3, 2, 0}}};
    JoinOverlappingConsecutiveLines(lines, 0.2, 1);
    EXPECT_EQ(lines.size(), 2u);
    JoinOverlappingConsecutiveLines(lines, 0.2, 2);
    EXPECT_EQ(lines, (PolarLines{{{3, 0, 0}, {3, 1, 0}, {3, 1.3, 0}, {3, 2, 0}}}));
}

TEST(PolarLines, TheCheapestRingPassesWhatStandsInsideOrBehind) {
    const PolarLine first = Arc(3, -3, -2), longest = Arc(3, -1.5, 1), last = Arc(3, 1.5, 2.7);
    PolarLines lines{first, Arc(1, -1.9, -1.6), longest, Arc(6, 1.1, 1.4), last, Arc(2, 2.8, 3.1)};
    MergeWhileMinimizingImpliedError(lines);
    EXPECT_EQ(lines, (PolarLines{first, longest, last}));

    // Alone, the long line would close with a jump of only about 0.38 in angle, yet the short one
    // is kept, at a cost of about 8.
    PolarLines two{Arc(3, -3, 2.9), Arc(1, 3, 3.1)};
    MergeWhileMinimizingImpliedError(two);
    EXPECT_EQ(two.size(), 2u);
}

}  // namespace
}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
