#include "kyl/algo/extraction/ConvexHull2D.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using ExitCode = ConvexHull2D::ExitCode;

double FarthestOutside(const Multiline& hull, const GVector3& normal, const Clouds::Points& points) {
    double farthest = 0.0;
    for (unsigned i = 0; i + 1 < hull.GetPointCount(); ++i) {
        const GVector3 outwards = Cross(normal, hull[i + 1] - hull[i]).Normalized();
        for (const GPointDouble& p : points) farthest = std::max(farthest, Dot(p - hull[i], outwards));
    }
    return farthest;
}

TEST(ConvexHull2D, RunsClockwiseThroughTheCornersAtTheirHeightsOrOnThePlane) {
    const PointCloud cloud = Clouds::From({{0, 0, 1}, {1, 1, 3}, {0.5, 0.5, 9}, {1, 0, 4}, {0.5, -5e-6, 0}, {0, 1, 2}});
    const Clouds::Points corners{{0, 0, 1}, {0, 1, 2}, {1, 1, 3}, {1, 0, 4}, {0, 0, 1}};
    for (const bool isPlanar : {false, true}) {
        const auto [output, code] = ConvexHull2D::Compute({cloud, {0, 0, 5}, {3, 3, 7}, isPlanar});
        ASSERT_EQ(code, ExitCode::Success);
        ASSERT_EQ(output.ConvexHull.GetPointCount(), 5u);
        for (unsigned i = 0; i < 5; ++i)
            ExpectNear(output.ConvexHull[i], {corners[i].x, corners[i].y, isPlanar ? 7.0 : corners[i].z});
    }
}

TEST(ConvexHull2D, HoldsAllPointsFromAnyDirection) {
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 2000; ++i) cloud.AddPoint(GPointDouble() + random.Direction());
    for (int i = 0; i < 4; ++i) {
        if (i == 2) cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
        const GVector3 normal = random.Direction();
        const Multiline hull = ConvexHull2D::Compute({cloud, normal, {}}).Output.ConvexHull;
        EXPECT_TRUE(hull.IsClosed());
        EXPECT_LE(FarthestOutside(hull, normal, Clouds::PointsOf(cloud)), 1e-5);
    }
}

TEST(ConvexHull2D, PointsOnALineGiveItsEnds) {
    for (const GVector3& along : {GVector3(1, 0, 0), GVector3(1, 1, 0), GVector3(1, -1, 0)}) {
        Clouds::Points points;
        for (const double t : {0.3, 0.0, 0.7, 1.0, 0.4}) points.push_back(GPointDouble(0.1, 0.7, 0) + t * along);
        const Multiline hull = ConvexHull2D::Compute({Clouds::From(points), GVector3::ZDir, {}}).Output.ConvexHull;
        EXPECT_EQ(hull.GetPointCount(), 2u);
        EXPECT_NEAR(hull.GetLength(), along.Length(), 1e-6);
    }
}

TEST(ConvexHull2D, RefusesBadNormals) {
    EXPECT_EQ(ConvexHull2D::Compute({PointCloud(), {}, {}}).ExitCode, ExitCode::InvalidNormal);
    EXPECT_EQ(ConvexHull2D::Compute({Clouds::InCube(9, 1), {0, 0, 1e-60}, {}, true}).ExitCode,
              ExitCode::ProjectionFailed);
    EXPECT_EQ(ConvexHull2D::Compute({Clouds::InCube(9, 1), GVector3::ZDir, {NAN, 0, 0}, true}).ExitCode,
              ExitCode::ProjectionFailed);
}

TEST(ConvexHull2D, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [output, code] = ConvexHull2D::Compute({cloud, GVector3::ZDir, {}});
        if (!c.Succeeds(code == ExitCode::Success, {"empty", "one point"})) return;
        EXPECT_TRUE(IsFinite(output.ConvexHull.Convert()));
        EXPECT_EQ(output.ConvexHull.IsClosed(), !c.Is({"all equal", "on a line"}));
        EXPECT_LE(FarthestOutside(output.ConvexHull, GVector3::ZDir, FinitePointsOf(cloud.Convert())),
                  c.Is({"one at 1e13"}) ? 0.01 : 1e-5);
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
