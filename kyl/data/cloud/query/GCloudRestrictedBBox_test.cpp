#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;

TEST(GCloudRestrictedBBox, RanksAreThoseOfTheSortedCoordinates) {
    std::vector<HardInput::NamedCloud> clouds = HardInput::Clouds();
    clouds.push_back({"moved", Clouds::InCube(5000, 3.0)});
    clouds.back().cloud.Transform(Random(1).Motion(100.0));
    for (const auto& [name, cloud] : clouds) {
        SCOPED_TRACE(name);
        GPointDouble lower, upper;
        EXPECT_EQ(cloud.Convert().GetRestrictedBBox(lower, upper, nullptr), 0);
        if (cloud.IsEmpty() || name == "not finite") continue;

        const auto& octree = *cloud.Convert().GetOctree(true);
        const std::size_t count = octree.Count();
        for (int axis = 0; axis < 3; ++axis) {
            std::vector<double> sorted;
            for (const GPointDouble& p : cloud) sorted.push_back(p[std::size_t(axis)]);
            std::ranges::sort(sorted);
            for (const std::size_t n : {std::size_t(0), count / 7, count / 2, count - 1}) {
                EXPECT_EQ(GCloud::NthComponentAlongAxis(octree, axis, n, false), sorted[n]);
                EXPECT_EQ(GCloud::NthComponentAlongAxis(octree, axis, n, true), sorted[count - 1 - n]);
            }
            EXPECT_FALSE(GCloud::NthComponentAlongAxis(octree, axis, count, true));
        }
    }
}

TEST(GCloudRestrictedBBox, AStrayPointDoesNotStretchIt) {
    // Points at x = 0, 1, 2 ..., and the last one far away. Of 400, two are trimmed at each end; of 1500, 99.
    const struct {
        int Count;
        double Lower, Upper;
    } cases[] = {{150, 0, 1e6}, {400, 0, 397 + 0.2 * 395}, {1500, 0, 1400 + 0.2 * 1301}};
    for (const auto& c : cases) {
        Clouds::Points points;
        for (int i = 0; i + 1 < c.Count; ++i) points.push_back({double(i), 7, double(i % 2)});
        GPointDouble lower, upper;
        ASSERT_EQ(Clouds::From(points, {{1e6, 7, 0}}).Convert().GetRestrictedBBox(lower, upper, nullptr), 0);
        ExpectNear(lower, {c.Lower, 7, 0}, 1e-9);
        ExpectNear(upper, {c.Upper, 7, 1}, 1e-9);
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
