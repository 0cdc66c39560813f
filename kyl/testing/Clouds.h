// Small clouds from points, and back.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Testing::Clouds {

using Points = std::vector<Math::Algebra::GPointDouble>;

// In the frame of the world: what a float can hold stays exact.
inline Data::Cloud::PointCloud From(const Points& points, const Points& more = {}) {
    Data::Cloud::PointCloud cloud;
    for (const Points* const some : {&points, &more})
        for (const auto& p : *some) cloud.Convert().AddPointSimpleInMemory(Math::Algebra::GPointSimple(p), 0);
    cloud.Convert().UpdateBoundingBox();
    return cloud;
}

// Scattered through the cube that reaches so far from the origin.
inline Data::Cloud::PointCloud InCube(int count, double reach, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> next(-reach, reach);
    Data::Cloud::PointCloud cloud;
    for (int i = 0; i < count; ++i) cloud.AddPoint({next(random), next(random), next(random)});
    return cloud;
}

// Hides those of a cloud near the origin that lie beyond an x, and gives the number of their part.
inline unsigned short HideBeyond(double x, Data::Cloud::PointCloud& cloud) {
    using Data::Cloud::GCloud;
    constexpr double Far = 9.0;
    const Data::Line::Multiline right{{x, -Far, 0}, {Far, -Far, 0}, {Far, Far, 0}, {x, Far, 0}, {x, -Far, 0}};
    unsigned short part = 0;
    cloud.Convert().InitSplitEData(0x00FF0000);
    EXPECT_EQ(cloud.Convert().FastBoxClean(right.Convert(), Math::Algebra::GVector3::ZDir, nullptr, nullptr, part,
                                           GCloud::SplitInside, {}, nullptr, nullptr, nullptr, nullptr, nullptr),
              GCloud::BoxCleanResult::SomeInside);
    return part;
}

// In their order.
template <class Condition>
Points PointsOf(const Data::Cloud::PointCloud& cloud, const Condition& isWanted) {
    Points points;
    for (const auto& p : cloud)
        if (isWanted(p)) points.push_back(p);
    return points;
}
inline Points PointsOf(const Data::Cloud::PointCloud& cloud) {
    return PointsOf(cloud, [](const auto&) { return true; });
}

}  // namespace kyl::Testing::Clouds
