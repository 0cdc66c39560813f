/*
 * Checks a box search for the closest point against the search of the cloud's own octree, place by
 * place. Four clouds go through one loop: a flat grid full of ties, a rough sheet, a single point
 * and none at all. The boxes are built once for a cloud and then asked 500 times. Both searches
 * must agree on whether there is a point, and on which.
 */
#include "kyl/algo/extraction/pseudoconvexhull/PointBoxes_internal.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Extraction::Details {
namespace {

// On a grid, places amid its squares have four closest points, and above its middle the octree's cells are cut.
TEST(PointBoxes, FindTheClosestPointThatTheOctreeFinds) {
    Testing::Random random;
    Testing::Clouds::Points grid, rough;
    for (int i = 0; i < 100; ++i)
        for (int j = 0; j < 30; ++j) grid.push_back({double(i), double(j), 0.0});
    for (int i = 0; i < 3000; ++i) rough.push_back({random.Number(0, 100), random.Number(0, 30), random.Gaussian(0.1)});
    for (const auto& points : {grid, rough, Testing::Clouds::Points{{1, 2, 3}}, Testing::Clouds::Points{}}) {
        SCOPED_TRACE(points.size());
        const PointCloud cloud = Testing::Clouds::From(points);
        const PointBoxes boxes(cloud.Convert().GetOctree(true));
        for (int i = 0; i < 500; ++i) {
            // Heights go 0, 1, 10, 100, 1000 in turn: i = 7 gives 10^(2 - 1) = 10.
            const double height = i % 5 == 0 ? 0.0 : std::pow(10.0, i % 5 - 1);
            // Half steps are exact in binary, so the ties over the grid are not broken by
            // rounding.
            const GPointDouble place{0.5 * double(random.Index(240)) - 10.0, 0.5 * double(random.Index(80)) - 5.0,
                                     height};
            GPointDouble expected;
            const bool isFound = Data::Cloud::ClosestPointOf(cloud.Convert(), place, expected) == 0;
            const auto found = boxes.FindClosest(place);
            ASSERT_EQ(found.has_value(), isFound);
            if (isFound) {
                // Positions are compared, not distances: among tied points the same one must come
                // back.
                ASSERT_EQ((*found - expected).MaxAbs(), 0.0) << i;
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction::Details
