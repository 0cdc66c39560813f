/*
 * Samples spheres, a torus and odd grids as points, runs Mesh3D::Compute on them and judges the
 * mesh by what is known of the shape beforehand, such as its Euler number, the sign of its volume
 * or its number of triangles. The tests put their points into a PointCloud, set a few fields of
 * Mesh3D::Input and read the output and the exit code. Several repeat their checks for zero and
 * nonzero MiniAverageDist, and some demands hold for part of these values only. Progress alone
 * also looks at Mesh3D_internal directly.
 */
#include "kyl/algo/reconstruction/Mesh3D.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>

#include "kyl/algo/reconstruction/Mesh3D_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/partition/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using Data::Cloud::PointCloud;
using Data::Surface::GPolyhedron;
using Data::Surface::Mesh;
using ExitCode = Mesh3D::ExitCode;
using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;
using SurfacePoints::Points;

PointCloud CloudOf(const Points& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud;
}

// V - E + F, where each triangle shares its three edges with one neighbour each, so that E is 3F/2
// and V - F/2 is left. A tetrahedron gives 4 - 4/2 = 2. With free edges the result means nothing.
int EulerNumber(const GPolyhedron& mesh) {  // of a closed mesh
    return int(mesh.Vertices.size()) - int(mesh.Triangles.size()) / 2;
}

// How many points lie farther from the mesh than that.
int CountFarther(const Points& points, const GPolyhedron& mesh, double distance) {
    Data::Primitive::TriangleSearchOctree search(mesh, nullptr);
    int count = 0;
    for (const GPointDouble& p : points) {
        int where = 0;
        double squareDistance = 0.0;
        // The search goes no farther than the distance, so a point counts when no triangle is
        // found. Which triangle it was and how near aren't used.
        count += !search.GetTriangle(p, 0.0, where, squareDistance, distance, nullptr, -2.0);
    }
    return count;
}

TEST(Mesh3D, ClosedShapes) {
    // The last shape tests precision: near 2,600,000 a float could only step by 0.25, five times
    // the deviation of 0.05 used below.
    const struct {
        const char* name;
        Points points;
        int eulerNumber;
    } shapes[] = {
        {"sphere", SurfacePoints::Sphere(5000), 2},
        {"bumpy ball", SurfacePoints::BumpyBall(5000), 2},
        {"torus", SurfacePoints::Torus(5000), 0},
        {"far from the origin", SurfacePoints::Sphere(5000, 10.0, 0.0, {2'600'000, 1'200'000, 400}), 2},
    };
    for (const auto& [name, points, eulerNumber] : shapes) {
        const PointCloud cloud = CloudOf(points);
        for (const double spacing : {0.0, 0.8, -0.8}) {
            SCOPED_TRACE(std::string(name) + ", spacing " + std::to_string(spacing));
            constexpr double deviation = 0.05;
            Mesh3D::Input input{cloud};
            input.MiniAverageDist = spacing;
            input.DeviationError = spacing == 0.0 ? 0.0 : deviation;
            const auto [output, exitCode] = Mesh3D::Compute(input);
            ASSERT_EQ(exitCode, ExitCode::Success);
            const GPolyhedron& mesh = output.Mesh.Convert();
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_EQ(mesh.IsClosed(), 1);
            EXPECT_EQ(EulerNumber(mesh), eulerNumber);
            EXPECT_GT(mesh.GetVolume(), 0.0);
            // The deviation is demanded for spacings 0.0 and -0.8 only, and one point in a
            // thousand may miss it: 5 of 5000.
            if (spacing <= 0.0) {
                EXPECT_LE(CountFarther(points, mesh, deviation), int(points.size()) / 1000);
            }
        }
    }
}

// The sphere lies around the origin, so the length of a vertex's position less the radius is its
// error. The root mean square must be above 0.05 without smoothing, which shows that the noise
// reaches the mesh, and below 0.02 with it.
TEST(Mesh3D, NoiseIsSmoothed) {
    constexpr double radius = 10.0, noise = 0.1;
    const PointCloud cloud = CloudOf(SurfacePoints::Sphere(40000, radius, noise));
    double squareSums[2] = {};
    for (const bool smooths : {false, true}) {
        Mesh3D::Input input{cloud};
        input.MiniAverageDist = 0.6;
        input.SmoothingDistanceFactor = smooths ? 2.0 : 0.0;
        const auto [output, exitCode] = Mesh3D::Compute(input);
        ASSERT_EQ(exitCode, ExitCode::Success);
        const GPolyhedron& mesh = output.Mesh.Convert();
        EXPECT_EQ(mesh.IsClosed(), 1);
        EXPECT_EQ(EulerNumber(mesh), 2);
        for (const auto* v : mesh.Vertices) {
            const double error = GVector3(v->Position).Length() - radius;
            squareSums[smooths] += error * error / double(mesh.Vertices.size());
        }
    }
    EXPECT_GT(std::sqrt(squareSums[0]), 0.5 * noise);
    EXPECT_LT(std::sqrt(squareSums[1]), 0.2 * noise);
}

TEST(Mesh3D, StrangeClouds) {
    // The points are one unit apart. A count of 1 flattens the block: grid(50, 1, 1) is a line,
    // grid(30, 20, 1) a plane.
    const auto grid = [](int nx, int ny, int nz) {
        Points points;
        for (int i = 0; i < nx; ++i)
            for (int j = 0; j < ny; ++j)
                for (int k = 0; k < nz; ++k) points.push_back({double(i), double(j), double(k)});
        return points;
    };
    // withNaN is copied before the duplicates are added, so it holds the plain 1000 points, two of
    // which are spoilt below.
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
        {"on a line", grid(50, 1, 1), ExitCode::EmptyResult},
        {"on a plane", grid(30, 20, 1), ExitCode::Success},
        {"a block", grid(9, 8, 7), ExitCode::Success},
        {"duplicates", doubled, ExitCode::Success},
        {"not a number", withNaN, ExitCode::Success},
    };
    for (const auto& [name, points, expected] : cases) {
        const PointCloud cloud = CloudOf(points);
        for (const double spacing : {0.0, 1.5}) {
            SCOPED_TRACE(std::string(name) + ", spacing " + std::to_string(spacing));
            Mesh3D::Input input{cloud};
            input.MiniAverageDist = spacing;
            const auto [output, exitCode] = Mesh3D::Compute(input);
            // The expected code is demanded for spacing 0.0 only. For 1.5 the code must still
            // agree with the mesh, which is empty exactly when there was no success.
            if (spacing == 0.0) {
                EXPECT_EQ(exitCode, expected);
            }
            EXPECT_EQ(output.Mesh.IsEmpty(), exitCode != ExitCode::Success);
            EXPECT_EQ(output.Mesh.Convert().GetBrokenInvariant(), "");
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
    // When a list is asked for, the pieces stand in ListOfMeshes instead of Mesh.
    EXPECT_TRUE(pieces.Mesh.IsEmpty());
    ASSERT_EQ(pieces.ListOfMeshes.size(), 2u);
    for (const Mesh& piece : pieces.ListOfMeshes) EXPECT_GT(piece.ComputeVolume(), 0.0);
    EXPECT_EQ(pieces.ListOfMeshes[0].GetVertexCount(), 2000u);
    EXPECT_EQ(pieces.ListOfMeshes[1].GetVertexCount(), 200u);

    input.OutputListOfPoly = false;
    input.MinimumTriangleNumber = 1000;
    // A closed mesh with Euler number 2 has 2V - 4 triangles. The large sphere has 2 * 2000 - 4 =
    // 3996 and stays; the small one has 2 * 200 - 4 = 396, fewer than 1000, and is removed.
    EXPECT_EQ(Mesh3D::Compute(input).Output.Mesh.GetTriangleCount(), 3996u);
}

// A bowl upside down.
TEST(Mesh3D, OpenShapesFaceOutwards) {
    for (const double side : {1.0, -1.0}) {
        Points points = SurfacePoints::Sphere(4000);
        // Keeps the cap above z = 1 or, for side -1, the one below z = -1. Outwards is up for the
        // first and down for the second, hence the factor on the normal below.
        std::erase_if(points, [&](const GPointDouble& p) { return side * p.z < 1.0; });
        const PointCloud cloud = CloudOf(points);
        Mesh3D::Input input{cloud};
        input.SizeTriHole = 2.0;
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        EXPECT_FALSE(mesh.IsClosed());
        EXPECT_GT(side * mesh.ComputeAverageNormal().z, 0.5);
    }
}

// A ball floats in the mouth of a jar, just where the lid would lie.
TEST(Mesh3D, LeavesHolesOpenThatWouldCutTheMesh) {
    Points points = SurfacePoints::Sphere(2000);
    std::erase_if(points, [](const GPointDouble& p) { return p.z > 8.0; });
    // The rim lies near z = 8 and the ball reaches from 7.8 - 1.5 = 6.3 up to 9.3, so a lid must
    // cut through it.
    for (const GPointDouble& p : SurfacePoints::Sphere(150, 1.5, 0.0, {0, 0, 7.8})) points.push_back(p);
    const PointCloud cloud = CloudOf(points);
    for (const bool stops : {true, false}) {
        Mesh3D::Input input{cloud};
        input.HoleOption = EHoleOption::CreateWaterTightMesh;
        input.StopFillingIfIntersection = stops;
        const Mesh mesh = Mesh3D::Compute(input).Output.Mesh;
        // Either the hole stays open and nothing intersects, or the mesh is closed and the lid
        // cuts the ball.
        EXPECT_EQ(mesh.IsClosed(), !stops);
        EXPECT_EQ(mesh.Convert().HasSelfIntersection(nullptr, nullptr), !stops);
    }
}

// A hall that was scanned from within faces inwards.
TEST(Mesh3D, FacesTheScanner) {
    PointCloud cloud = CloudOf(SurfacePoints::Sphere(3000));
    cloud.Convert().SetScanningPosition({1.0, 2.0, 3.0});
    ASSERT_TRUE(cloud.IsScanningDirectionDefinedOnAllPoints());
    for (const double spacing : {0.0, 1.0}) {
        for (const bool ignores : {false, true}) {
            Mesh3D::Input input{cloud};
            input.MiniAverageDist = spacing;
            input.IgnoreScanDir = ignores;
            const auto [output, exitCode] = Mesh3D::Compute(input);
            ASSERT_EQ(exitCode, ExitCode::Success);
            EXPECT_EQ(output.Mesh.Convert().IsClosed(), 1);
            // The scanner stands inside, so its directions make the sphere face inwards, with a
            // negative volume. When they are ignored, the mesh is turned outwards as usual.
            EXPECT_EQ(output.Mesh.ComputeVolume() > 0.0, ignores);
        }
    }
}

TEST(Mesh3D, Progress) {
    const PointCloud cloud = CloudOf(SurfacePoints::Sphere(3000));
    Mesh3D::Input input{cloud};
    input.MiniAverageDist = -0.8;
    input.DeviationError = 0.1;
    EXPECT_DOUBLE_EQ(Mesh3D_internal(input).GetRatioAtStep(Mesh3D_internal::OctreeStep), 200.0 / 6999.0);
    EXPECT_DOUBLE_EQ(Mesh3D_internal(input).GetRatioAtStep(Mesh3D_internal::Orientation), 1.0);

    // The callback holds this by reference, so it must be declared before the thermometer and
    // outlive it.
    double last = 0.0;
    General::Thermometer progress("", [&](double position, const General::KylString&) {
        EXPECT_GE(position, last);
        last = position;
    });
    input.ProgressBar = &progress;
    EXPECT_EQ(Mesh3D::Compute(input).ExitCode, ExitCode::Success);
    // The shares of the stages are added up in floating point, so the end is compared with a
    // tolerance.
    EXPECT_NEAR(last, 1.0, 1e-9);

    const HandledExceptions handled;
    progress.RequestStop();
    const auto stopped = Mesh3D::Compute(input);
    EXPECT_EQ(stopped.ExitCode, ExitCode::UnexpectedError);
    EXPECT_TRUE(stopped.Output.Mesh.IsEmpty());
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
