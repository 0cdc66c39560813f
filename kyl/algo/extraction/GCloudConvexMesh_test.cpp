/*
 * Meshes clouds along some direction and judges the result mainly by the area that AreaSeen adds
 * up. Since AreaSeen fails for a triangle turned away from the direction or seen edge-on, a sum
 * equal to the area of the hull's outline speaks for a mesh without gaps or overlaps. Hard clouds
 * have no known area, so there the mesh must be sound and, but for some cases, have triangles.
 */
#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing;

double AreaSeen(const GPolyhedron& mesh, const GVector3& direction) {
    double sum = 0.0;
    for (const Triangle* t : mesh.Triangles) {
        const double area = Dot(Cross(t->Corner(1) - t->Corner(0), t->Corner(2) - t->Corner(0)), direction) / 2;
        EXPECT_GT(area, 0.0);
        sum += area;
    }
    return sum;
}

TEST(ConvexMesh, CoversTheOutlineWithFewPoints) {
    Random random;
    const Clouds::Points corners{{-1, -1, 3}, {1, -1, 0}, {1, 1, -2}, {-1, 1, 0}, {40, 0, 0}};
    for (const Matrix3x4& motion : {Matrix3x4(), random.Motion(), random.Motion()}) {
        PointCloud cloud = Clouds::From(random.Points(5000), corners);
        cloud.Convert() *= motion;
        const GVector3 direction = motion * GVector3::ZDir;
        const auto mesh = cloud.Convert().ConvexMesh(direction * 2.0, nullptr);
        ExpectSound(*mesh);
        EXPECT_EQ(EulerNumber(*mesh), 1);
        // The square of side 2 has area 4, and the triangle from its side at x = 1 to the corner
        // at x = 40 has 2 * 39 / 2 = 39.
        EXPECT_NEAR(AreaSeen(*mesh, direction), 4.0 + 39.0, 1e-4);
        EXPECT_LT(mesh->Vertices.size(), 200u);
        const Clouds::Points points = Clouds::PointsOf(cloud);
        for (const GPointDouble& v : VerticesOf(*mesh)) EXPECT_NE(std::ranges::find(points, v), points.end());
    }
}

TEST(ConvexMesh, AnObtuseTriangleIsKept) {
    const PointCloud cloud = Clouds::From({{0, 0, 0}, {10, 0, 0}, {5, 0.125, 0}});
    EXPECT_NEAR(AreaSeen(*cloud.Convert().ConvexMesh(-GVector3::ZDir, nullptr), -GVector3::ZDir), 0.625, 1e-12);
}

TEST(ConvexMesh, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The last direction is null, and has to give a sound mesh too.
        for (const GVector3& direction : {GVector3::ZDir, GVector3(1, 2, 3), GVector3()}) {
            const auto mesh = cloud.Convert().ConvexMesh(direction, nullptr);
            ExpectSound(*mesh);
            if (!c.Is({"on a line"})) c.Succeeds(mesh->Triangles.size() > 0, {"empty", "one point", "all equal"});
        }
    });
}

}  // namespace
}  // namespace kyl::Data::Cloud
