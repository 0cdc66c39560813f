/*
 * Builds a small closed contour, links its segments into a ring by hand, and asks a grid search
 * for the side and squared distance of points in awkward places. It also checks that a search
 * object gives its answer again only after a reset.
 */
#include "kyl/partition/selection/segment/SelPrcSegPnt_2D.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"
#include "kyl/partition/segment/VoxBaseSegment2D.h"

namespace kyl::Partition::Selection {
namespace {

using Segment::KylSeg2D;
using enum SelPrcSegPnt_2D::Side;

TEST(SelPrcSegPnt_2D, TellsTheSideOfAContourInAGrid) {
    // An arrowhead, anticlockwise: a sharp tip, and a notch.
    const Data::Line::Multiline contour{{0, 0, 0}, {-1, -1, 0}, {9, 0, 0}, {-1, 1, 0}, {0, 0, 0}};
    Collection::TableIndexOf<KylSeg2D> segments;
    Segment::VoxBaseSegment2D grid;
    grid.Init(std::vector{contour}, segments, nullptr);
    // Closes the ring: segment 0 gets 3 as its previous one and 1 as its next, and segment 3 gets
    // 0 as its next.
    for (unsigned i = 0; i < 4; ++i) {
        segments[i]->Prev = segments[(i + 3) % 4];
        segments[i]->Next = segments[(i + 1) % 4];
        segments[i]->LinkAdd(1, segments[i]->Next, 0, 1);
    }

    // The height 5 of the first point must not count: its nearest point on an edge is (-0.5, -0.5)
    // or (-0.5, 0.5), so the square is 0.5. Beyond the tip at (9, 0), the square is 1 + 1 = 2.
    const struct {
        const char* name;
        GPointDouble point;
        int side;
        double square;
    } cases[] = {
        {"in the notch", {-1, 0, 5}, Right, 0.5},
        {"inside, nearest to the notch", {0.25, 0, 0}, Left, 0.0625},
        {"beyond the tip, on the left of one of its edges", {10, 1, 0}, Right, 2.0},
        {"and of the other one", {10, -1, 0}, Right, 2.0},
        {"on an edge", {-0.5, 0.5, 0}, OnContour, 0.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SelPrcSegPnt_2D search(c.point);
        // No square is negative, so a value left at -1 would show that the output wasn't written.
        double square = -1.0;
        EXPECT_EQ(search.WhereCont(grid, &square, nullptr), c.side);
        EXPECT_NEAR(square, c.square, 1e-12);
        EXPECT_EQ(search.WhereCont(grid, nullptr, nullptr), Undecided);  // nothing is nearer
        search.ResetResearch();
        EXPECT_EQ(search.WhereCont(grid, nullptr, nullptr), c.side);
    }
    // The grid is emptied while the segments it refers to still exist.
    grid.Clear();
    segments.DeleteAll();
}

}  // namespace
}  // namespace kyl::Partition::Selection
