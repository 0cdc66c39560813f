/*
 * Builds quadtrees of segments, all at once with Init and one by one with Insert, and compares
 * what a search in their leaves finds with a look at every segment of the table. The samples feed
 * the main test, which also builds the grid with different numbers of threads and then empties it
 * in two steps. The other tests aim at single rules of the tree: what Init leaves out, when a leaf
 * splits, and how wide a cell counts as being. Grids only borrow segments, so a table or a list in
 * the test has to own them.
 */
#include "kyl/partition/segment/VoxBaseSegment2D.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>

#include <algorithm>
#include <functional>
#include <random>
#include <set>

#include "kyl/partition/Cells.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/TreeWalk.h"

namespace kyl::Partition::Segment {
namespace {

using Collection::TableIndexOf;
using Octree2D::VoxOctree2D;

// Frees the segments that Init appended or a test made, as the grid never deletes them.
struct Segments : TableIndexOf<KylSeg2D> {
    ~Segments() { DeleteAll(); }
};

std::vector<std::pair<const char*, std::vector<PolylinePoints>>> Samples() {
    Testing::Random random(1);
    std::uniform_real_distribution<double> real(-1.0, 1.0);
    const auto line = [](std::size_t count, const std::function<GPointDouble(double)>& point) {
        PolylinePoints line;
        for (std::size_t i = 0; i < count; ++i) line.Points.push_back(point(double(i)));
        return line;
    };
    std::vector<std::pair<const char*, std::vector<PolylinePoints>>> samples;
    samples.push_back({"one segment", {line(2, [](double i) { return GPointDouble(i, 2 * i, 3); })}});
    samples.push_back({"walk", {line(10000, [&, p = GPointDouble()](double) mutable {
                           return p += GVector3{real(random), real(random), real(random)};
                       })}});
    samples.push_back({"long ones", {line(400, [&](double) { return GPointDouble{real(random), real(random), 0}; })}});
    // Even steps give the origin and odd ones a point on the unit circle, so all 1999 segments
    // meet in one point, and no halving can part them there.
    samples.push_back({"star", {line(2000, [](double i) {
                           return std::fmod(i, 2) ? GPointDouble(std::cos(i), std::sin(i), 0) : GPointDouble();
                       })}});
    samples.push_back({"one line", {line(3000, [](double i) { return GPointDouble(i, 0.25 * i, 0); })}});
    std::vector<PolylinePoints> net;
    for (int i = 0; i <= 40; ++i) {
        net.push_back(line(41, [i](double j) { return GPointDouble(i, j, 0); }));
        net.push_back(line(41, [i](double j) { return GPointDouble(j, i, 0); }));
        net.push_back(line(41, [i](double j) { return GPointDouble(j, i, 0); }));  // twice
    }
    samples.push_back({"net", std::move(net)});
    return samples;
}

template <class Visit>
void ForEachNode(const VoxBaseSegment2D& grid, const Visit& visit) {
    Testing::ForEachNode(static_cast<const VoxOctree2D*>(grid.Root), Cell<2>{grid.Centre, grid.Side / 4}, visit);
}

// LineMeetsCell gives the stretch of the endless line inside the cell, which must overlap 0 to
// Length: with a length of 5, a stretch from 6 to 7 is a miss. Unlike the tree's own check there
// is no margin, so whatever crosses here must stand in a leaf.
bool Crosses(const KylSeg2D& s, const Cell<2>& cell) {
    double range[2];
    return LineMeetsCell<2>(cell.Centre, 4 * cell.Quarter, s.P0, s.Dir, range) && range[0] <= s.Length && range[1] >= 0;
}

// The segments that cross a square, by the cells that overlap it.
std::set<const KylSeg2D*> Search(const VoxBaseSegment2D& grid, const Cell<2>& square) {
    std::set<const KylSeg2D*> found;
    ForEachNode(grid, [&](const VoxOctree2D& node, const Cell<2>& cell) {
        // Two squares overlap when their centres are no further apart on either axis than their
        // half sides together. Adding the quarters turns that into a check of one point: quarters
        // 1 and 0.5 allow 2 * 1.5 = 3.
        if (node.IsInternal() || !Cell<2>{cell.Centre, cell.Quarter + square.Quarter}.Contains(square.Centre)) return;
        for (const KylSeg2D* s : node.table.As<KylSeg2D>())
            if (Crosses(*s, square)) found.insert(s);
    });
    return found;
}

void ExpectFindsAll(const VoxBaseSegment2D& grid, const TableIndexOf<KylSeg2D>& segments) {
    Testing::Random random(2);
    // A single point, a square far from all samples where both searches must find nothing, and one
    // with four times the grid's side, which holds everything.
    std::vector<Cell<2>> squares = {{{0, 0, 0}, 0.0}, {{1e6, 0, 0}, 1.0}, {grid.Centre, grid.Side}};
    // Takes at most 30 segments: 9999 of them give a step of 334. The added 1 keeps the step above
    // zero for short tables.
    const std::uint32_t step = segments.size() / 30 + 1;
    for (std::uint32_t i = 0; i < segments.size(); i += step) {
        const KylSeg2D& s = *segments[i];
        squares.push_back({s.P0, 0.0});
        squares.push_back({(s.P0 + s.P1) / 2, 1e-3 * s.Length});
        squares.push_back({s.P1 + GVector3(s.Length, 0, 0), s.Length / 4});
    }
    // Some of the grid's own cells serve as squares too, since their borders fall exactly on those
    // of the leaves.
    ForEachNode(grid, [&](const VoxOctree2D&, const Cell<2>& cell) {
        if (random() % 200 == 0) squares.push_back(cell);
    });
    for (const Cell<2>& square : squares) {
        std::set<const KylSeg2D*> expected;
        for (const KylSeg2D* s : segments)
            if (Crosses(*s, square)) expected.insert(s);
        ASSERT_EQ(Search(grid, square), expected);
    }
}

// Numbers of segments, leaf after leaf: equal for equal grids.
std::vector<std::uint32_t> Image(const VoxBaseSegment2D& grid) {
    std::vector<std::uint32_t> image;
    ForEachNode(grid, [&](const VoxOctree2D& node, const Cell<2>&) {
        // The two marks are far above the table indices of the samples, so they show where a node
        // begins and of which kind it is. Thus the shape of the tree is compared along with its
        // contents.
        image.push_back(node.IsInternal() ? 2000000000 : 2000000001);
        if (node.IsInternal()) return;
        for (const KylSeg2D* s : node.table.As<KylSeg2D>()) image.push_back(s->TableIndex);
    });
    return image;
}

TEST(VoxBaseSegment2D, FindsWhatASearchOfAllFinds) {
    for (const auto& [name, lines] : Samples()) {
        SCOPED_TRACE(name);
        Segments segments, others;
        VoxBaseSegment2D together, single;
        together.Init(lines, segments, nullptr);
        ExpectFindsAll(together, segments);
        for (KylSeg2D* s : segments) single.Insert(s);
        ExpectFindsAll(single, segments);

        std::vector<std::uint32_t> expected;
        // Each run makes its own segments, so the images compare table indices, not addresses. The
        // run with one thread comes first and sets what the others must match.
        for (const std::size_t threads : {1, 2, 7}) {
            tbb::global_control control(tbb::global_control::max_allowed_parallelism, threads);
            VoxBaseSegment2D again;
            Segments own;
            again.Init(lines, own, nullptr);
            if (threads == 1) expected = Image(again);
            ASSERT_EQ(Image(again), expected);
        }

        // Half of them leave, then the others.
        Segments left;
        // Goes down, so that removing an element can't disturb the indices still to be visited.
        // The removed segments move to another table that keeps them alive and deletes them in the
        // end.
        for (std::uint32_t i = segments.size(); i-- > 0;) {
            if (i % 2) continue;
            KylSeg2D* const s = segments[i];
            for (VoxBaseSegment2D* grid : {&together, &single}) EXPECT_EQ(grid->Remove(s), 0);
            segments.RemoveElm(i, 0);
            left.RecordNewElm(s);
        }
        for (const VoxBaseSegment2D* grid : {&together, &single}) ExpectFindsAll(*grid, segments);
        for (VoxBaseSegment2D* grid : {&together, &single}) {
            for (KylSeg2D* s : segments) grid->Remove(s);
            EXPECT_EQ(grid->Root, nullptr);
            EXPECT_EQ(grid->Remove(left[0]), 1);
        }
    }
}

TEST(VoxBaseSegment2D, LeavesOutWhatHasNoLength) {
    VoxBaseSegment2D grid;
    Segments segments;
    const double infinity = std::numeric_limits<double>::infinity();
    // One line has a single point, one has pieces shorter than the accuracy in the xy plane, and
    // one has an end at infinity. No segment remains, so Init returns before it makes a root.
    grid.Init({{{{1, 1, 0}}}, {{{1, 1, 0}, {1, 1, 5}, {1 + 1e-6, 1, 0}}}, {{{0, 0, 0}, {infinity, 0, 0}}}}, segments,
              nullptr);
    EXPECT_EQ(grid.Root, nullptr);
    EXPECT_TRUE(segments.empty());

    // Handed over all the same, they neither split leaves for ever nor get lost.
    for (int i = 0; i < 5; ++i) segments.RecordNewElm(new KylSeg2D({1e12, 1, 0}, {1e12, 1, 0}));
    for (KylSeg2D* s : segments) grid.Insert(s);
    for (KylSeg2D* s : segments) EXPECT_TRUE(grid.Root->IsPresent(s));
}

TEST(VoxBaseSegment2D, LongSegmentsDontSplitLeaves) {
    const auto countLeaves = [](double length) {
        Segments segments;
        VoxOctree2D leaf;
        leaf.PointerTableCreate();
        for (int i = 0; i < 3; ++i) {
            segments.RecordNewElm(new KylSeg2D({0, 0, 0}, {length, 0.1 * i, 0}));
            VoxBaseSegment2D::Insert(segments[i], 1.0, {0.5, 0.5, 0}, &leaf);
        }
        return leaf.IsInternal();
    };
    EXPECT_FALSE(countLeaves(3.01));
    EXPECT_TRUE(countLeaves(2.9));
}

TEST(VoxBaseSegment2D, LosesNothingBetweenItsCells) {
    // Segments along the borders of cells, which are computed from either side.
    Testing::Random random(3);
    std::uniform_real_distribution<double> real(-1.0, 1.0);
    Segments segments;
    VoxBaseSegment2D grid;
    const double side = 0.7;
    for (int i = 0; i < 3000; ++i) {
        const GPointDouble centre{real(random), real(random), 0};
        Cell<2> cell{centre, side / 4};
        for (int level = 0; level < 12; ++level) cell = cell.Child(int(random() % 4));
        VoxOctree2D root;
        // The right border of a cell twelve levels down, whose side is 0.7 / 4096, about 1.7e-4. A
        // segment of 4e-5 from the middle of that border stays beside this cell. Three are stored
        // because two would not split a leaf.
        const double x = cell.Centre.x + 2 * cell.Quarter, y = cell.Centre.y;
        if (x > centre.x + 0.499 * side) continue;
        std::vector<std::unique_ptr<KylSeg2D>> stored;
        for (int k = 0; k < 3; ++k) {
            stored.push_back(std::make_unique<KylSeg2D>(GPointDouble(x, y, 0), GPointDouble(x, y + 4e-5, 0)));
            VoxBaseSegment2D::Insert(stored.back().get(), side / 4, centre, &root);
        }
        for (const auto& s : stored) ASSERT_TRUE(root.IsPresent(s.get())) << i;
    }
}

TEST(VoxBaseSegment2D, RemovesSegmentsWhoseEndsWereMoved) {
    Segments segments;
    VoxBaseSegment2D grid;
    for (int i = 0; i < 200; ++i) {
        const GPointDouble p(0.1 * i, std::sin(i), 0);
        segments.RecordNewElm(new KylSeg2D(p, p + GVector3(0.3, 0.2, 0)));
        grid.Insert(segments[i]);
    }
    GPointDouble out;
    // Remove widens the cells by ten accuracies where Insert takes a hundredth of one, so it still
    // reaches the leaves chosen before the ends moved. One segment left behind in a leaf would
    // keep the root from becoming null.
    for (KylSeg2D* s : segments) {
        for (const short end : {0, 1}) EXPECT_EQ(s->CheckIntOnEnd(out, end, s->Point(end) + GVector3(1.9e-5, 0, 0)), 1);
        grid.Remove(s);
    }
    EXPECT_EQ(grid.Root, nullptr);
}

}  // namespace
}  // namespace kyl::Partition::Segment
