#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;
using Clouds::Points;
using Clouds::PointsOf;

TEST(ProjectOnPoly, MovesPointsOntoASheet) {
    const Mesh sheet(Shapes::Sheet(4, 4));
    const Points points{{1.25, 2.5, 1}, {2.5, 1.25, -2}, {6, 1.5, 1}, {-1, -2, 3}};
    const GVector3 down(0, 0, -3);
    const GPointDouble eye(1, 2, 2);
    const unsigned both = GCloud::ProjectBothWays, removes = GCloud::ProjectRemovesMisses;
    const std::tuple<const GVector3*, const GPointDouble*, unsigned, Points> cases[] = {
        {nullptr, nullptr, removes, {{1.25, 2.5, 0}, {2.5, 1.25, 0}, {4, 1.5, 0}, {0, 0, 0}}},
        {&down, nullptr, 0, {{1.25, 2.5, 0}, points[1], points[2], points[3]}},
        {&down, nullptr, removes, {{1.25, 2.5, 0}}},
        {&down, nullptr, both | removes, {{1.25, 2.5, 0}, {2.5, 1.25, 0}}},
        {nullptr, &eye, both | removes, {{1.5, 3, 0}, {1.75, 1.625, 0}}},
        {nullptr, &points[3], 0, points},  // from one of them, and past the sheet
    };
    for (const auto& [direction, centre, flags, expected] : cases) {
        PointCloud cloud = Clouds::From(points), result = Clouds::From({{9, 9, 9}});
        EXPECT_EQ(cloud.Convert().ProjectOnPoly(sheet, &result, direction, centre, flags), 0);
        EXPECT_EQ(PointsOf(cloud), points);
        EXPECT_EQ(PointsOf(result), expected);
        EXPECT_EQ(cloud.Convert().ProjectOnPoly(sheet, nullptr, direction, centre, flags), 0);
        EXPECT_EQ(PointsOf(cloud), expected);
        EXPECT_EQ(cloud.Convert().GetUpperPoint().z, std::ranges::max(expected, {}, &GPointDouble::z).z);
    }
}

TEST(ProjectOnPoly, AnEmptyMeshOrTwoKindsOfRayChangeNothing) {
    const Points points{{1, 1, 1}, {2, 2, 2}};
    PointCloud cloud = Clouds::From(points);
    EXPECT_EQ(cloud.Convert().ProjectOnPoly(Mesh(), nullptr, &GVector3::ZDir, nullptr, GCloud::ProjectRemovesMisses),
              0);
    EXPECT_EQ(cloud.Convert().ProjectOnPoly(Mesh(Shapes::Sheet(4, 4)), nullptr, &GVector3::ZDir, &points[0], 0), 1);
    EXPECT_EQ(PointsOf(cloud), points);
}

TEST(ProjectOnPoly, HardClouds) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const Mesh ball(Shapes::Globe(80, 0.7 * c.size, c.origin));
        const GPointDouble centre = c.At(0.01, 0.02, 0.03);
        for (const GPointDouble* from : {&centre, static_cast<const GPointDouble*>(nullptr)}) {
            PointCloud result;
            cloud.Convert().ProjectOnPoly(ball, &result, nullptr, from, GCloud::ProjectBothWays);
            EXPECT_EQ(result.GetPointCount(), cloud.GetPointCount());
            if (c.Is({"one at 1e13"})) continue;
            EXPECT_LT(FarthestFrom(ball, FinitePointsOf(result.Convert())), 1e-4 * c.size);
        }
    });
}

TEST(ProjectOnPoly, HardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        if (mesh.IsEmpty()) return;
        for (const GVector3* direction : {&GVector3::ZDir, static_cast<const GVector3*>(nullptr)}) {
            PointCloud cloud;
            for (const GPointDouble& p : Clouds::InCube(50, 1.0)) cloud.AddPoint(c.At(p.x, p.y, p.z));
            cloud.Convert().ProjectOnPoly(mesh, nullptr, direction, nullptr, GCloud::ProjectRemovesMisses);
            EXPECT_LT(FarthestFrom(mesh, PointsOf(cloud)), 1e-4 * c.size);
        }
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
