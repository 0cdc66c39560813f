#include "kyl/algo/reconstruction/cloud/Mesh3D.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <tuple>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/cloud/SurfaceSides_internal.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/GaugeJudge.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = Mesh3D::ExitCode;
using SurfacePoints::Points;
using Testing::EulerNumber;
using Testing::Grid;

PointCloud CloudOf(const Points& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud;
}

// How many points lie farther from the mesh than that.
int CountFarther(const Points& points, const GPolyhedron& mesh, double distance) {
    Data::Primitive::TriangleSearchOctree search(mesh, nullptr);
    int count = 0;
    for (const GPointDouble& p : points) {
        int where = 0;
        double squareDistance = 0.0;
        count += !search.GetTriangle(p, 0.0, where, squareDistance, distance, nullptr, -2.0);
    }
    return count;
}

Mesh MeshOf(const Points& points, double spacing, double deviation = 0.0, double smoothing = 0.0) {
    Mesh3D::Input input{CloudOf(points)};
    input.MiniAverageDist = spacing;
    input.DeviationError = deviation;
    input.SmoothingDistanceFactor = smoothing;
    const auto [output, exitCode] = Mesh3D::Compute(input);
    EXPECT_EQ(exitCode, ExitCode::Success);
    return output.Mesh;
}

auto MeshSmoothly(const Points& points) {
    return Mesh3D::Compute({.CloudOfPoints = CloudOf(points), .NoiseOption = ENoiseOption::Smooth});
}

void ExpectOneSolid(const Mesh& mesh, int eulerNumber) {
    Testing::ExpectSolid(mesh, eulerNumber);
    EXPECT_EQ(mesh.Convert().GetNumberOfPieces(true), 1);
    EXPECT_EQ(mesh.IsManifold(), Mesh::ExitCodeManifold::Manifold);  // without crossings or unused vertices
}

// bench/meshing.cpp does the same with many more points.
class Mesh3DOfShape : public testing::TestWithParam<std::tuple<std::size_t, bool>> {
protected:
    const SurfacePoints::Shape& shape = SurfacePoints::SmoothShapes[std::get<0>(GetParam())];
    Points Scatter(int count, double noise) const {
        return std::get<1>(GetParam()) ? shape.ScatterUnevenly(count, noise) : shape.scatter(count, noise);
    }
};
INSTANTIATE_TEST_SUITE_P(EvenAndUneven, Mesh3DOfShape,
                         testing::Combine(testing::Range<std::size_t>(0, 3), testing::Bool()));

TEST_P(Mesh3DOfShape, TakesEveryPoint) {
    const Points points = Scatter(5000, 0.0);
    const Mesh mesh = MeshOf(points, 0.0);
    ExpectOneSolid(mesh, shape.eulerNumber);
    EXPECT_EQ(mesh.GetVertexCount(), points.size());
}

TEST_P(Mesh3DOfShape, KeepsTheDeviation) {
    constexpr double deviation = 0.01;
    const Points points = Scatter(10000, 0.0);
    for (const double spacing : {0.0, -1.5}) {
        SCOPED_TRACE(spacing);
        const Mesh mesh = MeshOf(points, spacing, deviation);
        ExpectOneSolid(mesh, shape.eulerNumber);
        EXPECT_LE(CountFarther(points, mesh.Convert(), deviation), 10);
        EXPECT_LT(mesh.GetVertexCount(), 7500u);
    }
}

TEST_P(Mesh3DOfShape, SmoothsNoise) {
    constexpr double noise = 0.1;
    const Points points = Scatter(30000, noise);
    double errors[2] = {};
    for (const bool smooths : {false, true}) {
        const Mesh mesh = MeshOf(points, 0.6, 0.0, smooths ? 2.0 : 0.0);
        if (smooths) ExpectOneSolid(mesh, shape.eulerNumber);
        for (const auto* v : mesh.Convert().Vertices) errors[smooths] += std::pow(shape.height(v->Position), 2);
        errors[smooths] = std::sqrt(errors[smooths] / double(mesh.GetVertexCount()));
    }
    EXPECT_GT(errors[0], 0.5 * noise);
    EXPECT_LT(errors[1], 0.3 * noise);
}

// 100 for each square unit.
Points NoisyBalls(const std::vector<double>& radii, double noise) {
    Points points;
    for (const double radius : radii)
        for (const GPointDouble& p : SurfacePoints::Sphere(int(400.0 * std::numbers::pi * radius * radius), radius))
            points.push_back(p);
    Random random(1);
    for (GPointDouble& p : points)
        p += GVector3{random.Gaussian(noise), random.Gaussian(noise), random.Gaussian(noise)};
    return points;
}

double DeviationFromBalls(const Mesh& mesh, const std::vector<double>& radii) {
    double squares = 0.0;
    for (const auto* v : mesh.Convert().Vertices) {
        const double radius = GVector3(v->Position).Length();
        double nearest = HUGE_VAL;
        for (const double each : radii) nearest = std::min(nearest, std::abs(radius - each));
        squares += nearest * nearest;
    }
    return std::sqrt(squares / double(mesh.GetVertexCount()));
}

// A hollow ball, whose wall is four point distances thick.
const std::vector<double> HollowBall{3.0, 2.6};

// Nothing is said about the noise.
TEST(Mesh3D, NoisyWallsBecomeSmoothByThemselves) {
    constexpr double noise = 0.03;
    const Points points = NoisyBalls(HollowBall, noise);
    const auto [output, exitCode] = Mesh3D::Compute({.CloudOfPoints = CloudOf(points)});
    ASSERT_EQ(exitCode, ExitCode::Success);
    EXPECT_NEAR(output.SmoothedNoise, noise, 0.1 * noise);
    EXPECT_EQ(output.Mesh.Convert().GetNumberOfPieces(true), 2);
    EXPECT_EQ(CountFreeEdges(output.Mesh), 0u);
    EXPECT_LT(DeviationFromBalls(output.Mesh, HollowBall), 0.35 * noise);
}

// The wall is twice as thick as its points lie apart. Around it is a ball without one.
TEST(Mesh3D, NoisyThinWallsKeepBothSides) {
    constexpr double noise = 0.015;
    const std::vector<double> radii{2.4, 1.3, 1.1};
    const auto [output, exitCode] = Mesh3D::Compute({.CloudOfPoints = CloudOf(NoisyBalls(radii, noise))});
    ASSERT_EQ(exitCode, ExitCode::Success);
    ASSERT_GT(output.SmoothedNoise, 0.0);
    EXPECT_EQ(output.Mesh.Convert().GetNumberOfPieces(true), 3);
    EXPECT_EQ(CountFreeEdges(output.Mesh), 0u);
    EXPECT_LT(DeviationFromBalls(output.Mesh, radii), 0.5 * noise);
}

// Rings around a ball, on which points lie so dense that a point and its neighbours are mostly on the same one. The
// noise goes all ways, or only along the scanner's beam. Of 50,000 triangles, a handful may be missing, cross or lie
// apart.
TEST(Mesh3D, NoisyScansInDenseRowsMakeOneSolid) {
    constexpr double radius = 10.0, apart = 0.5, noise = 0.05;
    for (const auto& [denser, isAlongBeam] : {std::pair(5.0, false), {10.0, false}, {20.0, false}, {20.0, true}}) {
        SCOPED_TRACE(testing::Message() << denser << ' ' << isAlongBeam);
        Random random(1);
        Points points;
        const int ringCount = int(std::numbers::pi * radius / apart);
        for (int ring = 0; ring < ringCount; ++ring) {
            const double fromPole = (ring + 0.5) * std::numbers::pi / ringCount;
            const int count = int(2.0 * std::numbers::pi * radius * std::sin(fromPole) * denser / apart);
            for (int i = 0; i < count; ++i) {
                const double angle = 2.0 * std::numbers::pi * i / count;
                const GVector3 beam(std::sin(fromPole) * std::cos(angle), std::sin(fromPole) * std::sin(angle),
                                    std::cos(fromPole));
                const GVector3 off{random.Gaussian(noise), random.Gaussian(noise), random.Gaussian(noise)};
                points.push_back(GPointDouble() + radius * beam + (isAlongBeam ? off.x * beam : off));
            }
        }
        const Mesh mesh = MeshOf(points, 0.0);
        ExpectSound(mesh);
        EXPECT_LT(CountFreeEdges(mesh), 12u);
        EXPECT_LE(mesh.Convert().GetNumberOfPieces(true), 2);
        EXPECT_LT(DeviationFromBalls(mesh, {radius}), 0.6 * noise);
    }
}

// One point in fifty lies two to three and a half point distances off.
TEST(Mesh3D, StraysBesideNoisyWallsJoinThem) {
    Points points = NoisyBalls(HollowBall, 0.03);
    Random random(2);
    for (std::size_t i = 0; i < points.size(); i += 50) {
        const GVector3 fromCenter(points[i]);
        points[i] += fromCenter * (random.Number(0.2, 0.35) / fromCenter.Length());
    }
    EXPECT_LT(CountFreeEdges(MeshOf(points, 0.0)), 18u);  // of one small hole, if any
}

// Without settings, a mesh goes through the points as long as it stays whole.
TEST(Mesh3D, OnlyNoiseThatTearsIsSmoothed) {
    constexpr double distance = 0.1;
    for (const auto& [noise, isSmoothed] : {std::pair(0.05, false), {0.1, false}, {0.2, true}}) {
        SCOPED_TRACE(noise);
        const Points points = NoisyBalls({3.0}, noise * distance);
        const Mesh mesh = MeshOf(points, 0.0);
        ExpectOneSolid(mesh, 2);
        EXPECT_EQ(CountFarther(points, mesh.Convert(), 0.1 * noise * distance) > int(points.size() / 10), isSmoothed);
    }
    Points rows;  // ten times as dense along each as they lie apart
    Random random(1);
    for (int i = 0; i < 12000; ++i)
        rows.push_back({0.1 * (i % 400) + random.Number(-0.02, 0.02), std::floor(i / 400.0), random.Gaussian(0.01)});
    EXPECT_GT(MeshOf(rows, 0.0).GetVertexCount(), 0.99 * double(rows.size()));
}

// Bumps a spacing and a half wide, with slight noise.
TEST(Mesh3D, TheSmoothingDistanceIsObeyed) {
    constexpr double width = 1.2, apart = 12.0;
    const auto heightAt = [&](const GPointDouble& p) {
        const GVector3 off(std::remainder(p.x, apart), std::remainder(p.y, apart), 0.0);
        return 0.6 * std::exp(-off.SquareLength() / (2.0 * width * width));
    };
    Random random(1);
    Points points = Grid(80, 80);
    for (GPointDouble& p : points) {
        p += random.Vector(-0.3, 0.3);
        p.z = heightAt(p) + random.Gaussian(0.1);
    }
    double former = 1.05;
    for (const double factor : {1.0, 3.0, 6.0}) {
        double is = 0.0, was = 0.0;
        const Mesh mesh = MeshOf(points, 2.0, 0.0, factor);
        for (const auto* v : mesh.GetVertices())
            if (const double height = heightAt(v->Position); height > 0.4) is += v->Position.z, was += height;
        EXPECT_LT(is / was, former) << factor;
        former = 0.7 * is / was;
    }
}

// Ridges that are scanned twenty times as densely at one end. At the other, the same noise is slight, and edges count.
TEST(Mesh3D, NoisyUnevenScansKeepTheirEdges) {
    constexpr double noise = 0.006;
    const auto heightAt = [](double y) { return std::abs(std::remainder(y, 1.0)); };
    Random random(3);
    Points points;
    while (points.size() < 10000) {
        const double x = random.Number(0.0, 4.0), y = random.Number(0.0, 3.0);
        if (random.Number(0.0, 1.0) > std::pow(20.0, -x / 4.0)) continue;
        points.emplace_back(x, y, heightAt(y) + random.Gaussian(noise));
    }
    const auto [output, exitCode] = MeshSmoothly(points);
    ASSERT_EQ(exitCode, ExitCode::Success);
    ASSERT_GT(output.SmoothedNoise, 0.0);
    double squares = 0.0, count = 0.0;
    for (const auto* v : output.Mesh.Convert().Vertices) {
        if (v->Position.x < 3.0) continue;
        squares += std::pow(v->Position.z - heightAt(v->Position.y), 2);
        ++count;
    }
    EXPECT_LT(std::sqrt(squares / count), 1.5 * noise);
}

// As an instrument that stands still measures them.
TEST(Mesh3D, RepeatedPointsChangeNothing) {
    const Points ball = SurfacePoints::Sphere(1500, 10.0, 0.2);
    Points repeated;
    for (int i = 0; i < 10; ++i) repeated.insert(repeated.end(), ball.begin(), ball.end());
    for (const double spacing : {0.0, 1.0}) {
        Mesh3D::Input input{.CloudOfPoints = CloudOf(ball)};
        input.MiniAverageDist = spacing;
        input.NoiseOption = ENoiseOption::Smooth;
        const auto once = Mesh3D::Compute(input);
        input.CloudOfPoints = CloudOf(repeated);
        const auto often = Mesh3D::Compute(input);
        ASSERT_GT(once.Output.SmoothedNoise, 0.0);
        EXPECT_NEAR(often.Output.SmoothedNoise, once.Output.SmoothedNoise, 1e-5);
        const Points corners = CornersOf(often.Output.Mesh), expected = CornersOf(once.Output.Mesh);
        ASSERT_EQ(corners.size(), expected.size());
        for (std::size_t i = 0; i < corners.size(); ++i) ExpectNear(corners[i], expected[i], 1e-5);
    }
}

// Noise of a tenth of the distance between points makes flat sides rough, and smoothing must not round their edges.
TEST(Mesh3D, SlightNoiseGoesAndEdgesStay) {
    constexpr double distance = 0.05;
    const auto heightAt = [](double y) { return std::abs(std::remainder(y, 2.0)); };
    for (const double noise : {0.07 * distance, 0.1 * distance}) {
        SCOPED_TRACE(noise);
        Random random(3);
        Points points;
        while (points.size() < 4.0 * 4.0 * std::numbers::sqrt2 / (distance * distance)) {
            const double y = random.Number(0.0, 4.0);
            points.push_back({random.Number(0.0, 4.0), y, heightAt(y) + std::numbers::sqrt2 * random.Gaussian(noise)});
        }
        const auto [output, exitCode] = MeshSmoothly(points);
        ASSERT_EQ(exitCode, ExitCode::Success);
        double squares[2] = {}, counts[2] = {};
        for (const auto* v : output.Mesh.Convert().Vertices) {
            const double fromEdge = std::abs(std::remainder(v->Position.y, 1.0));
            const bool isAtEdge = fromEdge < distance;
            if (!isAtEdge && fromEdge < 4.0 * distance) continue;
            squares[isAtEdge] += 0.5 * std::pow(v->Position.z - heightAt(v->Position.y), 2);
            ++counts[isAtEdge];
        }
        EXPECT_LT(std::sqrt(squares[0] / counts[0]), 0.5 * noise);
        EXPECT_LT(std::sqrt(squares[1] / counts[1]), noise);
    }
}

// Ripples as high as noise, and hardly longer than the points can show: scattered, and in rows and columns.
TEST(Mesh3D, FineTextureIsNoNoise) {
    constexpr int side = 60;
    for (const auto& [isScattered, waveLength, height] :
         {std::tuple(true, 4.0, 0.2), {false, 4.0, 0.2}, {false, 3.7, 0.3}}) {
        const double wave = waveLength / (2.0 * std::numbers::pi);
        SCOPED_TRACE(testing::Message() << isScattered << ' ' << height);
        const auto heightAt = [&](double x, double y) { return height * std::sin(x / wave) * std::cos(y / wave); };
        Random random(1);
        Points points;
        for (int i = 0; i < side * side; ++i) {
            const double x = isScattered ? random.Number(0.0, side) : i % side + random.Gaussian(0.01);
            const double y = isScattered ? random.Number(0.0, side) : i / side + random.Gaussian(0.01);
            points.emplace_back(x, y, heightAt(x, y));
        }
        const auto [output, exitCode] = Mesh3D::Compute({.CloudOfPoints = CloudOf(points)});
        ASSERT_EQ(exitCode, ExitCode::Success);
        EXPECT_EQ(output.SmoothedNoise, 0.0);
        for (const auto* v : output.Mesh.Convert().Vertices)
            ASSERT_NEAR(v->Position.z, heightAt(v->Position.x, v->Position.y), 1e-4);
    }
}

// Points at a border have neighbours on one side only, and lie no farther apart for that.
TEST(Mesh3D, SlightNoiseGoesAlsoAtBorders) {
    constexpr int side = 100;
    constexpr double noise = 0.115;
    Random random(3);
    Points points;
    for (int i = 0; i < side * side; ++i) points.emplace_back(i % side, i / side, random.Gaussian(noise));
    const auto [output, exitCode] = MeshSmoothly(points);
    ASSERT_EQ(exitCode, ExitCode::Success);
    ASSERT_GT(output.SmoothedNoise, 0.0);
    double squares = 0.0, count = 0.0;
    for (const auto* v : output.Mesh.Convert().Vertices) {
        if (!v->TriUsing->IsOnFreeBorder()) continue;
        squares += v->Position.z * v->Position.z;
        ++count;
    }
    EXPECT_LT(std::sqrt(squares / count), 0.6 * noise);
}

// What looks like noise and isn't: bends that the points show only coarsely, and walls thinner than their distance.
TEST(Mesh3D, CleanCloudsStayAsTheyAre) {
    Points plate = Grid(40, 40);
    for (const GPointDouble& p : Grid(40, 40)) plate.emplace_back(p.x + 0.4, p.y + 0.3, 0.5);
    const std::pair<const char*, Points> clouds[] = {{"thin ring", SurfacePoints::Torus(1200, 10.0, 1.5)},
                                                     {"plate", plate}};
    for (const auto& [name, points] : clouds) {
        SCOPED_TRACE(name);
        EXPECT_EQ(Mesh3D::Compute({.CloudOfPoints = CloudOf(points)}).Output.SmoothedNoise, 0.0);
    }
}

TEST(Mesh3D, MapCoordinates) {
    const Points points = SurfacePoints::Sphere(5000, 10.0, 0.0, {2'600'000, 5'648'000, 400});
    for (const double spacing : {0.0, 0.8, -0.8}) {
        SCOPED_TRACE(spacing);
        const Mesh mesh = MeshOf(points, spacing, spacing == 0.0 ? 0.0 : 0.05);
        ExpectOneSolid(mesh, 2);
        if (spacing <= 0.0) {
            EXPECT_LE(CountFarther(points, mesh.Convert(), 0.05), 5);
        }
    }
    const Points pearl = SurfacePoints::Sphere(5000, 0.002, 0.0, {2'600'000, 5'648'000, 400});
    EXPECT_EQ(MeshOf(pearl, 0.0).GetTriangleCount(), 9996u);
}

TEST(Mesh3D, AsksForNoUnit) {
    ExpectSameInAnyUnit(Shapes::Torus(6.0, 2.0, 30, 16), [](const Mesh& torus, double unit) {
        Mesh3D::Input input{CloudOf(VerticesOf(torus))};
        input.MiniAverageDist = 1.5 * unit;
        return CornersOf(Mesh3D::Compute(input).Output.Mesh);
    });
}

TEST(Mesh3D, AStrayCostsASmallCloudNoPoints) {
    Points points = SurfacePoints::Sphere(2000, 0.001);
    points.emplace_back(100.0, 0.0, 0.0);
    EXPECT_EQ(MeshOf(points, 0.0).GetTriangleCount(), 3996u);
}

TEST(Mesh3D, SmallClouds) {
    for (const double spacing : {0.0, 1.5, -2.0})
        ExpectSameWhenSmall(Shapes::Torus(3.0, 1.0, 30, 16), [&](const Mesh& torus, double unit) {
            Mesh3D::Input input{CloudOf(VerticesOf(torus))};
            // Only a box that is computed again, as that of an enlarged cloud, is rounded as the points are.
            for (Data::Cloud::GCloudSubset* const subset : input.CloudOfPoints.Convert().GetSubsets())
                subset->SetMatrix(Matrix3x4(subset->GetMatrix()), true);
            input.MiniAverageDist = 0.5 * spacing * unit;
            input.DeviationError = 0.02 * std::abs(spacing) * unit;
            input.OutputListOfPoly = spacing < 0.0;
            const Mesh3D::Output output = Mesh3D::Compute(input).Output;
            return CornersOf(input.OutputListOfPoly ? output.ListOfMeshes.at(0) : output.Mesh);
        });
}

// Points that are offered from both sides of the mesh fold it, and flips must undo the folds.
TEST(Mesh3D, DeviationBelowTheNoise) {
    const Points points = SurfacePoints::Sphere(10000, 10.0, 0.1);
    const Mesh mesh = MeshOf(points, -0.6, 0.08);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_EQ(EulerNumber(mesh.Convert()), 2);
    EXPECT_LE(CountFarther(points, mesh.Convert(), 0.08), 50);
}

// Two scans of a bowl that don't quite agree, and stray points: the refinement is tempted inside and at the border.
TEST(Mesh3D, RefinementDoesNotCutTheMesh) {
    Points points = SurfacePoints::Sphere(4000, 10.0, 0.05);
    for (const Points& more : {SurfacePoints::Sphere(3000, 10.5, 0.05), SurfacePoints::Sphere(1000, 10.0, 1.0)})
        points.insert(points.end(), more.begin(), more.end());
    std::erase_if(points, [](const GPointDouble& p) { return p.z > 3.0; });
    Mesh3D::Input input{CloudOf(points)};
    input.MiniAverageDist = -1.5;
    input.DeviationError = 0.1;
    input.StopFillingIfIntersection = true;
    const Mesh handle = Mesh3D::Compute(input).Output.Mesh;
    const GPolyhedron& mesh = handle.Convert();
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.IsManifold(nullptr), GPolyhedron::ExitCodeManifold::Manifold);
    EXPECT_LE(CountFarther(points, mesh, 0.1), int(points.size() / 25));
}

// All points of a wall lie within the deviation of its first three.
TEST(Mesh3D, FlatWalls) {
    const Points box = SurfacePoints::Box(10000), wall = Grid(100, 100, 1, 0.2);
    const Mesh boxMesh = MeshOf(box, 0.0, 0.02);
    ExpectOneSolid(boxMesh, 2);
    EXPECT_LE(CountFarther(box, boxMesh.Convert(), 0.02), 10);
    EXPECT_NEAR(MeshOf(wall, 0.0, 0.01).ComputeSurface(), 19.8 * 19.8, 1.5);  // some triangles miss along the rim
    EXPECT_GT(MeshOf(wall, 0.5, 0.01).ComputeSurface(), 0.85 * 19.8 * 19.8);
}

// Few points of a flat wall become vertices, but as many as triangles of that size need.
TEST(Mesh3D, FlatWallsOfSmallTriangles) {
    for (const double longest : {2.5, 3.0, 4.0}) {
        Mesh3D::Input input{CloudOf(SurfacePoints::Box(20000))};
        input.MiniAverageDist = 1.0;
        input.DeviationError = 0.2;
        input.SizeTriHole = longest;
        SCOPED_TRACE(longest);
        ExpectOneSolid(Mesh3D::Compute(input).Output.Mesh, 2);
    }
}

// The cells of the cloud limit the first triangles of a piece. Here they are so small that no or few vertices start
// one.
TEST(Mesh3D, GridsWiderThanTheCells) {
    Points points = Grid(41, 41, 41, 0.5);
    std::erase_if(points, [](const GPointDouble& p) { return (p - GPointDouble(10, 10, 10)).MaxAbs() < 10.0; });
    for (const auto& [spacing, deviation] : {std::pair{0.7, 0.0}, {-1.0, 0.02}}) {
        SCOPED_TRACE(spacing);
        const Mesh mesh = MeshOf(points, spacing, deviation);
        EXPECT_EQ(mesh.CountPieces(true), 1u);
        EXPECT_NEAR(mesh.ComputeSurface(), 2400.0, 150.0);
    }
}

TEST(Mesh3D, StrangeClouds) {
    Points doubled = SurfacePoints::Sphere(1000), withNaN = doubled;
    doubled.insert(doubled.end(), doubled.begin(), doubled.begin() + 500);
    withNaN[17].y = std::numeric_limits<double>::quiet_NaN();
    withNaN[500].x = std::numeric_limits<double>::infinity();
    const struct {
        const char* name;
        Points points;
        ExitCode exitCode;
    } cases[] = {
        {"no point", {}, ExitCode::NotEnoughPoints},
        {"four points", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, ExitCode::NotEnoughPoints},
        {"five points", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 1}}, ExitCode::Success},
        {"in one spot", Points(20, {1, 2, 3}), ExitCode::EmptyResult},
        {"on a line", Grid(50, 1, 1), ExitCode::EmptyResult},
        {"on a plane", Grid(30, 20, 1), ExitCode::Success},
        {"a block", Grid(9, 8, 7), ExitCode::Success},
        {"duplicates", doubled, ExitCode::Success},
        {"not a number", withNaN, ExitCode::Success},
        {"no number at all", Points(20, withNaN[17]), ExitCode::EmptyResult},
    };
    for (const auto& [name, points, expected] : cases) {
        const PointCloud cloud = CloudOf(points);
        for (const auto& [spacing, deviation] : {std::pair{0.0, 0.0}, {1.5, 0.0}, {0.0, 0.1}, {-1.5, 0.1}}) {
            SCOPED_TRACE(testing::Message() << name << ", spacing " << spacing << ", deviation " << deviation);
            Mesh3D::Input input{cloud};
            input.MiniAverageDist = spacing;
            input.DeviationError = deviation;
            input.SmoothingDistanceFactor = 2.0;
            const auto [output, exitCode] = Mesh3D::Compute(input);
            EXPECT_NE(exitCode, ExitCode::UnexpectedError);
            if (spacing == 0.0 && deviation == 0.0) {
                EXPECT_EQ(exitCode, expected);
            }
            EXPECT_EQ(output.Mesh.IsEmpty(), exitCode != ExitCode::Success);
            EXPECT_EQ(output.Mesh.Convert().GetBrokenInvariant(), "");
        }
    }
}

// As sampled from a CAD model.
Points GriddedBox(int nx, int ny, int nz, double step) {
    Points points = Grid(nx + 1, ny + 1, nz + 1);
    std::erase_if(points, [&](const GPointDouble& p) { return int(p.x) % nx && int(p.y) % ny && int(p.z) % nz; });
    for (GPointDouble& p : points) p = p * step;
    return points;
}

TEST(Mesh3D, GriddedBoxesAreClosed) {
    const struct {
        int nx, ny, nz;
        double spacing, deviation;  // in cells
    } cases[] = {{2, 2, 2, 0, 0},         {5, 5, 5, 0, 0},          {7, 7, 7, 0, 0},        {12, 12, 12, 0, 0},
                 {9, 12, 1, 0, 0},        {8, 8, 8, 0, 0.016},      {11, 11, 11, 0, 0.022}, {15, 15, 15, -2, 0.03},
                 {14, 14, 14, -2, 0.028}, {23, 23, 23, -1.5, 0.115}};
    for (const auto& [nx, ny, nz, spacing, deviation] : cases) {
        SCOPED_TRACE(testing::Message() << nx << " cells, deviation " << deviation);
        const double step = 1.0 / nx;
        const Mesh mesh = MeshOf(GriddedBox(nx, ny, nz, step), spacing * step, deviation * step);
        ExpectOneSolid(mesh, 2);
        EXPECT_NEAR(mesh.ComputeVolume() / (ny * nz * step * step), 1.0, nx > 2 ? 0.05 : 0.2);
    }
}

// Noise and rounding spread the points of a flat side over two or three levels, which passed for thin walls. Scans that
// were turned afterwards, as for registration, no longer have equal coordinates.
TEST(Mesh3D, BoxesOfRoundedPointsAreClosed) {
    const double size[] = {36.0, 26.0, 14.0};
    for (const auto& [noise, step, angle] : {std::tuple(0.02, 0.06, 0.0),
                                             {0.02, 0.1, 0.0},
                                             {0.06, 0.12, 0.0},
                                             {0.06, 0.15, 0.0},
                                             {0.06, 0.2, 0.0},
                                             {0.06, 0.28, 0.0},
                                             {0.02, 0.06, 1.0},
                                             {0.02, 0.1, 1.0},
                                             {0.06, 0.15, 1.0},
                                             {0.06, 0.28, 1.0}}) {
        SCOPED_TRACE(testing::Message() << noise << ' ' << step << ' ' << angle);
        Matrix3x3 turn;
        turn.InitRot({1.0, 2.0, 3.0}, angle, 0);
        Random random(1);
        Points points;
        for (int axis = 0; axis < 3; ++axis) {
            const int b = (axis + 1) % 3, c = (axis + 2) % 3;
            for (double u = 0.5; u < size[b]; ++u)
                for (double v = 0.5; v < size[c]; ++v)
                    for (const double side : {0.0, size[axis]}) {
                        GPointDouble p;
                        p[axis] = side + 0.4 + random.Gaussian(noise);
                        p[b] = u + random.Number(-0.2, 0.2), p[c] = v + random.Number(-0.2, 0.2);
                        for (int k = 0; k < 3; ++k) p[k] = std::round(p[k] / step) * step;
                        points.push_back(turn * p);
                    }
        }
        ExpectSolid(MeshOf(points, 0.0));
    }
}

// Without triangles across the corners of its bore.
TEST(Mesh3D, ABoredBlockIsClosed) {
    Random random(1);
    Points points;
    for (int i = 0; i < 100'000; ++i) {
        const double u = random.Number(-1.0, 1.0), v = random.Number(-1.0, 1.0), side = i % 2 ? 1.0 : -1.0;
        const double wall = i % 9 == 0 ? 5.0 : 15.0;
        const GPointDouble p = i % 3 != 0  ? GPointDouble(15.0 * u, 15.0 * v, 5.0 * side)
                               : i % 4 < 2 ? GPointDouble(wall * u, wall * side, 5.0 * v)
                                           : GPointDouble(wall * side, wall * u, 5.0 * v);
        if (std::max(std::abs(p.x), std::abs(p.y)) >= 5.0) points.push_back(p);
    }
    for (const double spacing : {1.11, 1.13, 1.15}) ExpectOneSolid(MeshOf(points, spacing), 0);
}

// The plates are three times as thick as their points are apart.
TEST(Mesh3D, RandomBoxesDoNotCutThemselves) {
    for (unsigned seed = 0; seed < 12; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        const double height = seed % 2 ? 1.0 : 0.2;
        Points points(600);
        for (GPointDouble& p : points) {
            p = random.Point({0, 0, 0}, {1, 1, height});
            const double wall = random.Number(0.0, 1.0 + 2.0 * height), side = double(random.Index(2));
            (wall < height ? p.x : wall < 2.0 * height ? p.y : p.z) = wall < 2.0 * height ? side : side * height;
        }
        ExpectOneSolid(MeshOf(points, 0.0), 2);
    }
}

TEST(Mesh3D, OneStrayPoint) {
    for (const double far : {1e3, 1e6, 1e13, 1e37, 1e301}) {
        SCOPED_TRACE(far);
        Points few = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 1}, {1, 1, far}};
        EXPECT_NE(Mesh3D::Compute({CloudOf(few)}).ExitCode, ExitCode::UnexpectedError);
        Points points = SurfacePoints::Sphere(500, 1.0);
        points.insert(points.begin() + 1, {1, 1, far});
        for (const double deviation : {0.0, 0.02}) {
            const Mesh mesh = MeshOf(points, 0.0, deviation);
            ExpectOneSolid(mesh, 2);
            EXPECT_NEAR(mesh.ComputeVolume(), 4.1, 0.15);
        }
        Points flat = Grid(15, 15, 1);
        flat.push_back({-far / 2, -far, -400});
        EXPECT_NEAR(MeshOf(flat, 0.0).ComputeSurface(), 14.0 * 14.0, 1e-3);
    }
    // Another object is no stray.
    Points two = SurfacePoints::Sphere(1500, 1.0);
    for (const GPointDouble& p : SurfacePoints::Sphere(60, 0.5, 0.0, {3000, 0, 0})) two.push_back(p);
    EXPECT_EQ(MeshOf(two, 0.0).CountPieces(true), 2u);
}

TEST(Mesh3D, HardClouds) {
    for (const auto& [name, cloud] : HardInput::Clouds()) {
        const double size = name == "tiny" ? 1e-3 : name == "huge" ? 1e6 : 1.0;
        const bool isFew = name == "empty" || name == "one point", isThin = name == "all equal" || name == "on a line";
        const bool isBall = !isFew && !isThin && name != "on a plane" && name != "exact grid";
        for (const auto& [spacing, deviation] : {std::pair{0.0, 0.0}, {0.0, 0.03}, {-0.3, 0.03}}) {
            SCOPED_TRACE(testing::Message() << name << ", spacing " << spacing << ", deviation " << deviation);
            Mesh3D::Input input{cloud};
            input.MiniAverageDist = spacing * size;
            input.DeviationError = deviation * size;
            const auto [output, exitCode] = Mesh3D::Compute(input);
            EXPECT_EQ(exitCode, isFew ? ExitCode::NotEnoughPoints : isThin ? ExitCode::EmptyResult : ExitCode::Success);
            EXPECT_EQ(output.Mesh.Convert().GetBrokenInvariant(), "");
            if (!isBall) continue;
            ExpectOneSolid(output.Mesh, 2);
            EXPECT_NEAR(output.Mesh.ComputeVolume() / std::pow(size, 3), 3.95, 0.25);
        }
    }
}

TEST(Mesh3D, Pieces) {
    Points points = SurfacePoints::Sphere(2000);
    const Points small = SurfacePoints::Sphere(200, 2.0, 0.0, {30, 0, 0});
    points.insert(points.end(), small.begin(), small.end());
    const PointCloud cloud = CloudOf(points);
    Mesh3D::Input input{cloud};
    EXPECT_EQ(Mesh3D::Compute(input).Output.Mesh.CountPieces(true), 2u);

    input.OutputListOfPoly = true;
    const auto pieces = Mesh3D::Compute(input).Output;
    EXPECT_TRUE(pieces.Mesh.IsEmpty());
    ASSERT_EQ(pieces.ListOfMeshes.size(), 2u);
    for (const Mesh& piece : pieces.ListOfMeshes) EXPECT_GT(piece.ComputeVolume(), 0.0);
    EXPECT_EQ(pieces.ListOfMeshes[0].GetVertexCount(), 2000u);
    EXPECT_EQ(pieces.ListOfMeshes[1].GetVertexCount(), 200u);

    input.OutputListOfPoly = false;
    input.MinimumTriangleNumber = 1000;
    const Mesh large = Mesh3D::Compute(input).Output.Mesh;
    EXPECT_EQ(large.GetTriangleCount(), 3996u);
    EXPECT_EQ(large.GetVertexCount(), 2000u);
    input.MinimumTriangleNumber = 5000;
    EXPECT_EQ(Mesh3D::Compute(input).ExitCode, ExitCode::EmptyResult);
}

TEST(Mesh3D, AnEndlessSpacingGivesNothing) {
    const PointCloud cloud = CloudOf(SurfacePoints::Sphere(1000));
    for (const double spacing : {1e300, std::numeric_limits<double>::infinity()}) {
        const Mesh3D::Input input{.CloudOfPoints = cloud, .MiniAverageDist = spacing};
        EXPECT_EQ(Mesh3D::Compute(input).ExitCode, ExitCode::EmptyResult);
    }
}

// A ball with a hole at each pole.
TEST(Mesh3D, HoleOptions) {
    Points points = SurfacePoints::Sphere(6000);
    std::erase_if(points, [](const GPointDouble& p) { return p.z > 9.0 || p.z < -9.7; });
    Mesh3D::Input input{CloudOf(points)};
    input.SizeTriHole = 1.8;
    Mesh3D_internal work(input);
    work.CreateGPolyVolume();
    for (int i = 0; i < 2; ++i) work.CreatePolyCont(false);  // the second surface takes the place of the first
    StoppingGauge stopped;
    EXPECT_THROW(FindSides(*work.Volume, *work.Contour, &stopped), Exception::E_Escape);

    using enum EHoleOption;
    input.SizeTriHole = 0.0;
    for (const auto& [option, left] : {std::pair{KeepHoles, 2u}, {FillInsideHoles, 1u}, {CreateWaterTightMesh, 0u}}) {
        input.HoleOption = option;
        Mesh3D_internal filler(input);
        filler.Output.Mesh = Mesh(std::make_unique<GPolyhedron>(*work.Contour));
        filler.FillHoles();
        EXPECT_EQ(MeshHole_Helpers::ExtractAllHoles(filler.Output.Mesh, nullptr).size(), left);
    }
}

TEST(Mesh3D, UsesTheNormalTableWhereItFits) {
    PointCloud cloud = CloudOf(SurfacePoints::Sphere(5000));
    cloud.CreateDensitySpaceTree(1.0, false, false);
    const struct {
        double spacing;
        bool isAllowed, isUsed;
    } cases[] = {{1.00005, false, true}, {1.5, false, false}, {-1.5, true, true}, {0.5, true, false}};
    for (const auto& [spacing, isAllowed, isUsed] : cases) {
        SCOPED_TRACE(spacing);
        Mesh3D::Input input{cloud};
        input.MiniAverageDist = spacing;
        input.UseNormalTable = isAllowed;
        EXPECT_EQ(Mesh3D_internal(input).GetOctree() == cloud.Convert().NormalTableGet(), isUsed);
        ExpectOneSolid(Mesh3D::Compute(input).Output.Mesh, 2);
    }
}

// A bowl upside down.
TEST(Mesh3D, OpenShapesFaceOutwards) {
    for (const double side : {1.0, -1.0}) {
        Points points = SurfacePoints::Sphere(4000);
        std::erase_if(points, [&](const GPointDouble& p) { return side * p.z < 1.0; });
        const PointCloud cloud = CloudOf(points);
        Mesh3D::Input input{cloud};
        input.SizeTriHole = 2.0;
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        EXPECT_FALSE(mesh.IsClosed());
        EXPECT_GT(side * mesh.ComputeAverageNormal().z, 0.5);
    }
}

TEST(Mesh3D, LandFacesUpwards) {
    for (const double height : {1.0, -1.0}) {  // a hill, a hollow
        Points points = Grid(30, 30, 1);
        for (GPointDouble& p : points) p.z = 3.0 * height * std::sin(0.1 * p.x) * std::sin(0.1 * p.y);
        EXPECT_GT(MeshOf(points, 0.0).ComputeAverageNormal().z, 0.5) << height;
    }
}

// The lid over their mouth gets normals while it is smoothed.
TEST(Mesh3D, FilledBowlsAndHillsFaceOutwards) {
    for (const double side : {1.0, -1.0}) {
        Points points;
        for (Random random(1); points.size() < 3000;) {
            GPointDouble p = random.Point({-50, -50, 0}, {50, 50, 0});
            p.z = side * (p.x * p.x + p.y * p.y) / 50;
            if (std::abs(p.z) < 50) points.push_back(p);
        }
        Mesh3D::Input input{CloudOf(points)};
        input.HoleOption = EHoleOption::CreateWaterTightMesh;
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        EXPECT_TRUE(mesh.IsClosed());
        EXPECT_GT(mesh.ComputeVolume(), 1.5e5) << side;
    }
}

// The holes of such a cloud are tangled, and so are their patches: some triangles come to lie on those around.
TEST(Mesh3D, WaterTightOfARaggedCloud) {
    Mesh3D::Input input{CloudOf(SurfacePoints::Sphere(3000, 10.0, 0.7))};
    input.HoleOption = EHoleOption::CreateWaterTightMesh;
    const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.IsClosed());
}

// A wall of 60 x 60 points, 1 apart and a little off their grid.
Points WallWithout(const std::function<bool(double x, double y)>& isOpen, double acrossLines = 1.0) {
    Random random(7);
    Points points;
    for (double y = 0.0; y < 60.0; y += acrossLines)
        for (double x = 0.0; x < 60.0; ++x)
            if (!isOpen(x, y)) points.push_back(GPointDouble(x, y, 0.0) + random.Vector(-0.1, 0.1));
    return points;
}

// Triangles of up to 20 may be there, but none runs across the corner of a window. A gap between two parts of a scan is
// spanned from end to end, also where it begins at the border, and so is the space between a scanner's lines.
TEST(Mesh3D, WindowsKeepTheirCorners) {
    const auto isWindow = [](double x, double y) { return x > 15 && x < 45 && y > 15 && y < 45; };
    const auto isGap = [](double x, double y) { return y > 20 && y < 26 && x < 40; };
    struct Case {
        const char* name;
        Points points;
        std::size_t borderCount;
        double longest, area;
    };
    for (const Case& c : {Case{"window", WallWithout(isWindow), 2, 3.5, 59.0 * 59.0 - 30.0 * 30.0},
                          Case{"gap", WallWithout(isGap), 1, 12.0, 59.0 * 59.0},
                          Case{"lines", WallWithout([](double, double) { return false; }, 6.0), 1, 9.0, 59.0 * 54.0}}) {
        SCOPED_TRACE(c.name);
        Mesh3D::Input input{CloudOf(c.points)};
        input.SizeTriHole = 20.0;
        Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        EXPECT_EQ(mesh.GetVertexCount(), c.points.size());
        EXPECT_EQ(MeshHole_Helpers::ExtractAllHoles(mesh, nullptr).size(), c.borderCount);
        double longest = 0.0, area = 0.0;
        for (const Triangle* t : mesh.Convert().Triangles) {
            area += t->GetArea();
            for (int i = 0; i < 3; ++i) longest = std::max(longest, (t->Corner((i + 1) % 3) - t->Corner(i)).Length());
        }
        EXPECT_NEAR(area, c.area, 0.03 * c.area);
        EXPECT_LT(longest, c.longest);
    }
}

// A ball floats in the mouth of a jar, just where the lid would lie.
TEST(Mesh3D, LeavesHolesOpenThatWouldCutTheMesh) {
    Points points = SurfacePoints::Sphere(2000);
    std::erase_if(points, [](const GPointDouble& p) { return p.z > 8.0; });
    for (const GPointDouble& p : SurfacePoints::Sphere(150, 1.5, 0.0, {0, 0, 7.8})) points.push_back(p);
    const PointCloud cloud = CloudOf(points);
    for (const bool stops : {true, false}) {
        Mesh3D::Input input{cloud};
        input.HoleOption = EHoleOption::CreateWaterTightMesh;
        input.StopFillingIfIntersection = stops;
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        EXPECT_EQ(mesh.IsClosed(), !stops);
        EXPECT_EQ(mesh.Convert().HasSelfIntersection(nullptr, nullptr), !stops);
    }
}

// Both skins of a shell lie in the same cells, and only their scanning directions tell them apart.
TEST(Mesh3D, ThinWallsKeepBothSides) {
    PointCloud cloud;
    for (const double side : {1.0, -1.0}) {
        Points points = Grid(80, 80, 1, 0.125);
        for (GPointDouble& p : points) p.z = 0.3 * p.x + 0.05 * side;
        PointCloud skin = CloudOf(points);
        skin.Convert().SetScanningDirection({0.0, 0.0, side});
        cloud.AddCloud(skin);
    }
    Mesh3D::Input input{cloud};
    input.MiniAverageDist = 1.0;
    input.SmoothingDistanceFactor = 1.0;
    const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
    double areas[2] = {};
    for (const Data::Primitive::Triangle* t : mesh.Convert().Triangles) {
        const auto isUpper = [t](int k) { return t->Corner(k).z > 0.3 * t->Corner(k).x; };
        if (isUpper(0) != isUpper(1) || isUpper(0) != isUpper(2)) continue;  // at the rim
        EXPECT_EQ(t->GetNormal(0).z > 0.0, isUpper(0));
        areas[isUpper(0)] += t->GetArea();
    }
    EXPECT_GT(std::min(areas[0], areas[1]), 70.0);
}

// The areas of the triangles that face up and down, if the condition holds for the height of all their corners.
template <class Condition>
std::pair<double, double> AreasUpAndDown(const Mesh& mesh, Condition isMeant) {
    std::pair<double, double> areas;
    for (const Data::Primitive::Triangle* t : mesh.Convert().Triangles)
        if (isMeant(t->Corner(0).z) && isMeant(t->Corner(1).z) && isMeant(t->Corner(2).z))
            (t->GetNormal(0).z > 0.0 ? areas.first : areas.second) += t->GetArea();
    return areas;
}

// Nobody knows from where they were scanned, and many points are nearer to the other side than to each other.
TEST(Mesh3D, WallsThinnerThanTheirPointsAreApart) {
    constexpr int side = 40;
    for (const double thickness : {0.05, 0.2, 0.3, 0.5, 0.7}) {
        SCOPED_TRACE(thickness);
        Random random;
        Points points;
        for (const double z : {0.0, thickness})
            for (const GPointDouble& p : Grid(side + 1, side + 1))
                points.push_back({p.x + random.Number(-0.3, 0.3), p.y + random.Number(-0.3, 0.3), z});
        const Mesh mesh = MeshOf(points, 0.0);
        const auto [topUp, topDown] = AreasUpAndDown(mesh, [](double z) { return z > 0.0; });
        const auto [bottomUp, bottomDown] = AreasUpAndDown(mesh, [](double z) { return z == 0.0; });
        EXPECT_GT(std::min(topUp, bottomDown), 0.95 * side * side);
        EXPECT_LT(std::max(topDown, bottomUp), 0.001 * side * side);
    }
}

// Among so few points, some are by chance as far apart in a coordinate as if it had been rounded.
TEST(Mesh3D, SmallThinPlatesKeepBothSides) {
    constexpr int side = 14;
    Matrix3x3 turn;
    turn.InitRot({1.0, 2.0, 3.0}, 1.0, 0);
    for (const int seed : {1, 2, 3, 4}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (const double z : {0.0, 0.02})
            for (const GPointDouble& p : Grid(side, side))
                points.push_back(turn *
                                 GPointDouble{p.x + random.Number(-0.3, 0.3), p.y + random.Number(-0.3, 0.3), z});
        EXPECT_GT(MeshOf(points, 0.0).ComputeSurface(), 1.8 * (side - 1) * (side - 1));
    }
}

// Its three levels lie equally far apart, as if the heights had been rounded.
TEST(Mesh3D, ThinPlatesWithAPadKeepBothSides) {
    constexpr int width = 40, depth = 30;
    constexpr double thickness = 0.3;
    Random random(4);
    Points points;
    for (const bool isTop : {false, true})
        for (const GPointDouble& p : Grid(width, depth)) {
            const double z = isTop ? (p.x < 12.0 ? 2.0 : 1.0) * thickness : 0.0;
            points.push_back({p.x + random.Number(-0.3, 0.3), p.y + random.Number(-0.3, 0.3), z});
        }
    EXPECT_GT(MeshOf(points, 0.0).ComputeSurface(), 1.9 * (width - 1) * (depth - 1));
}

// No point lies above another one, as if those of a flat face had been rounded to two heights.
TEST(Mesh3D, ThinPlatesOfStaggeredPointsKeepBothSides) {
    constexpr int side = 30;
    Points points;
    for (const GPointDouble& p : Grid(side, side)) {
        points.push_back(p);
        points.push_back(p + GVector3(0.5, 0.5, 0.3));
    }
    EXPECT_GT(MeshOf(points, 0.0).ComputeSurface(), 1.9 * (side - 1) * (side - 1));
}

// As the fins of a cooler, hardly farther apart than their points.
TEST(Mesh3D, PlatesSideBySideKeepBothSides) {
    constexpr int side = 26;
    constexpr double thickness = 1.35, gap = 1.75;
    Random random;
    Points points;
    for (const double height : {0.0, thickness, thickness + gap, 2.0 * thickness + gap})
        for (const GPointDouble& p : Grid(side, side))
            points.push_back({p.x + random.Number(-0.3, 0.3), p.y + random.Number(-0.3, 0.3), height});
    const auto [up, down] = AreasUpAndDown(MeshOf(points, 0.0), [](double) { return true; });
    EXPECT_GT(std::min(up, down), 1.9 * (side - 1) * (side - 1));
}

// A block with a sheet beside it, which has nearly half of the points. Both layers of that are no noise.
TEST(Mesh3D, ThinSheetsOfPartsKeepBothSides) {
    constexpr int width = 36, depth = 26, height = 12, reach = 60;
    for (const double thickness : {0.1, 0.2, 0.35, 0.5}) {
        SCOPED_TRACE(thickness);
        Random random;
        Points points;
        const auto scan = [&](const GPointDouble& corner, int x, int y, int z) {  // one of them is 0
            for (const GPointDouble& p : Grid(std::max(x, 1), std::max(y, 1), std::max(z, 1))) {
                const GPointDouble at = p + random.Vector(0.2, 0.8);
                points.push_back(corner + GVector3(x > 0 ? at.x : 0.0, y > 0 ? at.y : 0.0, z > 0 ? at.z : 0.0));
            }
        };
        for (const double side : {0.0, 1.0}) {
            scan({0.0, 0.0, side * height}, width, depth, 0);
            scan({0.0, side * depth, 0.0}, width, 0, height);
            scan({side * width, 0.0, 0.0}, 0, depth, height);
            scan({width, 0.0, 0.5 * height + side * thickness}, reach, depth, 0);
        }
        const auto [output, exitCode] = Mesh3D::Compute({.CloudOfPoints = CloudOf(points)});
        ASSERT_EQ(exitCode, ExitCode::Success);
        EXPECT_EQ(output.SmoothedNoise, 0.0);
        const double area = 2.0 * (width * depth + width * height + depth * height + reach * depth);
        EXPECT_NEAR(output.Mesh.ComputeSurface(), area, 0.05 * area);
    }
}

// The levels of the rounding pass for a thin wall on flat faces, and most points of the cloud lie in a real one.
TEST(Mesh3D, BlocksOfRoundedPointsBesideAThinSheetStayWhole) {
    constexpr int side = 20, reach = 40;
    constexpr double noise = 0.02, step = 0.08, thickness = 0.3;
    Random random;
    Points points;
    const auto add = [&](GPointDouble p) {
        p += GVector3{random.Gaussian(noise), random.Gaussian(noise), random.Gaussian(noise)};
        for (int i = 0; i < 3; ++i) p[i] = std::round(p[i] / step) * step;
        points.push_back(p);
    };
    for (const GPointDouble& p : Grid(side, side))
        for (int axis = 0; axis < 3; ++axis)
            for (const double height : {0.4 * step, side + 0.4 * step}) {
                GPointDouble q;
                q[axis] = height;
                q[(axis + 1) % 3] = p.x + random.Number(0.2, 0.8);
                q[(axis + 2) % 3] = p.y + random.Number(0.2, 0.8);
                add(q);
            }
    for (const GPointDouble& p : Grid(reach, reach))
        for (const double z : {0.0, thickness})
            add({p.x + random.Number(0.2, 0.8) + 2.0 * side, p.y + random.Number(0.2, 0.8), z});
    int openEdges = 0;
    const Mesh mesh = Mesh3D::Compute({.CloudOfPoints = CloudOf(points)}).Output.Mesh;
    for (const Data::Primitive::Triangle* t : mesh.Convert().Triangles)
        for (int i = 0; i < 3; ++i) openEdges += t->Corner(0).x < 1.5 * side && !t->Neighbor[i];
    EXPECT_EQ(openEdges, 0);
}

// As wide as the points lie apart. Around a step, too, points lie at two heights, but not one above the other.
TEST(Mesh3D, NarrowGroovesHaveNoUnderside) {
    constexpr int side = 50, board = 6;
    for (const int seed : {1, 2, 3}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (const GPointDouble& p : Grid(side, side)) {
            const double x = p.x + random.Number(-0.35, 0.35), y = p.y + random.Number(-0.35, 0.35);
            points.emplace_back(x, y, std::fmod(y + board, board) < 1.0 ? 0.0 : 0.2);
        }
        EXPECT_LT(MeshOf(points, 0.0).ComputeSurface(), 1.1 * side * side);
    }
}

// Each side was seen from four directions. Some of them differ more than those that look at both sides from one place.
PointCloud PlateSeenAslant(int side, double thickness) {
    constexpr double grazing = 0.5;
    Random random;
    std::array<Points, 8> seen;
    for (const double up : {0.0, 1.0})
        for (const GPointDouble& p : Grid(side + 1, side + 1))
            seen[random.Index(4) + (up > 0.0 ? 4 : 0)].push_back({p.x + random.Number(-0.3, 0.3),
                                                                  p.y + random.Number(-0.3, 0.3),
                                                                  thickness * (up + random.Gaussian(0.15))});
    PointCloud cloud;
    for (std::size_t i = 0; i < seen.size(); ++i) {
        const double angle = std::numbers::pi / 2 * double(i), across = std::sqrt(1.0 - grazing * grazing);
        PointCloud station = CloudOf(seen[i]);
        station.Convert().SetScanningDirection(
            {across * std::cos(angle), across * std::sin(angle), i < 4 ? -grazing : grazing});
        cloud.AddCloud(station);
    }
    return cloud;
}

TEST(Mesh3D, SmoothedSidesOfAWallStayApartAtItsRim) {
    constexpr double thickness = 0.6;
    Mesh3D::Input input{PlateSeenAslant(40, thickness)};
    input.MiniAverageDist = 2.0;
    input.SmoothingDistanceFactor = 3.0;
    const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
    ASSERT_GT(mesh.GetTriangleCount(), 300u);
    const auto isUpper = [](const GPointDouble& p) { return p.z > thickness / 2; };
    for (const Triangle* t : mesh.GetTriangles()) {
        ASSERT_EQ(isUpper(t->Corner(0)), isUpper(t->Corner(1)));
        ASSERT_EQ(isUpper(t->Corner(0)), isUpper(t->Corner(2)));
    }
}

TEST(Mesh3D, WallsScannedAslantKeepBothSides) {
    constexpr int side = 40;
    for (const double thickness : {0.1, 0.3, 0.6}) {
        SCOPED_TRACE(thickness);
        const PointCloud cloud = PlateSeenAslant(side, thickness);
        const Mesh mesh = Mesh3D::Compute({cloud}).Output.Mesh;
        const auto [topUp, topDown] = AreasUpAndDown(mesh, [&](double z) { return z > thickness / 2; });
        const auto [bottomUp, bottomDown] = AreasUpAndDown(mesh, [&](double z) { return z < thickness / 2; });
        EXPECT_GT(std::min(topUp, bottomDown), 0.9 * side * side);
        EXPECT_LT(std::max(topDown, bottomUp), 0.001 * side * side);
    }
}

// Nobody knows from where it was scanned, and within a few points it bends by more than it is thick.
TEST(Mesh3D, ThinTubesWithNoiseKeepBothSides) {
    constexpr double radius = 8.0, length = 30.0, area = 2.0 * std::numbers::pi * radius * length;
    for (const double thickness : {0.1, 0.3}) {
        SCOPED_TRACE(thickness);
        Random random;
        Points points;
        for (const double side : {-0.5, 0.5})
            for (const GPointDouble& p : Grid(50, 30)) {
                const double angle = 2.0 * std::numbers::pi * (p.x + random.Number(-0.3, 0.3)) / 50.0;
                const double r = radius + thickness * (side + random.Gaussian(0.1));
                points.emplace_back(r * std::cos(angle), r * std::sin(angle), p.y + random.Number(-0.3, 0.3));
            }
        double right[2] = {}, wrong = 0.0;
        const Mesh mesh = MeshOf(points, 0.0);
        for (const Data::Primitive::Triangle* t : mesh.Convert().Triangles) {
            const GVector3 p(t->Corner(0).x, t->Corner(0).y, 0.0);
            const bool isOuter = p.Length() > radius;
            ((Dot(t->GetNormal(0), p) > 0.0) == isOuter ? right[isOuter] : wrong) += t->GetArea();
        }
        EXPECT_GT(std::min(right[0], right[1]), 0.9 * area);
        EXPECT_LT(wrong, 0.001 * area);
    }
}

// Thick in the middle, without any thickness at its rims, and nobody knows from where it was scanned.
TEST(Mesh3D, NoSideOfABladeIsInsideOut) {
    constexpr int width = 20, length = 50;
    constexpr double thickness = 0.7;
    for (const double noise : {0.05, 0.1}) {
        for (unsigned seed = 1; seed < 3; ++seed) {
            SCOPED_TRACE(testing::Message() << "noise " << noise << ", seed " << seed);
            Random random(seed);
            Points points;
            for (const double side : {-0.5, 0.5})
                for (const GPointDouble& p : Grid(width + 1, length + 1)) {
                    const double x = p.x + random.Number(-0.3, 0.3), across = 2.0 * x / width - 1.0;
                    const double height = side * thickness * std::sqrt(std::max(1.0 - across * across, 0.0));
                    points.push_back({x, p.y + random.Number(-0.3, 0.3), height + random.Gaussian(noise)});
                }
            const Mesh mesh = MeshOf(points, 0.0);
            const auto [up, down] = AreasUpAndDown(mesh, [](double) { return true; });
            const auto [topUp, topDown] = AreasUpAndDown(mesh, [](double z) { return z > 0.0; });
            EXPECT_GT(std::min(up, down), 0.9 * width * length);
            EXPECT_LT(topDown, 0.05 * topUp);
        }
    }
}

// Noise of nearly half the distance of its points is one layer, and so are heights that were rounded on a grid.
TEST(Mesh3D, RoughLandHasNoUnderside) {
    for (const auto& [noise, shift, step] : {std::tuple(0.4, 0.3, 1e-6), {0.05, 0.0, 0.1}, {0.1, 0.0, 0.2}}) {
        SCOPED_TRACE(noise);
        Random random(1);
        Points points = Grid(60, 60);
        for (GPointDouble& p : points) {
            p += random.Vector(-shift, shift);
            p.z += random.Gaussian(noise);
            p.z = std::round(p.z / step) * step;
        }
        const auto [up, down] = AreasUpAndDown(MeshOf(points, 0.0), [](double) { return true; });
        EXPECT_LT(down, 0.05 * up);
    }
}

// Somewhat more than a quarter of a ball with bumps. Seen from its front, it goes on behind the horizon.
TEST(Mesh3D, SurfacesGoOnBehindTheirHorizon) {
    for (const double reach : {2.0, 4.0}) {
        SCOPED_TRACE(reach);
        Points points;
        for (const GPointDouble& p : SurfacePoints::BumpyBall(5000))
            if (p.x > -reach && p.y > -reach) points.push_back(p);
        Mesh mesh = MeshOf(points, 0.0);
        EXPECT_EQ(mesh.GetVertexCount(), points.size());
        EXPECT_EQ(MeshHole_Helpers::ExtractAllHoles(mesh, nullptr).size(), 1u);  // around the outside
    }
}

// From above, its rim is a second layer that faces away, and rightly so.
TEST(Mesh3D, APanelWithAFoldedRimStaysWhole) {
    const struct { double gap, spacing, deviation; } cases[] = {{8, 0, 0}, {8, -2, 0.4}, {4, -2, 0.4}, {2, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.gap << ", " << c.spacing);
        Random random(8);
        Points points;
        const auto add = [&](double x, double y, double z) { points.push_back(GPointDouble(x, y, z)); };
        for (const GPointDouble& p : Grid(51, 51)) {
            const double x = p.x + random.Number(-0.3, 0.3), y = p.y + random.Number(-0.3, 0.3);
            add(x, y, 0);
            if (p.x > 0 && p.x < c.gap) add(50, y, -x);
            if (p.x > 43) add(x, y, -c.gap);
        }
        Mesh mesh = MeshOf(points, c.spacing, c.deviation);
        if (c.spacing == 0) {
            EXPECT_GT(mesh.GetVertexCount() + 6, points.size());  // a few may hide in the sharp edge
        }
        EXPECT_EQ(MeshHole_Helpers::ExtractAllHoles(mesh, nullptr).size(), 1u);  // around the outside
    }
}

// Seen aslant, one of its walls faces away, and rightly so.
TEST(Mesh3D, ADeepChannelStaysWhole) {
    Random random(1);
    Points points;
    for (const GPointDouble& p : Grid(81, 71)) {
        const double x = p.x + random.Number(-0.3, 0.3), across = p.y - 35, shift = random.Number(-0.3, 0.3);
        const double depth = std::abs(across) - 15;
        points.push_back(depth < 0 ? GPointDouble(x, across + shift, 0)
                                   : GPointDouble(x, std::copysign(15, across), shift - depth));
    }
    Mesh mesh = MeshOf(points, -2.0, 0.4);
    EXPECT_EQ(MeshHole_Helpers::ExtractAllHoles(mesh, nullptr).size(), 1u);  // around the outside
}

// The shell is a quarter as thick as its points are apart. But noise makes no walls.
TEST(Mesh3D, ThinShellsAreBent) {
    Points points = SurfacePoints::Sphere(4000);
    for (const GPointDouble& p : SurfacePoints::Sphere(4000, 9.85)) points.emplace_back(-p.x, -p.y, -p.z);
    const Mesh shell = MeshOf(points, 0.0);
    const double sphere = 4.0 * std::numbers::pi * 100.0;
    EXPECT_NEAR(shell.ComputeSurface(), 2.0 * sphere, 0.04 * sphere);
    EXPECT_LT(CountFreeEdges(shell), 30u);

    const Mesh rough = MeshOf(SurfacePoints::Sphere(8000, 10.0, 0.04), 0.0);
    EXPECT_NEAR(rough.ComputeSurface(), sphere, 0.1 * sphere);
}

// Where they overlap, they look like the two sides of a rough wall.
TEST(Mesh3D, TwoScansThatAreOffBySomeNoiseStayOneSurface) {
    constexpr double noise = 0.02, shift = 5.0 * noise, overlap = 5.0;
    Points points;
    for (const GPointDouble& p : SurfacePoints::Sphere(3000, 15.0, noise))
        if (p.z > -overlap) points.push_back(p);
    for (const GPointDouble& p : SurfacePoints::Sphere(3000, 15.0 + shift, noise))
        if (p.z > -overlap) points.emplace_back(p.y, p.x, -p.z);
    ExpectOneSolid(MeshOf(points, 0.0), 2);
}

// A house that was scanned from outside, so without a floor, with a thin wall on its roof.
TEST(Mesh3D, ThinWallOnAnOpenBody) {
    constexpr int side = 30;
    constexpr double middle = side / 2.0, height = 8.0;
    for (unsigned seed = 1; seed < 6; ++seed) {
        const double thickness = seed % 2 ? 0.7 : 0.2;
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (const GPointDouble& p : Grid(side, side, 1, 1.0, {0.5, 0.5, 0.0})) {
            const double u = p.x + random.Number(-0.3, 0.3), v = p.y + random.Number(-0.3, 0.3);
            points.insert(points.end(), {{u, 0, v}, {v, side, u}, {0, u, v}, {side, v, u}});
            if (std::abs(u - middle) > thickness) points.emplace_back(u, v, side);
            if (v < height) points.emplace_back(middle - thickness / 2, u, side + v);
            if (u < height) points.emplace_back(middle + thickness / 2, v, side + u);
        }
        const Mesh mesh = MeshOf(points, 0.0);
        double right = 0.0, wrong = 0.0;
        for (const Data::Primitive::Triangle* t : mesh.Convert().Triangles) {
            const GPointDouble centre =
                t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3;
            if (centre.z < side + 1 || std::abs(t->GetNormal(1).x) < 0.9) continue;  // not of the wall's sides
            (t->GetNormal(1).x * (centre.x - middle) > 0.0 ? right : wrong) += t->GetArea();
        }
        EXPECT_GT(right, 1.3 * side * height);
        EXPECT_LT(wrong, 0.01 * right);
    }
}

TEST(Mesh3D, TheTwoSidesOfADomeStayApart) {
    constexpr double radius = 7.0, thickness = 0.7;
    for (unsigned seed = 1; seed < 9; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (int i = 0; i < 6000; ++i) {
            GVector3 d = random.Direction();
            d.z = std::abs(d.z);
            points.push_back(GPointDouble() + d * (i % 2 ? radius : radius - thickness));
        }
        Mesh3D::Input input{CloudOf(points)};
        input.MiniAverageDist = 0.5;
        input.SizeTriHole = 2.5;
        double right = 0.0, wrong = 0.0;
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        for (const Data::Primitive::Triangle* t : mesh.GetTriangles()) {
            const GVector3 p(t->Corner(0));
            const double outwards = Dot(t->GetNormal(0), p) * (p.Length() - (radius - thickness / 2));
            (outwards > 0.0 ? right : wrong) += t->GetArea();
        }
        EXPECT_LT(wrong, 0.05 * right);
    }
}

// Two scans of a body and its arm, a little apart. A box has cut through both, or holds them whole.
TEST(Mesh3D, LimbsOfACutBodyAreNotInsideOut) {
    struct Ellipsoid {
        GPointDouble Centre;
        GVector3 Radii;

        double DepthOf(const GPointDouble& p) const {  // 1 on the surface
            const GVector3 d = p - Centre;
            return GVector3(d.x / Radii.x, d.y / Radii.y, d.z / Radii.z).Length();
        }
    };
    const Ellipsoid body{{0, 0, 0}, {60, 40, 110}}, arm{{62, 0, 30}, {16, 16, 60}};
    const GBBox cut({0, -100, 0}, {100, 100, 97}), whole({-100, -100, -150}, {100, 100, 150});
    constexpr double apart = 1.5;
    const struct {
        unsigned seed;
        const GBBox& box;
        int count;
        double noise;
    } cases[] = {
        {5, cut, 4000, 1.5}, {18, cut, 4000, 1.5}, {89, cut, 4000, 1.5}, {119, cut, 4000, 1.5}, {21, whole, 3000, 3.0}};
    int reversedCount = 0;
    for (const auto& [seed, box, count, noise] : cases) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (int i = 0; i < count; ++i) {
            const Ellipsoid &one = i % 4 ? body : arm, &other = i % 4 ? arm : body;
            const GVector3 d = random.Direction();
            const GPointDouble p = one.Centre + GVector3(d.x * one.Radii.x, d.y * one.Radii.y, d.z * one.Radii.z) +
                                   random.Vector(-noise, noise) + GVector3(i % 8 < 4 ? apart : 0.0, 0.0, 0.0);
            if (other.DepthOf(p) > 1.0 && box.Contains(GBBox(p, p))) points.push_back(p);
        }
        Mesh3D::Input input{CloudOf(points)};
        input.SizeTriHole = 80.0;
        input.StopFillingIfIntersection = input.UseOldVersionOfSurfaceExtraction = true;
        input.NoiseOption = ENoiseOption::Keep;
        const Mesh mesh = Details::MeshPart(input, box).Output.Mesh;
        double inwards = 0.0, outwards = 0.0;
        for (const Data::Primitive::Triangle* t : mesh.GetTriangles()) {
            const GPointDouble& p = t->Corner(0);
            const Ellipsoid& one = arm.DepthOf(p) < 1.1 ? arm : body;
            (Dot(t->GetNormal(0), p - one.Centre) > 0.0 ? outwards : inwards) += t->GetArea();
        }
        const bool isReversed = inwards > 0.1 * outwards;
        EXPECT_FALSE(isReversed && &box == &whole);
        reversedCount += isReversed;
    }
    EXPECT_LE(reversedCount, 1);  // of forty cut bodies, one has a limb inside out all the same
}

// Some are extracted inside out, and turned as a whole. That is no tear.
TEST(Mesh3D, CutBallsSideBySideTakeEveryPoint) {
    constexpr double radius = 10.0;
    for (unsigned seed = 1; seed < 5; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (int i = 0; i < 3000; ++i) {
            const GVector3 d = random.Direction() * radius;
            points.emplace_back(d.x + i % 3 * 2.4 * radius, d.y, std::abs(d.z));
        }
        Mesh3D::Input input{CloudOf(points)};
        input.SizeTriHole = 8.0;
        input.UseOldVersionOfSurfaceExtraction = true;
        const Mesh mesh = Details::MeshPart(input, GBBox({-20, -20, 0}, {100, 20, 20})).Output.Mesh;
        EXPECT_EQ(mesh.GetVertexCount(), points.size());
        int tears = 0;
        for (const Data::Primitive::Triangle* t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) tears += t->Corner(k).z > radius / 2 && !t->Neighbor[k];
        EXPECT_EQ(tears, 0);
    }
}

// By chance, some of their points look as if they were in a wall, too.
TEST(Mesh3D, BallsBesideAThinWallStayWhole) {
    constexpr double radius = 8.0, height = 40.0;
    Random random(1);
    Points points;
    for (const GPointDouble& p : Grid(30, 30))
        for (const double z : {0.0, 0.2})
            points.push_back({p.x + random.Number(-0.3, 0.3), p.y + random.Number(-0.3, 0.3), z});
    for (const double x : {-20.0, 0.0, 20.0, 40.0})
        for (int i = 0; i < 900; ++i)
            points.push_back(GPointDouble(x, 0, height) + random.Vector(-1.0, 1.0).Normalized() * radius);
    const Mesh mesh = MeshOf(points, 0.0);
    int freeEdges = 0;
    for (const Data::Primitive::Triangle* t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) freeEdges += t->Corner(k).z > height / 2 && !t->Neighbor[k];
    EXPECT_EQ(freeEdges, 0);
}

TEST(Mesh3D, AFewNormalsTurnNoPiece) {
    for (const bool areFew : {true, false}) {
        GPolyhedron ball = Shapes::Sphere(2);
        for (MeshVertex* const v : ball.Vertices)
            if (!areFew || v->TableIndex < 5)
                v->SetCompressedNormal(-GVector3(v->Position), MeshVertex::NormalKind::Measured);
        Details::FaceOutwards(ball);
        const Data::Primitive::Triangle& t = *ball.Triangles[0];
        EXPECT_EQ(Dot(t.GetNormal(0), GVector3(t.Corner(0))) > 0.0, areFew);
    }
}

// From above, as much of a closed body looks up as down, and a box shows its inside only if hardly anything covers it.
TEST(Mesh3D, BodiesOnAFlatBaseFaceOutwards) {
    const GPolyhedron cone = Shapes::Mapped(Shapes::Cylinder(5.0, 6.0), [](const GPointDouble& p) {
        const double share = 1.0 - 0.9 * p.z / 6.0;
        return GPointDouble(p.x * share, p.y * share, p.z);
    });
    const GPolyhedron box = Shapes::Without(Shapes::Box({10, 10, 4}, 10), [](const GPointDouble& centre) {
        return centre.z > 3.9 && std::abs(centre.x - 5.0) < 3.0 && std::abs(centre.y - 5.0) < 3.0;
    });
    for (const GPolyhedron& body : {cone, box})
        for (const double turn : {0.0, 0.01, -0.01, 0.02, std::numbers::pi}) {
            SCOPED_TRACE(turn);
            GPolyhedron turned = Shapes::Mapped(body, [&](const GPointDouble& p) {
                return GPointDouble(p.x, p.y * std::cos(turn) - p.z * std::sin(turn),
                                    p.y * std::sin(turn) + p.z * std::cos(turn));
            });
            const GVector3 outwards = turned.Triangles[0]->GetNormal(0);
            for (int i = 0; i < 2; ++i) {
                Details::FaceOutwards(turned);
                EXPECT_GT(Dot(turned.Triangles[0]->GetNormal(0), outwards), 0.0);
                turned.Invert(0);
            }
        }
}

// Seen from their centroids, trees and shelves bulge to the wrong side, and a panel that leans forward isn't land.
TEST(Mesh3D, TreesLeaningPanelsAndFurnishedRoomsShowTheirFronts) {
    using std::numbers::pi;
    // Of outlines that run through some points, x across and z up.
    const auto along = [](const Points& outline, double share) {
        const double place = share * double(outline.size() - 1);
        const std::size_t i = std::min(std::size_t(place), outline.size() - 2);
        return outline[i] + (outline[i + 1] - outline[i]) * (place - double(i));
    };
    const Points tree = {{6, 0, 0}, {1, 0, 0}, {1, 0, 14}, {4, 0, 15}, {0, 0, 34}};
    const Points room = {{0, 0, 5}, {0, 0, 0}, {7, 0, 0}, {7, 0, 1}, {5, 0, 1}, {5, 0, 2},
                         {7, 0, 2}, {7, 0, 3}, {5, 0, 3}, {5, 0, 4}, {7, 0, 4}, {7, 0, 5}};
    const auto grow = [&](double u, double v) {
        const GPointDouble p = along(tree, v);
        return GPointDouble(p.x * std::cos(2 * pi * u), p.x * std::sin(2 * pi * u), p.z);
    };
    const auto furnish = [&](double u, double v) { return along(room, u) + GVector3(0, 8 * v, 0); };
    const auto lean = [](double u, double v) {
        const double out = 0.6 - 2.4 * (u - 0.5) * (u - 0.5), angle = pi / 12;
        return GPointDouble(out * std::cos(angle) + 10 * v * std::sin(angle), 10 * u,
                            10 * v * std::cos(angle) - out * std::sin(angle));
    };
    for (const auto& [name, mesh] : {std::pair("tree", Shapes::Patch(24, 32, grow)),
                                     {"room", Shapes::Patch(44, 16, furnish)},
                                     {"panel", Shapes::Patch(20, 20, lean)}}) {
        SCOPED_TRACE(name);
        GPolyhedron turned = mesh;
        const GVector3 front = mesh.Triangles[0]->GetNormal(0);
        for (int i = 0; i < 2; ++i) {
            Details::FaceOutwards(turned);
            EXPECT_GT(Dot(turned.Triangles[0]->GetNormal(0), front), 0.0);
            turned.Invert(0);
        }
    }
}

// Roofs without walls, as seen from above. The surface climbs to them over steep triangles here and there.
TEST(Mesh3D, LandWithRoofsFacesUp) {
    for (unsigned seed = 1; seed < 6; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Points points;
        for (const GPointDouble& p : Grid(80, 80)) {
            const bool isRoof = std::fmod(p.x, 20.0) > 12.0 && std::fmod(p.y, 40.0) > 10.0;
            points.push_back(p + random.Vector(-0.3, 0.3) + GVector3(0, 0, isRoof ? 3.0 : 0.0));
        }
        const auto [up, down] = AreasUpAndDown(MeshOf(points, 0.0), [](double) { return true; });
        EXPECT_LT(down, 0.01 * up);
    }
}

// A street between house fronts bulges downwards, and a deviation has the sides of its surface told in another way.
TEST(Mesh3D, StreetsFaceUpwards) {
    constexpr double length = 60.0, width = 12.0, step = 0.5;
    for (const double height : {3.0, 12.0, 20.0}) {
        Random random(1);
        Points points = Grid(int(length / step), int(width / step), 1, step);
        for (const GPointDouble& p : Grid(int(length / step), int(height / step), 1, step))
            for (const double y : {0.0, width}) points.emplace_back(p.x, y, p.y + step);
        for (GPointDouble& p : points) p += random.Vector(-0.1, 0.1);
        for (const double deviation : {0.0, 0.2}) {
            SCOPED_TRACE(testing::Message() << height << ' ' << deviation);
            const auto [up, down] =
                AreasUpAndDown(MeshOf(points, -2.0 * deviation, deviation), [](double z) { return z < 0.3; });
            EXPECT_LT(down, 0.02 * up);
        }
    }
}

TEST(Mesh3D, SameMeshOnAnyNumberOfThreads) {
    const Points points = SurfacePoints::BumpyBall(20000, 0.05);
    const auto corners = [&] {
        Points all;
        const Mesh mesh = MeshOf(points, -0.6, 0.2, 2.0);
        for (const Data::Primitive::Triangle* t : mesh.Convert().Triangles)
            all.insert(all.end(), {t->Corner(0), t->Corner(1), t->Corner(2)});
        return all;
    };
    const Points parallel = corners();
    const tbb::global_control oneThread(tbb::global_control::max_allowed_parallelism, 1);
    EXPECT_TRUE(corners() == parallel);
}

Points Scaled(Points points, double factor) {
    for (GPointDouble& p : points) p *= factor;
    return points;
}

constexpr double metres = 0.001;

// A hall that was scanned from within faces inwards.
TEST(Mesh3D, FacesTheScanner) {
    for (const double unit : {1.0, metres}) {
        PointCloud cloud = CloudOf(Scaled(SurfacePoints::Sphere(3000), unit));
        cloud.Convert().SetScanningPosition(GPointDouble(1.0, 2.0, 3.0) * unit);
        ASSERT_TRUE(cloud.IsScanningDirectionDefinedOnAllPoints());
        for (const double spacing : {0.0, 1.0}) {
            for (const bool ignores : {false, true}) {
                Mesh3D::Input input{cloud};
                input.MiniAverageDist = spacing * unit;
                input.IgnoreScanDir = ignores;
                const auto [output, exitCode] = Mesh3D::Compute(input);
                ASSERT_EQ(exitCode, ExitCode::Success);
                EXPECT_EQ(output.Mesh.Convert().IsClosed(), 1);
                EXPECT_EQ(output.Mesh.ComputeVolume() > 0.0, ignores);
            }
        }
    }
}

// Nor in the search for noise, where they would tell the sides of a thin sheet apart.
TEST(Mesh3D, IgnoredScanningDirectionsHaveNoEffect) {
    constexpr int side = 50;
    Random random;
    PointCloud scan, plain;
    for (const int up : {1, -1}) {
        const GPointDouble scanner(0.5 * side, 0.5 * side, up * 500.0);
        scan.NewPatch(unsigned(2 + up), &scanner, nullptr, nullptr);
        for (int i = 0; i < side * side; ++i) {
            const GPointDouble p{i % side + random.Number(), i / side + random.Number(),
                                 0.4 * up + random.Gaussian(0.2)};
            scan.AddPoint(p);
            plain.AddPoint(p);
        }
    }
    Mesh3D::Input input{scan};
    input.IgnoreScanDir = true;
    const Mesh mesh = Mesh3D::Compute(input).Output.Mesh, expected = Mesh3D::Compute({plain}).Output.Mesh;
    ASSERT_GT(expected.GetTriangleCount(), 1000u);
    EXPECT_EQ(mesh.GetTriangleCount(), expected.GetTriangleCount());
}

// Where the horizon of a scanner runs over a ball, noise decides from which side its rays seem to come.
TEST(Mesh3D, GrazingRaysDoNotTearTheMesh) {
    constexpr double radius = 10.0;
    for (const unsigned seed : {57u, 60u, 95u, 133u, 202u}) {
        Random random(seed);
        PointCloud scan;
        for (const int side : {1, 2}) {
            const GPointDouble scanner(side == 1 ? 100.0 : -100.0, 0.0, 0.0);
            scan.NewPatch(unsigned(side), &scanner, nullptr, nullptr);
            for (int i = 0; i < 2000; ++i) {
                const GVector3 out = random.Direction();
                if (Dot(out, GVector3(scanner)) > radius)
                    scan.AddPoint(GPointDouble() + out * (radius + random.Gaussian(0.02)));
            }
        }
        const Mesh mesh = Mesh3D::Compute({scan}).Output.Mesh;
        EXPECT_EQ(mesh.Convert().IsClosed(), 1) << seed;
        EXPECT_GT(mesh.ComputeVolume(), 4000.0) << seed;
    }
}

// The surface reaches the wall behind a cupboard over a few doubtful triangles, which may lead to the back of it.
TEST(Mesh3D, AFurnishedRoomFacesTheCamera) {
    struct Block {
        GPointDouble Low, High;
    };
    const Block room{{0.0, 0.0, 0.0}, {7.0, 5.0, 2.7}};
    const std::array furniture = {Block{{1.0, 1.0, 0.0}, {2.8, 1.8, 0.75}}, Block{{5.0, 4.3, 0.0}, {6.5, 4.8, 2.0}},
                                  Block{{3.5, 2.5, 0.0}, {4.0, 3.0, 0.9}}};
    // Where a ray enters and leaves a block, in lengths of the ray.
    const auto cross = [](const Block& block, const GPointDouble& from, const GVector3& ray) {
        std::array<double, 2> way = {-1e9, 1e9};
        for (int axis = 0; axis < 3; ++axis) {
            const double a = (block.Low[axis] - from[axis]) / ray[axis],
                         b = (block.High[axis] - from[axis]) / ray[axis];
            way = {std::max(way[0], std::min(a, b)), std::min(way[1], std::max(a, b))};
        }
        return way;
    };
    const GPointDouble camera(6.5, 0.4, 1.6);
    const GVector3 ahead = (GPointDouble(3.2, 2.4, 0.8) - camera).Normalized();
    const GVector3 right = Cross(ahead, GVector3::ZDir).Normalized(), up = Cross(right, ahead);
    for (const unsigned seed : {3u, 5u, 30u}) {
        Random random(seed);
        PointCloud view;
        view.NewPatch(1, &camera, nullptr, nullptr);
        for (int i = 0; i < 4000; ++i) {
            const double aside = random.Number(-0.55, 0.55), above = random.Number(-0.41, 0.41);
            const GVector3 ray = (ahead + aside * right + above * up).Normalized();
            double range = cross(room, camera, ray)[1];
            for (const Block& block : furniture)
                if (const auto [in, out] = cross(block, camera, ray); in < out) range = std::min(range, in);
            view.AddPoint(camera + ray * (range + random.Gaussian(0.0015 * range * range)));
        }
        const Mesh mesh = Mesh3D::Compute({view}).Output.Mesh;
        double facing = 0.0, away = 0.0;
        for (const Triangle* t : mesh.GetTriangles())
            (Dot(t->GetNormal(0), camera - t->Corner(0)) > 0.0 ? facing : away) += t->GetArea();
        EXPECT_LT(away, 0.1 * facing) << seed;
    }
}

TEST(Mesh3D, RefinementPassesScanningDirectionsOn) {
    for (const double unit : {1.0, metres}) {
        const GPointDouble scanner(6.0 * unit, 0.0, 0.0);
        Mesh3D::Input input{CloudOf(Scaled(SurfacePoints::Sphere(3000), unit))};
        input.CloudOfPoints.Convert().SetScanningPosition(scanner);
        input.MiniAverageDist = 1.0 * unit;
        input.DeviationError = 0.02 * unit;
        const auto countThatLookAtScanner = [&] {  // most normals of a ball don't
            const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
            EXPECT_LT(mesh.ComputeVolume(), 0.0);
            return std::ranges::count_if(mesh.Convert().Vertices, [&](const Data::Primitive::MeshVertex* v) {
                return Dot(v->GetCompressedNormal(), (scanner - v->Position).Normalized()) > 0.9999;
            });
        };
        EXPECT_EQ(countThatLookAtScanner(), 0);
        input.TransferScanDirToPolyhedron = true;
        EXPECT_GT(countThatLookAtScanner(), 10);
    }
}

TEST(Mesh3D, AccuracyAndLeavesDecideHowManyPointsCount) {
    Mesh3D::Input input{CloudOf(SurfacePoints::Sphere(3000))};
    const auto countVertices = [&] {
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        ExpectOneSolid(mesh, 2);
        return mesh.GetVertexCount();
    };
    input.EqualityAccuracy = 0.2;
    EXPECT_LT(countVertices(), 2000u);
    input.EqualityAccuracy = 0.0;
    input.MiniAverageDist = 0.1;  // the points are three times as far apart
    EXPECT_LT(countVertices(), 1000u);
    input.UnitLeafCount = true;
    EXPECT_GT(countVertices(), 2000u);
}

// Noise decides whether the refinement takes a third or most of the time.
TEST(Mesh3D, TheGaugeMovesEvenly) {
    constexpr double mostOff = 0.12, radius = 5.0, deviation = 0.02;
    for (const double noise : {0.0, 0.4 * deviation}) {
        SCOPED_TRACE(noise);
        const PointCloud cloud = CloudOf(SurfacePoints::Sphere(100'000, radius, noise));
        Testing::GaugeJudge([&](Thermometer* gauge) {
            Mesh3D::Compute(
                {.CloudOfPoints = cloud, .DeviationError = deviation, .MiniAverageDist = -0.15, .ProgressBar = gauge});
        }).ExpectEven(mostOff);
    }
}

TEST(Mesh3D, Progress) {
    const PointCloud cloud = CloudOf(SurfacePoints::Sphere(3000));
    Mesh3D::Input input{cloud};
    input.MiniAverageDist = -0.8;
    input.DeviationError = 0.1;
    double last = 0.0;
    General::Thermometer progress("", [&](double position, const General::KylString&) {
        EXPECT_GE(position, last);
        last = position;
    });
    input.ProgressBar = &progress;
    EXPECT_EQ(Mesh3D::Compute(input).ExitCode, ExitCode::Success);
    EXPECT_NEAR(last, 1.0, 1e-9);

    const HandledExceptions handled;
    progress.RequestStop();
    const auto stopped = Mesh3D::Compute(input);
    EXPECT_EQ(stopped.ExitCode, ExitCode::UnexpectedError);
    EXPECT_TRUE(stopped.Output.Mesh.IsEmpty());
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
