/*
 * Optimises a rough sketch of three cables and compares the chain with the true corners, then runs
 * on hard clouds, where the ends only have to stay finite.
 */
#include "kyl/algo/extraction/line/LineSectionOptimisation.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"
#include "kyl/testing/Cables.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;

TEST(LineSectionOptimisation, PullsASketchOntoItsPointsAndLeavesFrozenLines) {
    const GPointDouble at = HardInput::MapOrigin;
    const auto place = [&](double x, double y) { return at + GVector3(x, y, 0); };
    const PointCloud cloud =
        Cables({{place(2, 0), place(0, 0)}, {place(0, 0), place(0, 2)}, {place(0, 2), place(2, 2)}});
    // The sketch is off by up to 0.02, less than the 0.05 radius of the cylinders during the
    // search, so these still reach the points.
    const Multiline sketch{place(2, 0.015), place(0.02, -0.02), place(-0.02, 2.01), place(2, 2.01)};
    LineSectionOptimisation chain(LineSection(cloud, sketch, 0.05), 1.0), again = chain;
    // The list is sorted and freed of duplicates, and the random numbers start from the same seed,
    // so both chains must agree exactly.
    chain.Optimise(cloud, {1, 0, 1});
    again.Optimise(cloud, {0, 1});

    Multiline result;
    chain.toMultiline(result);
    ASSERT_EQ(result.GetPointCount(), 4u);
    // The cost measures distances from an endless line and doesn't place the free end along it, so
    // only y is checked.
    EXPECT_NEAR(result[0].y, at.y, 0.003);
    ExpectNear(result[1], place(0, 0), 0.005);
    ExpectNear(result[2], place(0, 2.01), 0.005);
    // Segment 2 is not listed and keeps its line at y = 2.01, though its points lie at 2; the
    // corner may only slide along it.
    EXPECT_NEAR(result[2].y, at.y + 2.01, 1e-6);
    ExpectNear(chain.Segments[1].Start, chain.Segments[0].End, 0.0);
    ExpectNear(again.Segments[1].Start, chain.Segments[1].Start, 0.0);
    // Doubled for the search and halved after it: 0.05 x 2 x 0.5.
    EXPECT_EQ(chain.Segments[0].Width, 0.05);
    EXPECT_GT(chain.Segments[1].Cloud.GetPointCount(), 395u);
}

TEST(LineSectionOptimisation, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const Multiline sketch{c.At(-1, 0, 0), c.At(0, 1, 0), c.At(1, 0, 0)};
        LineSectionOptimisation chain(LineSection(cloud, sketch, 0.01 * c.size), 1.0);
        chain.Optimise(cloud, {0, 1});
        // A move is kept only if its cost compares as lower, which a NaN never does, so such a
        // move is undone.
        for (const LineSegmentation& segment : chain.Segments)
            EXPECT_TRUE(IsFinite(segment.Start) && IsFinite(segment.End));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
