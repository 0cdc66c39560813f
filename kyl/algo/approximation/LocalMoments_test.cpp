/*
 * Compares the moments within a radius of 1 with sums over all points taken one by one, for
 * queries from the dense middle of a flat cloud out to a place with no points near.
 */
#include "kyl/algo/approximation/LocalMoments_internal.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation::Details {
namespace {

// Much denser around the origin, as near a scanner, and far from that of the world.
TEST(LocalMoments, AreThoseOfAllPointsWithinTheRadius) {
    const GPointDouble scanner(4e5, 5e6, 100.0);
    Testing::Random random(1);
    PointCloud cloud;
    for (int i = 0; i < 6000; ++i) {
        // The distances run from 0.1 to 10, with about as many points below 1 as above. So the
        // middle has enough neighbors for the cells, while at 9 a few are listed.
        const double reach = std::pow(10.0, random.Number(-1.0, 1.0)), angle = random.Number(0.0, 6.28);
        cloud.AddPoint(scanner + GVector3(reach * std::cos(angle), reach * std::sin(angle), random.Number(0.0, 0.01)));
    }

    const LocalMoments moments(cloud);
    for (const double reach : {0.0, 0.3, 3.0, 9.0, 30.0}) {
        const GPointDouble query = scanner + GVector3(reach, 0.0, 0.0);
        CovarianceAccumulator expected;
        expected.Reference = query;
        for (std::size_t i = 0; i < cloud.GetPointCount(); ++i)
            if ((cloud.GetPoint(i) - query).SquareLength() < 1.0) expected.Add(cloud.GetPoint(i), 1.0);
        const CovarianceAccumulator found = moments.Within(query, 1.0);
        ASSERT_EQ(found.TotalWeight, expected.TotalWeight);
        // At 30 the ball is empty, since the cloud ends at 10.
        if (expected.TotalWeight == 0.0) continue;
        const auto scatter = found.GetScatterMatrix(), expectedScatter = expected.GetScatterMatrix();
        for (std::size_t k = 0; k < scatter.size(); ++k)
            EXPECT_NEAR(scatter[k], expectedScatter[k], 1e-6 * expected.TotalWeight);
    }
}

}  // namespace
}  // namespace kyl::Algo::Approximation::Details
