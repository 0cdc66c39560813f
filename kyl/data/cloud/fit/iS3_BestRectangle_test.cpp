#include "kyl/data/cloud/fit/iS3_BestRectangle.h"

#include <gtest/gtest.h>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"

namespace kyl::Data::Cloud {
namespace {

using Testing::ExpectNear;
using Testing::Clouds::From;

// The points lie around a rectangle of 10 x 6, which is measured as one of 8 x 4.
TEST(BestRectangleSteps, MeasureACloudAgainstARectangle) {
    const GPointDouble centre(1, 2, 3);
    const PointCloud cloud = From({centre + GVector3(5, 1, 0), centre + GVector3(-5, 0, 0), centre + GVector3(0, 3, 0),
                                   centre + GVector3(1, -3, 0), centre + GVector3(-2, 3, 0)});
    double lengthSum = 0.0, widthSum = 0.0, squares = 0.0;
    unsigned lengthCount = 0, widthCount = 0;
    iS3_BestRectangle::ComputeDimension(cloud.Convert(), centre, GVector3::ZDir, GVector3::XDir, 8, 4, lengthSum,
                                        lengthCount, widthSum, widthCount, squares);
    EXPECT_EQ(lengthCount, 2u);
    EXPECT_NEAR(2.0 * lengthSum / lengthCount, 10.0, 1e-6);
    EXPECT_EQ(widthCount, 3u);
    EXPECT_NEAR(2.0 * widthSum / widthCount, 6.0, 1e-6);
    EXPECT_NEAR(squares, 5.0, 1e-5);
    EXPECT_NEAR(iS3_BestRectangle::ComputeExtentAlongLine(cloud.Convert(), centre, {2, 0, 0}), 10.0, 1e-6);

    GMultiLine outline;
    iS3_BestRectangle::BuildOutline(centre, GVector3::ZDir, GVector3::XDir, 8, 4, outline);
    ASSERT_EQ(outline.GetPointCount(), 5u);
    ExpectNear(outline.GetPoint(0), centre + GVector3(4, -2, 0), 1e-9);
    ExpectNear(outline.GetPoint(1), centre + GVector3(-4, -2, 0), 1e-9);
    std::vector<GPointDouble> feet, points;
    iS3_BestRectangle::ComputeElastic(cloud.Convert(), outline, feet, points);
    ASSERT_EQ(feet.size(), 5u);
    for (std::size_t i = 0; i < feet.size(); ++i) EXPECT_NEAR((feet[i] - points[i]).Length(), 1.0, 1e-6) << i;
    ExpectNear(feet[0], centre + GVector3(4, 1, 0), 1e-6);
}

}  // namespace
}  // namespace kyl::Data::Cloud
