/*
 * Checks two searches in grids of segments in space. The nearest segment is compared with a plain
 * look through the whole grid, and the meeting segments with a table of single pairs, the limits
 * of the relative reach and a polyline that crosses itself.
 */
#include "kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Selection {
namespace {

using Segment::Segment3D;
using Segment::VoxBaseSegment3D;

TEST(SelPrcSegPnt_3D, FindsWhatALookAtEachSegmentFinds) {
    // The fixed seed makes a failure repeatable.
    Testing::Random random(1);
    std::uniform_real_distribution<double> step(-1.0, 1.0);
    Multiline walk;
    // Starts far from the origin, where neighbouring doubles are about 4.7e-10 apart in x, so that
    // a loss of digits in the distance would show.
    GPointDouble p(4e6, 5e5, 0);
    for (int i = 0; i < 500; ++i) walk.InsertBack(p += GVector3{step(random), step(random), step(random)}, 0.0);
    VoxBaseSegment3D grid(walk, 0);

    SelPrcSegPnt_3D nearest({});
    for (unsigned i = 0; i < 500; i += 5) {
        // The factor runs through 0, 2, 1, as i is 0, 5, 10. With 0 the question lies on a point
        // of the walk itself, where the distance is 0 and the search can stop early.
        const GPointDouble q = GPointDouble(walk[i]) + (i % 3) * GVector3{step(random), step(random), step(random)};
        double least = 1e38;
        for (const Segment3D& s : grid.GetPlainSegments())
            least = std::min(least, Math::Distance::SquareDistPtLine3D(q, s.P0, s.P1));
        // One object serves for the whole loop; without Init the marks and the limit of the
        // previous question would still hold.
        nearest.Init(q);
        SelectedComp best;
        ASSERT_EQ(Select(grid.GetRootCell(), nearest, nullptr, nullptr, &best, nullptr), 1);
        EXPECT_NEAR(best.m_Score, least, 1e-9);
    }
}

TEST(SelPrcSegSegInt_3D, TellsWhichSegmentsMeet) {
    // Scores are squares, so -1 is free to mean that nothing is selected.
    constexpr double None = -1.0, Relative = SelPrcSegSegInt_3D::RelativeTolerance;
    // The tolerance of 1.0 in the rejected cases shows that it helps neither parallel segments nor
    // ends that stay away from the other segment. Where the segments do touch or nearly do, 0.0 is
    // enough.
    const struct {
        const char* name;
        GPointDouble a, b;
        double tolerance, score;
    } cases[] = {
        {"crossing", {5, -1, 0}, {5, 1, 0}, 0.0, 0.0},
        {"passing over", {5, -1, 0.2}, {5, 1, 0.2}, 0.3, 0.01},
        {"going on in line", {10, 0, 0}, {12, 0, 0}, 0.0, 0.0},
        {"overlapping", {8, 0, 0}, {12, 0, 0}, 1.0, None},
        {"ending just short", {5, 1, 0}, {5, 5e-6, 0}, 0.0, 0.0},
        {"ending too short", {5, 1, 0}, {5, 5e-5, 0}, 1.0, None},
        {"passing just beyond the end", {10 + 5e-6, -1, 0}, {10 + 5e-6, 1, 0}, 0.0, 0.0},
        {"passing beyond the start", {-0.1, -1, 0}, {-0.1, 1, 0}, 1.0, None},
    };
    Segment3D probe({0, 0, 0}, {10, 0, 0});
    SelPrcSegSegInt_3D meeting;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // A grid of one segment, so the list can hold one record at most.
        VoxBaseSegment3D grid(Multiline{c.a, c.b}, 0);
        meeting.Init(&probe, c.tolerance);
        SelectedList found;
        Select(grid.GetRootCell(), meeting, &found, nullptr, nullptr, nullptr);
        ASSERT_EQ(found.size(), c.score == None ? 0u : 1u);
        if (found.size()) {
            EXPECT_NEAR(found[0].m_Score, c.score, 1e-12);
        }
    }
    meeting.Init(&probe, Relative);
    // The probe of length 10 has a reach of 2. The cell has half an edge of 0.5, so its near side
    // is 1.9 away at y = 2.4, and 2.1 away at y = 2.6.
    VoxOcExplo3D cell{1.0, 0.0, {5, 2.4, 0}, nullptr};
    EXPECT_EQ(meeting.VoxSelected(&cell), SelProc_VoxExplore);
    cell.centre.y = 2.6;
    EXPECT_EQ(meeting.VoxSelected(&cell), SelProc_VoxAllOut);
}

TEST(SelPrcSegSegInt_3D, LeavesOutTheNeighboursInAPolyline) {
    // The last segment crosses the first at (2, 0). Those two find each other; the middle ones
    // touch only their neighbours, which gives 1, 0, 0, 1.
    VoxBaseSegment3D grid(Multiline{{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {2, 2, 0}, {2, -2, 0}}, 1);
    std::vector<unsigned> counts;
    for (Segment3D* const segment : grid.GetLinkedSegments()) {
        SelPrcSegSegInt_3D meeting(segment, 0.0);
        SelectedList found;
        Select(grid.GetRootCell(), meeting, &found, nullptr, nullptr, nullptr);
        counts.push_back(unsigned(found.size()));
    }
    EXPECT_EQ(counts, (std::vector<unsigned>{1, 0, 0, 1}));
}

}  // namespace
}  // namespace kyl::Partition::Selection
