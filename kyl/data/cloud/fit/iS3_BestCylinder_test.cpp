#include "kyl/data/cloud/fit/iS3_BestCylinder.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"

namespace kyl::Data::Cloud {
namespace {

using Testing::ExpectNear;
using Testing::Clouds::From;

TEST(BestCylinderSteps, MeasureACloudAgainstAnAxis) {
    const PointCloud cloud = From({{2, 0, 0}, {0, 4, 5}, {-3, 0, 9}, {0, 0.05, 1}});
    const struct {
        bool rejectsNearAxis, keepsRadius;
        int kept;
        double radius;
    } cases[] = {{true, false, 3, 3.0}, {true, true, 3, 2.5}, {false, false, 4, 9.05 / 4}};
    for (const auto& c : cases) {
        std::vector<GPointDouble> surface, points;
        double squares = 0.0, radius = 0.0;
        int kept = 0;
        iS3_BestCylinder::ComputeCylinderRadius(surface, points, squares, radius, kept, 2.5, cloud.Convert(),
                                                {0, 0, -1}, {0, 0, 7}, c.rejectsNearAxis, c.keepsRadius);
        EXPECT_EQ(kept, c.kept);
        EXPECT_NEAR(radius, c.radius, 1e-6);
        EXPECT_NEAR(squares, 29.0, 0.01);
        ASSERT_EQ(surface.size(), std::size_t(c.kept));
        ExpectNear(surface[1], GPointDouble(0, c.radius, 5), 1e-6);
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
