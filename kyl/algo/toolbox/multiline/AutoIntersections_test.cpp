/*
 * Checks the search for places where a polyline meets itself and the repair that cuts the loops
 * there. Small shapes have results worked out by hand. Random ones are compared with a test of all
 * pairs of segments, with a search of the repaired line, or with the same tangle repaired alone.
 * Lower bounds on crossings and cuts keep these from passing on input without any.
 */
#include "kyl/algo/toolbox/multiline/AutoIntersections.h"

#include <gtest/gtest.h>

#include "kyl/math/geometry/Intersection.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::MultilineToolbox {
namespace {

using namespace Testing;
using enum RepairAutoIntersectionPolicy;

GPointDouble Polar(double radius, double degrees) {
    return {radius * std::cos(degrees * M_PI / 180), radius * std::sin(degrees * M_PI / 180), 0.0};
}

// Results come ordered by the first side, then the second: sides 0 and 2 meet at 36 degrees, 0 and
// 3 at 108, 1 and 3 at 180, 1 and 4 at 252, 2 and 4 at 324.
TEST(AutoIntersections, APentagramHasFive) {
    const double inner = (3.0 - std::sqrt(5.0)) / 2.0;
    for (const GPointDouble& centre : {GPointDouble(), HardInput::MapOrigin}) {
        std::vector<GPointDouble> tips, found;
        for (int i = 0; i < 5; ++i) tips.push_back(centre + Polar(1.0, 144.0 * i));
        ASSERT_TRUE(ComputeAutoIntersections(Polylines::Polygon(tips), found, 0.0));
        ASSERT_EQ(found.size(), 5u);
        const double degrees[] = {36, 108, 180, 252, 324};
        for (std::size_t i = 0; i < 5; ++i)
            ExpectNear(found[i], centre + Polar(inner, degrees[i]), centre.x ? 1e-8 : 1e-12);
    }
}

// Neighbours that share an end don't count, nor do overlaps along a line. In the last case the
// first segment runs through (0.3, 0.1), where two others join, and each of them counts.
TEST(AutoIntersections, WhatCounts) {
    // The last segment passes over (2, 0) at this height, so the height is the gap.
    const auto bridge = [](double height) { return Multiline{{0, 0, 0}, {4, 0, 0}, {2, 2, height}, {2, -2, height}}; };
    const struct {
        const char* Name;
        Multiline Line;
        double Tolerance;
        std::size_t Count;
    } cases[] = {
        {"a square", Polylines::Rectangle(1, 1), 0.1, 0},
        {"within the tolerance", bridge(0.09), 0.1, 1},
        {"boxes meet, segments don't", bridge(0.11), 0.1, 0},
        {"overlap on a line", {{0, 0, 0}, {4, 0, 0}, {3, 0, 0}, {1, 0, 0}}, 0.1, 0},
        {"through a vertex", {{0, 0, 0}, {0.9, 0.3, 0}, {0.3, 1, 0}, {0.3, 0.1, 0}, {0.7, -1, 0}}, 0.0, 2},
    };
    for (const auto& c : cases) {
        std::vector<double> coordinates;
        EXPECT_EQ(ComputeAutoIntersections(c.Line, coordinates, c.Tolerance), c.Count > 0) << c.Name;
        EXPECT_EQ(coordinates.size(), 2 * c.Count) << c.Name;
    }
    // The 7 shows that results are appended. The place (2, 0) is reached after 2, and again after
    // 4, sqrt(8) and 2 more.
    std::vector<double> coordinates{7.0};
    EXPECT_TRUE(ComputeAutoIntersectionsRelative(bridge(0.0), coordinates, 0.01));
    EXPECT_EQ(coordinates, (std::vector{7.0, 2.0, 4.0 + std::sqrt(8.0) + 2.0}));
}

TEST(AutoIntersections, FindsWhatAllPairsFindInTheirOrder) {
    Random random(3);
    std::vector<GPointDouble> p{{}};
    while (p.size() < 2200) p.push_back(p.back() + GVector3{random.Number(-1, 1.5), random.Number(-1, 1), 0});
    std::vector<GPointDouble> expected;
    for (std::size_t i = 0; i + 1 < p.size(); ++i) {
        // Neighbours share a vertex, so j starts at i + 2. The search must keep this order, by i
        // and then j.
        for (std::size_t j = i + 2; j + 1 < p.size(); ++j) {
            if (!Math::Intersection::Int2DExist(p[i], p[i + 1], p[j], p[j + 1], false)) continue;
            Math::Intersection::IntLine2D(expected.emplace_back(), p[i], p[i + 1], p[j], p[j + 1], nullptr, 1);
        }
    }
    ASSERT_GT(expected.size(), 500u);
    std::vector<GPointDouble> found;
    RunOnThreads(8, [&] { ComputeAutoIntersections(Multiline(p), found, 0.0); });
    ASSERT_EQ(found.size(), expected.size());
    for (std::size_t i = 0; i < found.size(); ++i) ExpectNear(found[i], expected[i], 1e-9);
}

TEST(RepairAutoIntersections, CutsTheLoopsThatAreShortEnough) {
    // Loops of length 4 at (9, 0) and of length 8 at (9, -10).
    const Multiline curls{{0, 0, 0},   {10, 0, 0},  {10, 1, 0},  {9, 1, 0},
                          {9, -12, 0}, {7, -12, 0}, {7, -10, 0}, {30, -10, 0}};
    // Meets itself at (0, 0): the two ends, 1 long each, go, and the corners of the loop of 36
    // stay.
    const Multiline tails{{-1, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}, {0, -1, 0}};
    // The crossing at (9, 0) splits this ring of 40 into a loop of 4, which holds the start, and
    // one of 36. With a limit of 0, InOrder still cuts the 4, but SmallestLoopFirst doesn't.
    const Multiline ring = Polylines::Polygon({{10, 1, 0}, {9, 1, 0}, {9, -9, 0}, {0, -9, 0}, {0, 0, 0}, {10, 0, 0}});
    const Multiline cleanRing = Polylines::Rectangle(9, 9, {0, -9, 0});
    const struct {
        const char* Name;
        Multiline Line;
        double Longest;
        RepairAutoIntersectionPolicy Policy;
        unsigned Cuts;
        Multiline Expected;
    } cases[] = {
        {"both", curls, 9, SmallestLoopFirst, 2, {{0, 0, 0}, {9, 0, 0}, {9, -10, 0}, {30, -10, 0}}},
        {"the small one",
         curls,
         5,
         LargestLoopFirst,
         1,
         {{0, 0, 0}, {9, 0, 0}, {9, -12, 0}, {7, -12, 0}, {7, -10, 0}, {30, -10, 0}}},
        {"none", curls, 3, InOrder, 0, curls},
        {"tails", tails, 0, InOrder, 1, {{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}}},
        {"a ring that starts in its loop", ring, 5, LargestLoopFirst, 1, cleanRing},
        {"a quarter of a ring", ring, 0, InOrder, 1, cleanRing},
        {"no limit for the new start", ring, 0, SmallestLoopFirst, 0, ring},
    };
    for (const auto& c : cases) {
        Multiline repaired = c.Line;
        EXPECT_EQ(RepairAutoIntersections(c.Line, repaired, c.Longest, 1e-6, c.Policy), c.Cuts) << c.Name;
        EXPECT_EQ(repaired, c.Expected) << c.Name;
        // Even without a cut the result must not share its points with the input.
        EXPECT_FALSE(repaired.IsShallowCopy(c.Line));
    }
}

// The loop at (0, 0) is 24 long and holds one of 4 at (5, 5). Smallest first cuts the 4 and then
// the remaining 20. The other call makes one cut, at (0, 0), and the inner loop goes with it.
TEST(RepairAutoIntersections, TheLargerLoopTakesTheSmallerOneInsideItAlong) {
    const Multiline line{{-50, 0, 0}, {5, 0, 0}, {5, 6, 0}, {6, 6, 0}, {6, 5, 0}, {0, 5, 0}, {0, -50, 0}};
    Multiline repaired;
    EXPECT_EQ(RepairAutoIntersections(line, repaired, 30, 0.0, SmallestLoopFirst), 2u);
    EXPECT_EQ(RepairAutoIntersectionsRelative(line, repaired, 0.01), 1u);
    EXPECT_EQ(repaired, (Multiline{{-50, 0, 0}, {0, 0, 0}, {0, -50, 0}}));
}

TEST(RepairAutoIntersections, LeavesNoLoopThatIsShortEnough) {
    for (unsigned seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        std::vector<GPointDouble> points;  // around a circle, back and forth
        for (int i = 0; i < 300; ++i) {
            const double radius = random.Number(0.8, 1.0);
            // Steps are 1.2 degrees but shift by up to 3 either way, so the line often runs back
            // over itself.
            points.push_back(Polar(radius, 1.2 * i + random.Number(-3, 3)));
        }
        const Multiline line = seed % 2 ? Polylines::Polygon(points) : Multiline(points);
        for (const auto policy : {InOrder, SmallestLoopFirst, LargestLoopFirst}) {
            const double longest = line.GetLength() / 10;
            Multiline repaired;
            EXPECT_GT(RepairAutoIntersections(line, repaired, longest, 1e-9, policy), 10u);
            std::vector<double> left;
            ComputeAutoIntersections(repaired, left, 1e-9);
            for (std::size_t i = 0; i < left.size(); i += 2) {
                const double loop = left[i + 1] - left[i];
                // On a closed line the rest of the way round is a loop as well, and on an open one
                // it is both ends together. Neither may be within the limit.
                EXPECT_GT(std::min(loop, repaired.GetLength() - loop), longest);
            }
        }
    }
}

TEST(RepairAutoIntersections, TanglesInARowAreRepairedAsAlone) {
    for (unsigned seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        std::vector<GPointDouble> tangle{{-50, 0, 0}, {0, 0, 0}}, row;  // tails keep them apart
        while (tangle.size() < 60) {
            const double aside = random.Number(-1, 1), ahead = random.Number(-1, 2);
            tangle.push_back(tangle.back() + GVector3(ahead, aside, 0));
        }
        tangle.emplace_back(500, 0, 0);
        // A copy spans x from -58 at the least to 500, so copies 1000 apart can't cross.
        for (const double x : {0.0, 1000.0, 2000.0})
            for (const GPointDouble& p : tangle) row.push_back(p + GVector3(x, 0, 0));
        for (const auto policy : {InOrder, SmallestLoopFirst, LargestLoopFirst}) {
            Multiline alone, together;
            const unsigned cuts = RepairAutoIntersections(Multiline(tangle), alone, 9, 1e-9, policy);
            EXPECT_EQ(RepairAutoIntersections(Multiline(row), together, 9, 1e-9, policy), 3 * cuts);
            Multiline expected;
            for (const double x : {0.0, 1000.0, 2000.0})
                for (const GPointDouble& p : alone) expected.InsertBack(p + GVector3(x, 0, 0), 0.0);
            EXPECT_TRUE(Multiline::IsEqual(together, expected, 1e-9));
        }
    }
}

// The limit is 1 squared. At 0.7 the sum is 0.49, so that vertex goes; at 0.8 it is 0.49 + 0.64 =
// 1.13, so this one stays, though it is nearer than 1. Input and output are the same line here.
TEST(SuppressSmallLines, AddsUpTheSquaresSinceTheLastVertexKept) {
    Multiline line{{0, 0, 0}, {0.7, 0, 0}, {0.8, 0, 0}, {5, 0, 0}, {5, 5, 0}, {5, 5.5, 0}, {0, 0, 0}};
    EXPECT_EQ(SuppressSmallLines(line, line, 1.0), 2u);
    EXPECT_EQ(line, (Multiline{{0, 0, 0}, {0.8, 0, 0}, {5, 0, 0}, {5, 5, 0}, {0, 0, 0}}));
}

TEST(AutoIntersections, HardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        if (name == "crosses itself") {
            EXPECT_TRUE(IsAutoIntersecting(line, 0.0));
        }
        Multiline result;
        for (const auto policy : {InOrder, SmallestLoopFirst, LargestLoopFirst}) {
            // At a crossing of a closed line one of the two loops is at most half the length, so
            // this limit admits it.
            const unsigned cuts = RepairAutoIntersections(line, result, line.GetLength() / 2, 1e-6, policy);
            EXPECT_EQ(result.GetPointCount() < line.GetPointCount(), cuts > 0);
            EXPECT_EQ(result.IsEmpty(), line.IsEmpty());
        }
        EXPECT_LE(SuppressSmallLines(line, result, 0.1) + result.GetPointCount(), line.GetPointCount());
    }
}

}  // namespace
}  // namespace kyl::Algo::MultilineToolbox
