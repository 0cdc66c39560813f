/*
 * Checks how points are binned by normal, split by plane and merged into planar groups. The clouds
 * are small, with normals handed out from a short list that repeats. Ids follow the order in which
 * the points are listed, so expected groups can be written as plain ids.
 */
#include "kyl/algo/extraction/shape/PlanarGroups.h"

#include <gtest/gtest.h>

#include <numeric>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace Helpers;
using Ids = std::vector<std::uint64_t>;

PointCloud WithNormals(const Clouds::Points& points, const std::vector<GVector3>& normals) {
    PointCloud cloud = Clouds::From(points);
    std::size_t i = 0;
    for (auto&& normal : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::WriteNormal))
        normal = normals[i++ % normals.size()].Normalized();
    return cloud;
}

TEST(PlanarGroups, BinsByNormal) {
    const PointCloud cloud =
        WithNormals(Clouds::Points(6), {{0, 0, 1}, {0, 0, -1}, {}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}});
    // Point 2 has a null normal and is in no bin; opposite normals, as of points 0 and 1, have
    // separate ones.
    const std::map<std::uint64_t, Ids> expected{{95, {0}}, {5, {1}}, {55, {3}}, {57, {4}}, {52, {5}}};
    EXPECT_EQ(GroupPointIdsByNormalHash(cloud), expected);
    EXPECT_TRUE(GroupPointIdsByNormalHash(Clouds::InCube(10, 1.0)).empty());
    EXPECT_EQ(FindClosestPoint(PointCloud(), {}), ~std::uint64_t(0));
}

TEST(PlanarGroups, AFaceInTwoBinsIsMergedButNotWithAParallelOne) {
    Clouds::Points points;
    for (const double z : {0.0, 0.5}) {
        for (int i = 0; i < 16; ++i) points.emplace_back(i % 4, i / 4, z);
    }
    // The normals alternate, so each face has 8 points of either tilt, and the tilts cancel in its
    // mean normal.
    const PointCloud cloud = WithNormals(points, {{0.001, 0.001, 1}, {-0.001, -0.001, 1}});
    // Ids 0 and 2 lie at z = 0, 30 and 16 at z = 0.5; 99 is past the 32 points and adds no group.
    EXPECT_EQ(SplitPointIdsByPlane(cloud, {30, 0, 2, 16, 99}, 0.1).size(), 2u);

    const auto groups = ExtractPlanarPointIds(cloud, 0.1, 0.1, nullptr);
    ASSERT_EQ(groups.size(), 2u);
    for (const std::uint64_t g : {0, 1}) {
        Ids expected(16);
        std::iota(expected.begin(), expected.end(), 16 * g);
        EXPECT_EQ(groups[g].PointIds, expected);
        ExpectNear(groups[g].Plane.Center, {1.5, 1.5, 0.5 * double(g)});
        ExpectNear(groups[g].Plane.Normal, {0, 0, 1}, 1e-7);
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction
