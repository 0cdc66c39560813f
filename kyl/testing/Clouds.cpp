/*
 * Builds small clouds with known contents, hides a part of one by a cut with a polygon, and lists
 * the points again.
 */
#include "kyl/testing/Clouds.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/data/line/Multiline.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

using Data::Cloud::PointCloud;

PointCloud Clouds::From(const Points& points, const Points& more) {
    PointCloud cloud;
    for (const Points* const some : {&points, &more})
        for (const auto& p : *some) cloud.Convert().AddPointSimpleInMemory(Math::Algebra::GPointSimple(p), 0);
    cloud.Convert().UpdateBoundingBox();
    return cloud;
}

PointCloud Clouds::InCube(int count, double reach, unsigned seed) {
    Random random(seed);
    std::uniform_real_distribution<double> next(-reach, reach);
    PointCloud cloud;
    // Braces evaluate from left to right, so a seed gives the same x, y and z each time.
    for (int i = 0; i < count; ++i) cloud.AddPoint({next(random), next(random), next(random)});
    return cloud;
}

unsigned short Clouds::HideBeyond(double x, PointCloud& cloud) {
    using Data::Cloud::GCloud;
    // The polygon reaches from x to 9 and from -9 to 9 in y, so points farther out than that stay
    // visible.
    constexpr double Far = 9.0;
    const Data::Line::Multiline right{{x, -Far, 0}, {Far, -Far, 0}, {Far, Far, 0}, {x, Far, 0}, {x, -Far, 0}};
    unsigned short part = 0;
    cloud.Convert().InitSplitEData(0x00FF0000);
    // Fails the calling test unless the cut takes some points and leaves others, so x must divide
    // the cloud.
    EXPECT_EQ(cloud.Convert().FastBoxClean(right.Convert(), Math::Algebra::GVector3::ZDir, nullptr, nullptr, part,
                                           GCloud::SplitInside, {}, nullptr, nullptr, nullptr, nullptr, nullptr),
              GCloud::BoxCleanResult::SomeInside);
    return part;
}

Clouds::Points Clouds::PointsOf(const PointCloud& cloud) {
    return PointsOf(cloud, [](const auto&) { return true; });
}

}  // namespace kyl::Testing
