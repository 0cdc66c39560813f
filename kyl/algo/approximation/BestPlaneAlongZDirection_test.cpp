/*
 * Checks the fitted plane against one worked out by hand, and checks which point sets give no
 * plane. Both are done near the origin and in map coordinates, where rounding weighs more.
 */
#include "kyl/algo/approximation/BestPlaneAlongZDirection.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"

namespace kyl {
namespace {

using namespace Testing;

Data::Feature::FPlane Fit(const std::vector<GPointDouble>& points) {
    return BestPlaneAlongZDirection::GetPlane({points.data(), points.size()});
}

TEST(BestPlaneAlongZDirection, MinimisesHeightsAlsoInMapCoordinates) {
    for (const GPointDouble& o : {GPointDouble(), HardInput::MapOrigin}) {
        std::vector<GPointDouble> points;  // of z = 2x - y + 5, twisted by 1 either way
        // The twist x * y is +1 or -1 at the corners and cancels in the sums with x, with y and
        // alone, so it leaves the best plane as it was.
        for (const double x : {-1.0, 1.0})
            for (const double y : {-1.0, 1.0}) points.push_back(o + GVector3(x, y, 2 * x - y + 5 + x * y));
        const Data::Feature::FPlane plane = Fit(points);
        ExpectNear(plane.Normal, GVector3(-2, 1, 1).Normalized());
        // The centre is where the plane meets x = y = 0, so slopes 2 and -1 are carried back over
        // the whole offset o, along with their rounding errors.
        ExpectNear(plane.Center, {0, 0, o.z + 5 - 2 * o.x + o.y}, 1e-8);
    }
}

TEST(BestPlaneAlongZDirection, PointsOverALineGiveNone) {
    for (const int count : {0, 1, 2, 3, 1000}) {
        for (const GPointDouble& o : {GPointDouble(), HardInput::MapOrigin}) {
            std::vector<GPointDouble> points;
            // Seen from above these lie on one line, though their heights vary: they span an
            // upright plane, which z = a x + b y + c can't express.
            for (int i = 0; i < count; ++i) points.push_back(o + GVector3(0.1 * i, 0.7 * i, i % 3));
            EXPECT_FALSE(Fit(points).IsInitialized()) << count;
        }
    }
    for (const auto& [name, points] : HardInput::PointSets()) {
        if (name == "on a line" || name == "all equal" || name == "not finite") {
            EXPECT_FALSE(Fit(points).IsInitialized()) << name;
        }
        // The bound on the determinant is relative to the squared trace, so size alone doesn't
        // make a set fail.
        if (name == "tiny" || name == "huge" || name == "duplicates") {
            EXPECT_TRUE(Fit(points).IsInitialized()) << name;
        }
    }
}

}  // namespace
}  // namespace kyl
