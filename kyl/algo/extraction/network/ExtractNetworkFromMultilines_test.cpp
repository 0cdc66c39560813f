/*
 * Checks networks mostly by counting: edges, nodes and loops must match a known drawing or, for
 * random ones, Euler's formula for a connected drawing, where nodes plus loops equal edges plus
 * two. Most tests build polylines, pass them through NetworkOf, which also checks that the three
 * lists of the result agree with each other, and then compare counts and lengths. Others vary the
 * accuracy, lay the lines on meshes, stop the run midway or feed it hard input. The last two tests
 * go beneath that interface, to the queue of nodes and to the older style of call that fills
 * tables of the caller.
 */
#include "kyl/algo/extraction/network/ExtractNetworkFromMultilines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/algo/extraction/network/Network_internal.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace Testing::Polylines;
using Lines = std::vector<Multiline>;
using Network = ExtractNetworkFromMultilines::Output;
using enum ExtractNetworkFromMultilines::ExitCode;

// With loops and nodes, which must fit its edges.
Network NetworkOf(ExtractNetworkFromMultilines::Input input) {
    // Switched on for every caller, so that the checks below have loops and nodes to look at even
    // where a test only counts edges.
    input.ComputeLoops = input.ComputeNodes = true;
    const auto [network, code] = ExtractNetworkFromMultilines::Compute(input);
    EXPECT_EQ(code, Success);
    // Compares within the tolerance of IsEqual, and accepts either end because an edge may run
    // towards the node or away from it.
    const auto endsAt = [&edges = network.Multilines](std::size_t e, const GPointDouble& p) {
        return edges[e].GetFirstPoint().IsEqual(p) || edges[e].GetLastPoint().IsEqual(p);
    };
    for (const auto& [place, edges] : network.Nodes)
        for (const std::size_t edge : edges) EXPECT_TRUE(endsAt(edge, place));
    for (const auto& loop : network.Loops) {
        // Neighbours in a loop must share an end. The remainder pairs the last edge with the
        // first, and a loop of a single edge with itself.
        for (std::size_t i = 0; i < loop.size(); ++i) {
            const Multiline& next = network.Multilines[loop[(i + 1) % loop.size()]];
            EXPECT_TRUE(endsAt(loop[i], next.GetFirstPoint()) || endsAt(loop[i], next.GetLastPoint()));
        }
    }
    return network;
}

double LengthOf(const Lines& lines) {
    double length = 0;
    for (const Multiline& line : lines) length += line.GetLength();
    return length;
}

// Four lines across four, a unit apart, that overhang by one. The second four lie higher by the gap.
Lines Lattice(int segments, double gap = 0) {
    // The lines run from 0 to 5 and cross at 1, 2, 3 and 4. Once the overhangs are pruned, each of
    // the eight keeps three unit pieces, which gives 24 edges with a total length of 24. The
    // number of segments decides whether crossings fall on vertices: with 10 they do, as a vertex
    // comes every 0.5; with 7 or 37 they don't.
    Lines lines;
    for (double i = 1; i <= 4; ++i) {
        lines.push_back(Curve(segments, [&](double t) { return GPointDouble(i, 5 * t, 0); }));
        lines.push_back(Curve(segments, [&](double t) { return GPointDouble(5 * t, i, gap); }));
    }
    return lines;
}

Lines operator+(Lines a, const Lines& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Each drawing is tried in six poses and with its lines shuffled, since neither place nor order
// may change the counts.
TEST(ExtractNetworkFromMultilines, DrawingsHaveTheirEdgesNodesAndLoopsHoweverTheyLie) {
    const Multiline square = Rectangle(2, 2), chord{{-1, 1, 0}, {3, 1, 0}};
    const double root2 = std::sqrt(2);
    // The lengths count what survives pruning. In "theta" that is the square's 8 and the 2 of the
    // chord inside it; the overhangs go. In "shared stretch" two outlines of 8 have one unit in
    // common, so 15 is left. In "wheel" the lines meet at the centre, and six spokes and six
    // pieces of the rim make 12 edges. "small loop" vanishes because its square hangs on one node
    // with just four segments, while the circle of 64 stays, with a loop for each of its sides.
    const struct {
        const char* name;
        Lines lines;
        std::size_t edges, nodes, loops;
        double length;
    } cases[] = {
        {"alone", {chord}, 0, 0, 0, 0},
        {"cross", {chord, {{1, 0, 0}, {1, 2, 0}}}, 0, 0, 0, 0},
        {"theta", {square, chord}, 3, 2, 3, 10},
        {"ends on sides", {square, {{0, 1, 0}, {2, 1, 0}}}, 3, 2, 3, 10},
        {"in line", {square, {{0, 1, 0}, {1, 1, 0}}, {{2, 1, 0}, {1, 1, 0}}}, 3, 2, 3, 10},
        {"twice", {square, chord, chord}, 3, 2, 3, 10},
        {"shared stretch", {square, Rectangle(2, 2, {2, 1, 0})}, 3, 2, 3, 15},
        {"tree", {square, chord, {{2.5, 0, 0}, {2.5, 5, 0}}, {{2, 4, 0}, {3, 4, 0}}}, 3, 2, 3, 10},
        {"wheel", {square, chord, {{0, 0, 0}, {2, 2, 0}}, {{-1, 3, 0}, {3, -1, 0}}}, 12, 7, 7, 10 + 4 * root2},
        {"small loop", {square, {{2, 2, 0}, {3, 3, 0}}}, 0, 0, 0, 0},
        {"large loop", {Circle(1, 64), {{1, 0, 0}, {3, 0, 0}}}, 1, 1, 2, Circle(1, 64).GetLength()},
        {"lattice of long segments", Lattice(1), 24, 16, 10, 24},
        {"lattice through vertices", Lattice(10), 24, 16, 10, 24},
        {"lattice of short segments", Lattice(37), 24, 16, 10, 24},
    };
    Random random;
    for (const auto& [name, lines, edges, nodes, loops, length] : cases) {
        for (int pose = 0; pose < 6; ++pose) {
            SCOPED_TRACE(std::string(name) + " " + std::to_string(pose));
            // Pose 0 takes the drawing as given, 1 to 3 move it by Motion(1.0), and 4 and 5 by
            // Motion(1e6), where rounding weighs more.
            const Matrix3x4 motion = pose == 0 ? Matrix3x4() : random.Motion(pose < 4 ? 1.0 : 1e6);
            Lines moved;
            // Transform changes a line in place, so each pose works on clones and starts again
            // from the drawing as given.
            for (const Multiline& line : lines) moved.emplace_back(line.Clone()).Transform(motion);
            std::ranges::shuffle(moved, random);
            const Network network = NetworkOf({moved});
            EXPECT_EQ(network.Multilines.size(), edges);
            EXPECT_EQ(network.Nodes.size(), nodes);
            ASSERT_EQ(network.Loops.size(), loops);
            EXPECT_NEAR(LengthOf(network.Multilines), length, 1e-6);
            // A flat drawing in one piece has one rim, and a drawing without loops has none. This
            // must hold before the index below is used.
            ASSERT_EQ(network.NegativeTurnLoops.size(), loops ? 1u : 0u);
            // Three edges on each of the four sides of the lattice make a rim of 12.
            if (edges == 24) {
                EXPECT_EQ(network.Loops[network.NegativeTurnLoops[0]].size(), 12u);
            }
        }
    }
}

TEST(ExtractNetworkFromMultilines, RandomChordsOfACircleObeyEulersFormula) {
    Random random(4);
    for (int round = 0; round < 10; ++round) {
        Lines lines{Circle(1, 50)};
        for (int i = 0; i < 15; ++i) {
            // The range goes a little beyond a full turn of about 6.28, so every direction can
            // occur.
            const double angle = random.Number(0, 7);
            const GVector3 along(std::cos(angle), std::sin(angle), 0);
            // The middle lies at most about 0.42 from the centre and the ends 2 further on, hence
            // outside the circle. Each chord thus cuts the circle twice, which keeps the drawing
            // in one piece, as the formula demands.
            const GPointDouble through = random.Point({-0.3, -0.3, 0}, {0.3, 0.3, 0});
            lines.push_back({through - 2 * along, through + 2 * along});
        }
        const Network network = NetworkOf({lines});
        // Written as sums, because the counts are unsigned. The "theta" above would give 2 + 3 = 3
        // + 2.
        EXPECT_EQ(network.Nodes.size() + network.Loops.size(), network.Multilines.size() + 2);
        EXPECT_EQ(network.NegativeTurnLoops.size(), 1u);
    }
}

TEST(ExtractNetworkFromMultilines, RectanglesThatShareSidesObeyEulersFormula) {
    Random random(6);
    // Whole numbers for corners and sizes make sides fall on each other and on the lines of the
    // lattice, so that the removal of repeated segments is put to work.
    const auto whole = [&](std::size_t count) { return double(random.Index(count)); };
    for (int round = 0; round < 10; ++round) {
        Lines lines = Lattice(1);
        for (int i = 0; i < 12; ++i) {
            const double length = 1 + whole(4), width = 1 + whole(4);
            lines.push_back(Rectangle(length, width, {whole(4), whole(4), 0}));
        }
        const Network network = NetworkOf({lines});
        EXPECT_EQ(network.Nodes.size() + network.Loops.size(), network.Multilines.size() + 2) << round;
    }
}

TEST(ExtractNetworkFromMultilines, LinesCrossWithinTheAccuracy) {
    // The lines pass each other at 0.01. A negative accuracy is a part of the diagonal, here about
    // 7.07: 0.001 of it is 0.007, too little, and 0.002 of it is 0.014, enough. With 2e37 it is a
    // tenth of a segment of 5/7, about 0.07.
    const std::pair<double, std::size_t> cases[] = {{0, 0},      {0.009, 0},   {0.011, 24},
                                                    {-0.001, 0}, {-0.002, 24}, {2e37, 24}};
    for (const auto& [accuracy, edges] : cases) {
        const Network network = NetworkOf({.Multilines = Lattice(7, 0.01), .AccuracyIntersection = accuracy});
        EXPECT_EQ(network.Multilines.size(), edges) << accuracy;
        // Both segments are bent to meet halfway between the heights 0 and 0.01.
        for (const auto& [place, meeting] : network.Nodes) EXPECT_NEAR(place.z, 0.005, 0.003);
    }
}

TEST(ExtractNetworkFromMultilines, TwoSegmentsCrossOnceHoweverLargeTheAccuracy) {
    Random random;
    Lines lines;
    for (int i = 0; i < 30; ++i) lines.push_back({random.Point(), random.Point()});
    // Thirty segments form 435 pairs, and each pair may add one node at most. The count may well
    // be lower, since not every pair need come close and dead ends are pruned.
    EXPECT_LE(NetworkOf({.Multilines = lines, .AccuracyIntersection = 1.0}).Nodes.size(), 30u * 29 / 2);
}

TEST(ExtractNetworkFromMultilines, EdgesRunAsGivenAndMergeOnRequest) {
    // Both lines run towards the middle, where they turn by about 11.4 degrees. That is too much
    // to go on as one unasked, but within the 16 degrees that merging allows.
    const Multiline left{{0, 1, 0}, {1, 1.1, 0}}, right{{2, 1, 0}, {1, 1.1, 0}};
    const Lines lines{Rectangle(2, 2), left, right};
    const Network network = NetworkOf({lines});
    ASSERT_EQ(network.Multilines.size(), 4u);
    for (const Multiline& edge : network.Multilines) {
        // Two points mark the edges made from the two given lines; the halves of the square have
        // corners in between. Each must still end in the middle, as it was given.
        if (edge.GetPointCount() == 2) {
            EXPECT_TRUE(edge.GetLastPoint().IsEqual({1, 1.1, 0}));
        }
    }
    const Network merged = NetworkOf({.Multilines = lines, .MergeOption = true});
    EXPECT_EQ(merged.Multilines.size(), 3u);
    // Merging removes the node in the middle but none of the length.
    EXPECT_NEAR(LengthOf(merged.Multilines), LengthOf(lines), 1e-12);
}

TEST(ExtractNetworkFromMultilines, ThreeGreatCirclesMakeEightCellsWithOrWithoutTheirSphere) {
    Lines circles;
    for (int axis = 0; axis < 3; ++axis) {
        // With 45 segments a quarter turn falls inside a segment, so where two circles should
        // cross, one may run up to about 0.0024 below the sphere. The accuracy of 0.01 below
        // bridges that.
        circles.push_back(Curve(45, [&](double t) {
            GPointDouble p;
            p[(axis + 1) % 3] = std::cos(2 * M_PI * t);
            p[(axis + 2) % 3] = std::sin(2 * M_PI * t);
            return p;
        }));
    }
    for (const std::optional<Mesh>& mesh : {std::optional<Mesh>(), std::optional<Mesh>(Shapes::Sphere(3))}) {
        const Network network = NetworkOf(
            {.Multilines = circles, .Mesh = mesh, .AccuracyIntersection = 0.01, .ComputeSegmentNormals = true});
        // Three circles meet in six points, which cut each into four arcs: 12 edges around 8
        // cells, and 6 + 8 = 12 + 2.
        EXPECT_EQ(network.Multilines.size(), 12u);
        EXPECT_EQ(network.Loops.size(), 8u);
        // On a sphere there is no outside, so each of the eight loops is a cell and none a rim.
        EXPECT_TRUE(network.NegativeTurnLoops.empty());
    }
}

TEST(ExtractNetworkFromMultilines, ACellSmallerThanTheGapsBetweenItsLinesIsFound) {
    Random random;
    for (int round = 0; round < 40; ++round) {
        Lines lines{Rectangle(2, 2, {-1, -1, 0})};
        for (const double angle : {0.2, 1.3, 2.4}) {
            const GVector3 along(std::cos(angle), std::sin(angle), 0);
            // The lines miss the centre by about 0.001 sideways but may differ by up to 0.008 in
            // height, so the triangle between them can be much smaller than the gaps that are
            // closed. The heights stay below the accuracy of 0.01, so the lines also meet the
            // square.
            const GPointDouble through = random.Point({-1e-3, -1e-3, 0}, {1e-3, 1e-3, 8e-3});
            lines.push_back({through - 2 * along, through + 2 * along});
        }
        const Network network = NetworkOf({.Multilines = lines, .AccuracyIntersection = 0.01});
        // A missed cell would leave the left side one short.
        EXPECT_EQ(network.Nodes.size() + network.Loops.size(), network.Multilines.size() + 2) << round;
    }
}

TEST(ExtractNetworkFromMultilines, CellsOverSharpCreasesAreNoRims) {
    const Mesh mesh = Shapes::Tetrahedron();
    Lines lines;
    for (const GVector3& normal : {GVector3(1, 0.1, 0.2), GVector3(-0.1, 1, 0.3)}) {
        const Section::MeshPlaneSection::Input planes{
            .Mesh = mesh, .Normal = normal, .PointOnTheFirstPlane = {0.01, 0.02, 0}, .DistanceBetweenPlanes = 0.05};
        lines = lines + Section::MeshPlaneSection::Compute(planes).Output.Multilines;
    }
    const Network network = NetworkOf({.Multilines = lines, .Mesh = mesh, .ComputeSegmentNormals = true});
    // The formula holds on a closed surface without holes just as in the plane, so every cell must
    // be found, also those that are bent over an edge of the tetrahedron.
    EXPECT_EQ(network.Nodes.size() + network.Loops.size(), network.Multilines.size() + 2);
    EXPECT_LE(network.NegativeTurnLoops.size(), 1u);  // one around a tip hardly turns
}

TEST(ExtractNetworkFromMultilines, LinesThatMeetOnACreaseCross) {
    // Folds the sheet along x = 2, where one line of the lattice runs and the four others cross
    // the fold.
    const auto onRoof = [](GPointDouble p) { return GPointDouble(p.x, p.y, std::abs(p.x - 2)); };
    const Mesh roof = Shapes::Mapped(Shapes::Sheet(5, 5), onRoof);
    Random random;
    for (int round = 0; round < 5; ++round) {
        const Matrix3x4 motion = random.Motion(1.0);
        Lines lines;
        for (Multiline line : Lattice(5)) {
            // These lines keep the same x, so they stay straight on the folded sheet and can do
            // without inner vertices. The lines across keep theirs at whole numbers, and so bend
            // exactly on the fold.
            if (line[0].y == 0) line = {line.GetFirstPoint(), line.GetLastPoint()};  // no vertex at the crossings
            Multiline& lifted = lines.emplace_back();
            for (const GPointDouble& p : line) lifted.InsertBack(motion * onRoof(p), 0.0);
        }
        const Mesh moved = Shapes::Mapped(roof.Convert(), [&](const GPointDouble& p) { return motion * p; });
        EXPECT_EQ(NetworkOf({lines, moved}).Nodes.size(), 16u);
    }
}

TEST(ExtractNetworkFromMultilines, LinesOnTheTwoSidesOfAThinWallDontCross) {
    const Lines lines = Lattice(7, 0.01);
    EXPECT_TRUE(NetworkOf({lines, Shapes::Box({5, 5, 0.01}), 0.1}).Multilines.empty());
    // The same lines over a single flat sheet do cross, which shows that it was the wall that kept
    // them apart.
    EXPECT_EQ(NetworkOf({lines, Shapes::Sheet(5, 5), 0.1}).Loops.size(), 10u);
}

TEST(ExtractNetworkFromMultilines, HeedsAStopWhileLinesAreCut) {
    const HandledExceptions handled;
    // The cutting takes the progress from 1/8 to 4/8, so a stop at 0.3 falls in the midst of it.
    // The limit of 0.35 below demands that it is noticed soon, and not at the end of that stage.
    StoppingGauge gauge(0.3);
    const auto [network, code] =
        ExtractNetworkFromMultilines::Compute({.Multilines = Lattice(50), .ProgressBar = &gauge});
    EXPECT_EQ(code, ExceptionRaised);
    EXPECT_LT(gauge.GetPosition(), 0.35);
}

TEST(ExtractNetworkFromMultilines, HardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        // No counts are known for such a line; the run must succeed and its lists must agree.
        NetworkOf({Lines{line}});
        Lines lattice = Lattice(3);
        for (Multiline& other : lattice) other.Translate({-20, -30, 7});
        // The hard line is given twice, to add repeated segments to its own troubles. It may
        // contribute edges, but must not cost the lattice any of its 24.
        EXPECT_GE(NetworkOf({lattice + Lines{line, line}}).Multilines.size(), 24u);
    }
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        NetworkOf({.Multilines = Lattice(3), .Mesh = mesh, .ComputeSegmentNormals = true});
    }
}

TEST(ExtractNetworkFromMultilines, TheQueueGivesTheLeastFirst) {
    std::vector<Details::NetworkNode> nodes(40);
    Details::NodeQueue queue;
    Random random;
    for (Details::NetworkNode& node : nodes) {
        // Forty nodes share about ten priorities, so ties are certain to occur.
        node.Priority = double(random.Index(10));
        queue.RecordNewElm(&node);
        Details::NodeQueueSiftUp(queue, 0);
    }
    std::vector<double> keys;
    // The least node stands at index 1, so the queue is drained when its size is down to 1.
    while (queue.size() > 1) {
        keys.push_back(queue[1]->Priority);
        queue.RemoveElm(1, 0);
        // Restores the order after the removal; without it the next node read at index 1 need not
        // be the least.
        Details::NodeQueueSiftDown(queue, 1);
    }
    EXPECT_TRUE(std::ranges::is_sorted(keys));
}

TEST(ContoursFromLines, FillsItsTablesAndEmptiesThemAfterAFailure) {
    Lines lattice = Lattice(1);
    GMultiLine::MultiLineList lines;
    // The list holds pointers to the lines of the lattice, which must therefore outlive the calls
    // below.
    for (Multiline& line : lattice) lines.Add(&line.Convert());
    GMultiLine foreign;
    GMultiLine::MultiLineTable contours;
    GMultiLine::CycleTable cycles;
    Collection::TableSimpleOf<GMultiLine::MultiLineList> rims;
    std::vector<GMultiLine::Node> nodes;
    const auto run = [&](const GMultiLine::MultiLineList& input, GMultiLine::CycleTable* loops, Thermometer* gauge) {
        // Frees the contours of the run before. The foreign line lives on the stack, so the call
        // must take it out of the table without deleting it.
        contours.DeleteAll();
        contours.Add(&foreign);  // must go, and not be deleted
        return GMultiLine::ContoursFromLines_Private(input, contours, loops, &rims, nullptr, 0.0, gauge, 0, &nodes);
    };

    ASSERT_EQ(run(lines, &cycles, nullptr), 0);
    double length = 0;
    for (GMultiLine* contour : contours) length += Multiline(contour->GetPoints()).GetLength();
    EXPECT_NEAR(length, 24, 1e-9);
    EXPECT_EQ(cycles.size(), 10u);
    ASSERT_EQ(rims.size(), 1u);
    EXPECT_EQ(rims[0]->size(), 12u);
    ASSERT_EQ(nodes.size(), 16u);
    // Nodes and rims point to the very contours in the table, not to copies.
    EXPECT_TRUE(contours.IsPresent(nodes[0].second[0]) && contours.IsPresent((*rims[0])[0]));

    EXPECT_EQ(run(lines, nullptr, nullptr), 0);
    // The rims were filled by the first run. Without a table for the loops they must be emptied,
    // not left with pointers to contours that are gone.
    EXPECT_TRUE(rims.empty());

    // Empty input counts as a failure. The tables still hold earlier results and the foreign line
    // here, and all of it must go.
    EXPECT_EQ(run({}, &cycles, nullptr), 5);
    EXPECT_TRUE(contours.empty() && cycles.empty() && nodes.empty());
    const HandledExceptions handled;
    StoppingGauge gauge(0.3);
    // A stop midway gives the same code as empty input.
    EXPECT_EQ(run(lines, &cycles, &gauge), 5);
}

}  // namespace
}  // namespace kyl::Algo::Extraction
