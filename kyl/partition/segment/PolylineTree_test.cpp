/*
 * Compares what a PolylineTree answers with a look at each segment along random walks, and its
 * winding numbers with those that follow from the shape of a five-pointed star.
 */
#include "kyl/partition/segment/PolylineTree.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/math/geometry/Distance.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Segment {
namespace {

TEST(PolylineTree, AnswersAsALookAtEachSegmentDoes) {
    Testing::Random random;
    // By SegmentRun::LeafSize, the 4 segments between 5 points still fit in one leaf, while the 5
    // between 6 points are the first to be halved.
    for (const std::size_t count : {2, 5, 6, 301}) {
        std::vector<GPointDouble> points{{}};
        while (points.size() < count) points.push_back(points.back() + random.Vector());
        const PolylineTree tree(points);
        for (int n = 0; n < 100; ++n) {
            const GPointDouble start = points[random.Index(count)], p = start + random.Vector();
            std::vector<double> squares;
            for (std::size_t i = 1; i < count; ++i)
                squares.push_back(Math::Distance::SquareDistPtLine3D(p, points[i - 1], points[i]));
            EXPECT_NEAR(tree.FindNearest(p)->SquareDistance, std::ranges::min(squares), 1e-12);
            const auto first = tree.FindFirstNearer(p, 0.5);
            EXPECT_EQ(first ? first->Segment : count - 1,
                      std::size_t(std::ranges::find_if(squares, [](double s) { return s < 0.5; }) - squares.begin()));
        }
    }
}

TEST(PolylineTree, CountsTheTurnsOfAPentagram) {
    std::vector<GPointDouble> points;
    // Each step turns by 144 degrees, so the five steps make 720 degrees, which is two turns; i %
    // 5 brings the last point back over the first.
    for (int i = 0; i <= 5; ++i)
        points.emplace_back(std::cos(i % 5 * 0.8 * std::numbers::pi), std::sin(i % 5 * 0.8 * std::numbers::pi), i);
    const PolylineTree tree(points);
    EXPECT_EQ(tree.WindingNumber({0, 0, 0}), 2);  // all three are level with a tip
    EXPECT_EQ(tree.WindingNumber({0.8, 0, 0}), 1);
    EXPECT_EQ(tree.WindingNumber({-2, 0, 0}), 0);
}

}  // namespace
}  // namespace kyl::Partition::Segment
