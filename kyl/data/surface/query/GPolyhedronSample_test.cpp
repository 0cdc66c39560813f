#include <gtest/gtest.h>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Cloud;
namespace Shapes = Testing::Shapes;

std::vector<GPointDouble> SamplesOf(const GPolyhedron& mesh, double step, int options = 0, unsigned most = 0) {
    PointCloud cloud;
    mesh.Sample(step, cloud.Convert(), options, most, nullptr);
    std::vector<GPointDouble> points;
    for (const GPointDouble& p : std::as_const(cloud)) points.push_back(p);
    return points;
}

TEST(GPolyhedronSample, WithoutAStepGivesEachPlaceOfAVertexOnce) {
    const GPolyhedron apart =
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {3, 4, 5}});
    EXPECT_EQ(SamplesOf(apart, 0.0).size(), 4u);
    EXPECT_TRUE(SamplesOf(apart, 0.0, GPolyhedron::SampleWithoutVertices).empty());
    EXPECT_TRUE(SamplesOf(GPolyhedron(), 0.1).empty());
    EXPECT_TRUE(SamplesOf(apart, 0.0, 0, 5).empty());  // more vertices than allowed
    EXPECT_EQ(SamplesOf(apart, 0.0, 0, 6).size(), 4u);
}

TEST(GPolyhedronSample, GivesNothingOfADeletedPart) {
    Mesh mesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 0, 0}, {6, 0, 0}, {5, 1, 0}}, {0, 1, 2, 3, 4, 5});
    mesh.DeleteTriangles({1});
    for (const GPointDouble& p : SamplesOf(mesh.Convert(), 0.3)) EXPECT_LT(p.x, 2.0);
    EXPECT_EQ(SamplesOf(mesh.Convert(), 0.0).size(), 3u);
    EXPECT_EQ(SamplesOf(mesh.Convert(), 0.0, 0, 3).size(), 3u);  // nor does it count against a limit
}

TEST(GPolyhedronSample, CoversASurfaceFarFromTheOrigin) {
    const GPointDouble corner(4e5, 5e6, 100);
    const GPolyhedron cube = Shapes::Cube(2.0, corner);
    const std::vector<GPointDouble> points = SamplesOf(cube, 0.2);
    EXPECT_EQ(SamplesOf(cube, -0.2).size(), points.size());
    const auto countNear = [&](const GPointDouble& p, double distance) {
        return std::ranges::count_if(points, [&](const GPointDouble& q) { return (q - p).Length() < distance; });
    };
    for (const GPointDouble& p : points) {
        EXPECT_NEAR((p - corner - GVector3(1, 1, 1)).MaxAbs(), 1.0, 1e-6);
        EXPECT_EQ(countNear(p, 1e-3), 1);
    }
    for (double u = 0.0; u < 2.0; u += 0.13) {
        for (double v = 0.0; v < 2.0; v += 0.13) EXPECT_GT(countNear(corner + GVector3(u, 2, v), 0.2), 0);
    }
}

TEST(GPolyhedronSample, ThinsOutToALimit) {
    const GPolyhedron cube = Shapes::Cube(2.0, {10, 10, 10});
    for (const int options : {0, int(GPolyhedron::SampleWithoutVertices)}) {
        const std::vector<GPointDouble> points = SamplesOf(cube, 0.1, options, 1000);
        EXPECT_LE(points.size(), 1000u);
        EXPECT_GT(points.size(), 500u);
        for (const GPointDouble& p : points) EXPECT_NEAR((p - GPointDouble(11, 11, 11)).MaxAbs(), 1.0, 1e-6);
    }
    EXPECT_EQ(SamplesOf(cube, 0.1, 0, 429496730).size(), SamplesOf(cube, 0.1).size());  // tenfold: beyond 32 bits
}

TEST(GPolyhedronSample, ALimitLeavesNoPartOut) {
    for (const GPolyhedron& mesh : {Shapes::Cube(2.0, {-1, -1, -1}), Shapes::Sphere(4)}) {
        const std::vector<GPointDouble> points = SamplesOf(mesh, 1e-6, GPolyhedron::SampleWithoutVertices, 100);
        EXPECT_LE(points.size(), 100u);
        for (const GVector3& axis : {GVector3::XDir, GVector3::YDir, GVector3::ZDir}) {
            for (const GVector3& side : {axis, -axis})
                EXPECT_GE(std::ranges::count_if(points, [&](auto& p) { return Dot(GVector3(p), side) > 0.7; }), 5);
        }
    }
}

TEST(GPolyhedronSample, AddsToWhatTheCloudHolds) {
    PointCloud cloud;
    cloud.AddPoint({1, 2, 3});
    Shapes::Cube(1.0, {50, 0, 0}).Sample(0.0, cloud.Convert(), 0, 0, nullptr);
    ASSERT_EQ(cloud.GetPointCount(), 9u);
    EXPECT_LT((cloud.GetPoint(0) - GPointDouble(1, 2, 3)).Length(), 1e-5);
    EXPECT_NEAR(cloud.ComputeCentroid().x, (1 + 8 * 50.5) / 9, 1e-5);
}

TEST(GPolyhedronSample, NormalsAreThoseOfVerticesAndTriangles) {
    PointCloud cloud;
    Shapes::Cube(2.0, {-1, -1, -1}).Sample(0.3, cloud.Convert(), GPolyhedron::SampleWithNormals, 0, nullptr);
    std::size_t i = 0;
    using Normals = Component::ReadExtraData<ExtraData::CloudScanDirExtraData>;
    for (const auto& [p, normal] : CloudRange(std::as_const(cloud), Component::Coordinate(), Normals())) {
        if (i++ < 8) {
            EXPECT_GT(Dot(normal, GVector3(p).Normalized()), 0.9);
        } else {
            EXPECT_NEAR(Dot(normal, GVector3(p)), 1.0, 1e-6);
            EXPECT_NEAR(normal.MaxAbs(), 1.0, 1e-12);
        }
    }
    EXPECT_GT(i, 100u);
}

TEST(GPolyhedronSample, FollowsNormalsWhenTheyAreGivenOrOnRequest) {
    GPolyhedron ball = Shapes::Sphere(2);
    const auto bulges = [&](int options) {
        return std::ranges::all_of(SamplesOf(ball, 0.1, options), [](auto& p) { return GVector3(p).Length() > 0.995; });
    };
    ball.UpdateCompressedNormal(6);
    EXPECT_FALSE(bulges(0));
    EXPECT_TRUE(bulges(GPolyhedron::SampleSmooth));
    for (Primitive::MeshVertex* v : ball.Vertices) v->SetCompressedNormal(GVector3(v->Position), 0);
    EXPECT_TRUE(bulges(0));
    EXPECT_FALSE(bulges(GPolyhedron::SampleFlat | GPolyhedron::SampleSmooth));
}

}  // namespace
}  // namespace kyl::Data::Surface
