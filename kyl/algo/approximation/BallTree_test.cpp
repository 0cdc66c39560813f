/*
 * Compares the balls of the tree with sums made by asking every point for every other. The cloud
 * is built so that balls range from nearly empty to thousands of points, and lies at large
 * coordinates, where sums about a distant reference would lose digits.
 */
#include "kyl/algo/approximation/BallTree_internal.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation::Details {
namespace {

// Much denser around the origin, as near a scanner, and far from that of the world.
TEST(BallTree, GivesTheMomentsOfAllPointsWithinTheRadius) {
    const GPointDouble scanner(4e5, 5e6, 100.0);
    Testing::Random random(1);
    PointCloud cloud;
    for (int i = 0; i < 6000; ++i) {
        // The exponent is even between -1 and 1, so about half of the points lie within 1 of the
        // scanner and the rest thin out up to 10.
        const double reach = std::pow(10.0, random.Number(-1.0, 1.0)), angle = random.Number(0.0, 6.28);
        cloud.AddPoint(scanner + GVector3(reach * std::cos(angle), reach * std::sin(angle), random.Number(0.0, 0.01)));
    }
    std::vector<GPointDouble> points;
    for (std::size_t i = 0; i < cloud.GetPointCount(); ++i) points.push_back(cloud.GetPoint(i));

    std::vector<CovarianceAccumulator> found(points.size());
    // Visits come from several threads, but each writes only the element of its own point.
    BallTree(cloud).ForEachBall(1.0, [&](const auto& p, const auto& ball) { found[p.Index] = ball; });
    for (std::size_t i = 0; i < points.size(); i += 20) {
        CovarianceAccumulator expected;
        expected.Reference = points[i];
        for (const GPointDouble& p : points)
            if ((p - points[i]).SquareLength() < 1.0) expected.Add(p, 1.0);
        // Each weight is 1, so the totals are whole numbers and must agree exactly.
        ASSERT_EQ(found[i].TotalWeight, expected.TotalWeight);
        const auto scatter = found[i].GetScatterMatrix(), expectedScatter = expected.GetScatterMatrix();
        for (std::size_t k = 0; k < scatter.size(); ++k)
            ASSERT_NEAR(scatter[k], expectedScatter[k], 1e-9 * expected.TotalWeight);
    }
}

}  // namespace
}  // namespace kyl::Algo::Approximation::Details
