/*
 * Tests the cloud measures on data whose answers follow from geometry: a flat square grid, a
 * sphere with a known number of points, and strays at extreme distances. Box counts are compared
 * with a plain loop over the points. Normals are checked for their sign, for the widening search
 * and for its failure, and inspection values for plain numbers as well as for one stored beside a
 * colour.
 */
#include "kyl/data/cloud/query/CloudToolbox.h"

#include <gtest/gtest.h>

#include <limits>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::CloudToolbox {
namespace {

using Data::Cloud::CloudRange;
using Data::Primitive::ColorValue;
namespace Component = Data::Cloud::Component;

PointCloud Floor(double spacing) { return Testing::Clouds::From(Testing::Grid(64, 64, 1, spacing)); }

TEST(CloudToolbox, MeanDistanceIsTheSpacing) {
    for (const double spacing : {0.001, 1.0, 30.0})
        EXPECT_NEAR(ComputeMeanDistance(Floor(spacing)), spacing, 0.05 * spacing);
    for (const double noise : {0.0, 0.2}) {  // of the spacing
        // The root of 4 pi / 12000, the area that falls to one point.
        constexpr double Spacing = 0.0324;   // 12,000 points on 4 pi
        const PointCloud sphere = Testing::Clouds::From(Testing::SurfacePoints::Sphere(12000, 1.0, noise * Spacing));
        EXPECT_NEAR(ComputeMeanDistance(sphere), Spacing, 0.05 * Spacing) << noise;
        // Doubles each point in its place. That must not halve the area per point, so the same
        // spacing is expected.
        PointCloud twice = sphere.Clone();
        twice.AddCloud(sphere);
        EXPECT_NEAR(ComputeMeanDistance(twice), Spacing, 0.07 * Spacing) << noise;
    }
    PointCloud cloud;
    EXPECT_EQ(ComputeMeanDistance(cloud), 1.0);
    cloud.AddPoint({5.0, 5.0, 5.0});
    EXPECT_EQ(ComputeMeanDistance(cloud), 1.0);
}

TEST(CloudToolbox, StraysHardlyChangeTheMeanDistance) {
    const auto with = [](double far, int count) {
        PointCloud cloud;
        for (const GPointDouble& p : Testing::SurfacePoints::Sphere(12000, 1.0)) cloud.AddPoint(p);
        for (int i = 0; i < count; ++i) cloud.AddPoint({0.3, 0.1, far});
        cloud.Convert().GetOctree(true);  // with larger leaves, if it takes the cloud for a long one
        return ComputeMeanDistance(cloud);
    };
    const double clean = with(0.0, 0);
    // The distances go up to where their squares overflow, as for 1e301, and on to infinity. The
    // 3000 strays share one place and make up a fifth of the cloud.
    for (const double far : {1e3, 1e6, 1e13, 1e37, 1e301, std::numeric_limits<double>::infinity()})
        for (const int count : {1, 3000}) EXPECT_NEAR(with(far, count) / clean, 1.0, 0.2) << count << " at " << far;
}

TEST(CloudToolbox, CountsPointsInABox) {
    const PointCloud grid = Floor(1.0);
    Testing::Random random(1);
    // Steps of a half from -3 to 66.5, so boxes also reach past the grid, which runs from 0 to 63.
    const auto next = [&] { return double(random() % 140) / 2.0 - 3.0; };  // half of them on lines of the grid
    for (int i = 0; i < 200; ++i) {
        GBBox box;
        const double x = next(), y = next(), toX = next(), toY = next();
        box.Init({x, y, -1.0}, {toX, toY, 1.0});
        // The random corners come in no order, so the expected count uses the sorted ones. Height
        // needs no check, as the boxes span -1 to 1 around the flat grid.
        const auto [low, high] = box.GetLowerAndUpperPoints();
        std::uint32_t expected = 0;
        for (const GPointDouble& p : grid) expected += low.x < p.x && p.x < high.x && low.y < p.y && p.y < high.y;
        EXPECT_EQ(ComputeNumberOfPointsInBBox(grid, box), expected);
    }
    EXPECT_EQ(ComputeNumberOfPointsInBBox(PointCloud(), GBBox({0.0, 0.0, 0.0}, {1.0, 1.0, 1.0})), 0u);
}

TEST(CloudToolbox, AverageScanningDirection) {
    PointCloud cloud = Floor(1.0);
    EXPECT_EQ(GetAverageScanningDirection(cloud), GVector3());
    // Seen from the points, the sideways parts cancel out in pairs, and the mean points straight
    // up.
    cloud.Convert().SetScanningPosition({31.5, 31.5, 50.0});  // above the centre
    EXPECT_LT((GetAverageScanningDirection(cloud) - GVector3(0.0, 0.0, 1.0)).Length(), 1e-9);
}

TEST(CloudToolbox, ClonesViewTheSamePoints) {
    const PointCloud cloud = Floor(1.0);
    EXPECT_FALSE(AreClonedCloud(cloud, cloud));
    EXPECT_TRUE(AreClonedCloud(cloud, cloud.Clone()));
    // Equal coordinates aren't enough: this second grid has blocks of its own.
    EXPECT_FALSE(AreClonedCloud(cloud, Floor(1.0)));
}

TEST(CloudToolbox, NormalOfAPoint) {
    // On a spacing of 1, a radius of 0.5 finds just the point itself. Three times that, 1.5,
    // reaches the diagonal neighbours at 1.41 and gives 9 points, enough for a normal. A radius of
    // 0.1 grows to 0.9 at most and never meets a neighbour, so the result is 1.
    const struct {
        const char* name;
        double scannerHeight;  // 0: no scanner
        double radius;
        int result;
        double z;
    } cases[] = {
        {"no scanner", 0.0, 3.0, 0, 1.0},      {"scanner above", 5.0, 3.0, 0, 1.0},
        {"scanner below", -5.0, 3.0, 0, -1.0}, {"too few neighbours at first", 0.0, 0.5, 0, 1.0},
        {"no neighbour", 0.0, 0.1, 1, 0.0},
    };
    for (const auto& [name, scannerHeight, radius, result, z] : cases) {
        SCOPED_TRACE(name);
        PointCloud cloud = Floor(1.0);
        if (scannerHeight != 0.0) cloud.Convert().SetScanningPosition({31.5, 31.5, scannerHeight});
        const auto& octree = *cloud.Convert().GetOctree(true);
        // Index 2080 is 32 * 64 + 32, a point near the middle, with neighbours all around even at
        // the widest radius.
        const Data::Cloud::PointInfo point =
            *CloudRange(std::as_const(cloud), 2080, 2081, Component::CloudPointInfo()).begin();
        Partition::Selection::SelPrcNormalComputation neighbours(radius, cloud.GetPoint(2080), 128, nullptr);
        // Starts as null, so the expected z of 0 in the failing case shows that it was left alone.
        GVector3 normal;
        EXPECT_EQ(ComputePointNormalWithCachedOctree(neighbours, point, normal, octree), result);
        EXPECT_NEAR(normal.z, z, 1e-6);
    }
}

TEST(CloudToolbox, ReversesInspectionValues) {
    PointCloud cloud = Floor(1.0);
    cloud.Convert().SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    float next = -1.0f;
    for (ColorValue& value : CloudRange(cloud, Component::WriteUntypedColor())) value.SetValueFloat(next += 0.5f);
    auto& first = *CloudRange(cloud, Component::WriteUntypedColor()).begin();
    cloud.Convert().SetValMin(-10.0f);
    cloud.Convert().SetValMax(30.0f);
    // Makes the first value a colour, with -10 beside it as the lowest step of the range.
    // Reversed, it has to be 10, the top of -30 to 10, and the colour has to survive.
    first.SetRGB(std::uint8_t(1), std::uint8_t(2), std::uint8_t(3));
    first.SetCompressedValue(-10.0f, -10.0f, 30.0f);

    ReverseCloudInspection(cloud);
    EXPECT_FLOAT_EQ(first.GetValue(-30.0f, 10.0f), 10.0f);
    std::uint8_t red = 0, green = 0, blue = 0;
    first.GetRGB(red, green, blue);
    EXPECT_EQ(blue, 3);
    // The first value was -0.5 before it became a colour. Counting goes on from there, so the
    // point at index 1 is compared with 0.
    next = -0.5f;
    const CloudRange others(std::as_const(cloud), 1, cloud.GetPointCount(), Component::ReadUntypedColor());
    for (const ColorValue& value : others) {
        EXPECT_EQ(value.GetValueFloat(), -(next += 0.5f));
    }
}

}  // namespace
}  // namespace kyl::Algo::CloudToolbox
