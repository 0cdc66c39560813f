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
Data::Cloud::PointCloud From(const Points& points, const Points& more = {});

// Scattered through the cube that reaches so far from the origin.
Data::Cloud::PointCloud InCube(int count, double reach, unsigned seed = 1);

// Hides those of a cloud near the origin that lie beyond an x, and gives the number of their part.
unsigned short HideBeyond(double x, Data::Cloud::PointCloud& cloud);

// In their order.
template <class Condition>
Points PointsOf(const Data::Cloud::PointCloud& cloud, const Condition& isWanted) {
    Points points;
    for (const auto& p : cloud)
        if (isWanted(p)) points.push_back(p);
    return points;
}
Points PointsOf(const Data::Cloud::PointCloud& cloud);

}  // namespace kyl::Testing::Clouds
