#include "kyl/algo/reconstruction/constraint/DirectionMeshContour.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = DirectionMeshContour::ExitCode;

Mesh MeshOf(const DirectionMeshContour::Input& input, ExitCode expected = ExitCode::Success) {
    Mesh mesh;
    DirectionMeshContour::InOut inOut{&mesh};
    EXPECT_EQ(DirectionMeshContour::Compute(input, inOut), expected);
    ExpectSound(mesh);
    return mesh;
}

TEST(DirectionMeshContour, FillsAConcaveOutlineInAnyPlane) {
    Random random;
    for (const Matrix3x4& motion : {Matrix3x4(), random.Motion(), random.Motion()}) {
        Multiline star = Polylines::Star(9, 3.0, 1.0);
        const double area = Polylines::AreaFromAbove(star);
        star.Transform(motion);
        const Mesh mesh = MeshOf({.Contours = {star}, .Direction = motion * GVector3::ZDir});
        EXPECT_NEAR(mesh.Convert().GetSurface(), area, 1e-9);
        EXPECT_EQ(CountFreeEdges(mesh), 18u);
    }
}

TEST(DirectionMeshContour, TakesThePointsInsideThatStandOut) {
    const PointCloud cloud = Clouds::From({{1, 1.5, 1}, {9, 1, 1}});
    for (const auto& [tolerance, vertices] : {std::pair(0.0, 5u), {2.0, 4u}})
        EXPECT_EQ(MeshOf({cloud, {Polylines::Rectangle(4, 4)}, GVector3::ZDir, tolerance}).GetVertexCount(), vertices);
}

TEST(DirectionMeshContour, OpenLinesBoundNothing) {
    PointCloud terrain;
    for (int i = 0; i < 121; ++i) terrain.AddPoint(GPointDouble(i % 11, i / 11, 0));
    const Multiline kerb{{1, 2.3, 0}, {9, 4.2, 0}}, other{{1, 4.3, 0}, {9, 7.2, 0}}, across{{0, 2.3, 0}, {10, 8.1, 0}};
    for (const std::vector<Multiline>& lines : {std::vector{kerb}, {kerb, other}, {across}})
        EXPECT_NEAR(MeshOf({terrain, lines, GVector3::ZDir}).ComputeSurface(), 100.0, 1e-9);
}

TEST(DirectionMeshContour, NeedsSomethingToMesh) { EXPECT_TRUE(MeshOf({}, ExitCode::NothingToMesh).IsEmpty()); }

TEST(DirectionMeshContour, ContoursSideBySideAreIslands) {
    using Testing::Polylines::Rectangle;
    const Multiline small = Rectangle(2, 2), large = Rectangle(3, 3, {5, 0, 0});
    const std::pair<std::vector<Multiline>, double> cases[] = {
        {{small, large}, 13.0},
        {{small, large, Rectangle(1, 1, {6, 1, 0})}, 12.0},  // with a lake
        {{small, large, Rectangle(1, 4, {11, -1, 0})}, 17.0},
    };
    for (const auto& [contours, area] : cases) {
        Mesh mesh;
        DirectionMeshContour::InOut inOut{&mesh};
        EXPECT_EQ(DirectionMeshContour::Compute({.Contours = contours}, inOut),
                  DirectionMeshContour::ExitCode::Success);
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-9);
    }
}

TEST(DirectionMeshContour, HardInput) {
    OnHardLines([](Multiline& line, const HardCase&) { MeshOf({.Contours = {line}}); });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
