/*
 * Scan sends random rays from Station into a scene given by a range function, and MeshOf meshes
 * the cloud, expecting success, a sound mesh and triangles that face the station. The tests then
 * compare closedness, pieces, areas and counts with what can be worked out from the scene. One
 * test drives the engine directly, to see that a single instance survives a stop and a change of
 * criteria. The last two turn to invalid input and to hard clouds.
 */
#include "kyl/algo/reconstruction/spherical/SphericalMesh.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/reconstruction/spherical/SphericalMeshingEngine.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = SphericalMesh::ExitCode;

const GPointDouble Station(10.0, -20.0, 3.0);

// The range is asked for unit directions; below 0 the ray meets nothing.
template <class Range>
PointCloud Scan(int rays, const Range& range) {
    Random random;
    PointCloud cloud;
    // The range is called twice for a ray that hits, so it must give the same answer both times.
    for (int i = 0; i < rays; ++i)
        if (const GVector3 ray = random.Direction(); range(ray) >= 0.0) cloud.AddPoint(Station + ray * range(ray));
    return cloud;
}
// The walls lie 2 from the station: the ray (0.6, 0.8, 0) gets 2 / 0.8 = 2.5 and ends at (1.5, 2,
// 0). Sides of 4 make 6 * 16 = 96.
double InRoom(const GVector3& ray) { return 2.0 / ray.MaxAbs(); }  // a cube with an area of 96

// Takes the criteria from the input, but sets the cloud and the centre itself, so callers leave
// these out.
Mesh MeshOf(const PointCloud& cloud, SphericalMesh::Input input = {}) {
    input.CloudOfPoints = &cloud;
    input.Center = &Station;
    const auto [mesh, code] = SphericalMesh::Compute(input);
    EXPECT_EQ(code, ExitCode::Success);
    ExpectSound(mesh);
    for (const Triangle* t : mesh.Convert().Triangles) EXPECT_GT(Dot(t->GetNormal(0), Station - t->Corner(0)), 0.0);
    return mesh;
}

TEST(SphericalMesh, ARoomIsClosedAndFacesTheScanner) {
    PointCloud cloud = Scan(4000, InRoom);
    // A point at the centre has no direction. It must be left out, so the count below stays at
    // 4000.
    cloud.AddPoint(Station);
    const Mesh mesh = MeshOf(cloud);
    EXPECT_TRUE(mesh.IsClosed());
    EXPECT_EQ(mesh.GetVertexCount(), 4000u);
    // Triangles that span an edge of the room cut it off, so the area doesn't come out exactly.
    EXPECT_NEAR(mesh.ComputeSurface(), 96.0, 3.0);
    GVector3 direction;
    // A vertex carries the direction towards the scanner, not the ray that went out; 0.99 allows
    // some 8 degrees.
    mesh.GetVertex(7).ScanningDirectionGet(direction);
    EXPECT_GT(Dot(direction, (Station - mesh.GetVertex(7).Position).Normalized()), 0.99);
}

TEST(SphericalMesh, TheSkyStaysOpen) {
    const Mesh mesh = MeshOf(Scan(3000, [](const GVector3& ray) { return ray.z < 0.3 ? InRoom(ray) : -1.0; }));
    // One piece with one border, like a disc, gives 1; a closed sphere would give 2.
    EXPECT_EQ(EulerNumber(mesh), 1);
    // The highest hits lie in the room's corners, at 0.3 * 2 / 0.675 = 0.89 above the station.
    EXPECT_LT(mesh.ComputeBoundingBox().GetUpperPt().z, Station.z + 1.0);
}

TEST(SphericalMesh, SpacingThresholdAndBudgetLeavePointsOut) {
    const PointCloud cloud = Scan(3000, InRoom);
    for (const SphericalMesh::Input& input :
         {SphericalMesh::Input{.SamplingDistance = 0.6}, {.DistanceThreshold = 0.05}, {.MaxVertexCount = 1000}}) {
        const Mesh mesh = MeshOf(cloud, input);
        // All 3000 points would give 2 * 3000 - 4 triangles. Spacing and threshold must leave no
        // more than about a third of them, yet the room must stay mostly covered.
        EXPECT_LE(mesh.GetTriangleCount(), input.MaxVertexCount == 1000 ? 1130u : 2000u);  // of 5996
        EXPECT_GT(mesh.ComputeSurface(), 70.0);
    }
}

TEST(SphericalMesh, CriteriaPartAShieldFromTheWallBehindIt) {
    // A triangle that bridges shield and wall has a side of at least 5 - 2 = 3, while neighbours
    // on the wall are some 0.3 apart.
    const PointCloud cloud = Scan(3000, [](const GVector3& ray) { return ray.x > 0.9 ? 2.0 : 5.0; });
    EXPECT_EQ(MeshOf(cloud, {.UpperLimit = 1.5}).CountPieces(false), 2u);
    EXPECT_EQ(MeshOf(cloud, {.FinishValue = 0.9}).CountPieces(false), 2u);
    EXPECT_EQ(MeshOf(cloud, {.FinishValue = -3.0, .FinishCount = 10}).CountPieces(false), 2u);
    // LowerLimit outranks the other two: even the bridging sides, a little over 3, are below 5, so
    // nothing goes.
    EXPECT_TRUE(MeshOf(cloud, {.FinishValue = 0.01, .LowerLimit = 5.0, .UpperLimit = 0.1}).IsClosed());

    const Mesh both = MeshOf(cloud, {.UpperLimit = 1.5}),
               wall = MeshOf(cloud, {.UpperLimit = 1.5, .FinishCount = 1000});
    // The shield takes a twentieth of the directions, far fewer than 1000 triangles, so the second
    // mesh lacks it and the difference is its size.
    const std::uint32_t shield = both.GetTriangleCount() - wall.GetTriangleCount();
    // A piece stays if it has at least FinishCount + 2 triangles: a shield of 300 goes at 299 and
    // stays at 298.
    EXPECT_EQ(MeshOf(cloud, {.UpperLimit = 1.5, .FinishCount = shield - 1}).CountPieces(false), 1u);
    EXPECT_EQ(MeshOf(cloud, {.UpperLimit = 1.5, .FinishCount = shield - 2}).CountPieces(false), 2u);
}

TEST(SphericalMesh, HolesOfUpToFourEdgesAreClosed) {
    for (const int corners : {3, 4, 5}) {  // around one point that lies far behind the wall
        SCOPED_TRACE(corners);
        // The gap around the z axis is some 0.7 wide at the height of the ring, so no ray puts a
        // point inside the ring.
        PointCloud cloud = Scan(3000, [](const GVector3& ray) { return ray.z < 0.99 ? 5.0 : -1.0; });
        for (int k = 0; k < corners; ++k) {
            const double angle = 2.0 * std::numbers::pi * k / corners;
            cloud.AddPoint(Station + GVector3(0.2 * std::cos(angle), 0.2 * std::sin(angle), 5.0));
        }
        // Its sides to the ring are about 10 long, above the limit of 3. Its triangles go, and
        // leave a hole with as many edges as the ring has corners.
        cloud.AddPoint(Station + GVector3(0.01, 0.02, 15.0));
        const Mesh mesh = MeshOf(cloud, {.UpperLimit = 3.0});
        EXPECT_EQ(CountFreeEdges(mesh), corners == 5 ? 5u : 0u);
        EXPECT_EQ(mesh.GetVertexCount(), cloud.GetPointCount() - 1);
    }
}

TEST(SphericalMeshingEngine, ServesAgainAfterAStopAndAfterOtherCriteria) {
    const PointCloud cloud = Scan(3000, InRoom);
    // The negative spacing counts as none, and Create cuts the huge budget down to what a mesh can
    // number.
    const auto engine = SphericalMeshingEngine::Create(cloud, Station, -1.0, 0.0, ~std::uint64_t{0});
    StoppingGauge gauge(0.5);
    EXPECT_THROW(engine->ComputeMesh(0.0, 0.0, 0.0, nullptr, 0, &gauge), Exception::E_Escape);
    double range[2] = {};
    const Mesh all = engine->ComputeMesh(0.0, 0.0, 0.0, range, 0, nullptr);
    EXPECT_EQ(all.GetTriangleCount(), 5996u);
    // Just below the least of the longest sides no triangle passes; at the greatest of them, all
    // do.
    EXPECT_TRUE(engine->ComputeMesh(0.0, 0.0, 0.99 * range[0], nullptr, 0, nullptr).IsEmpty());
    EXPECT_EQ(CornersOf(engine->ComputeMesh(0.0, 0.0, range[1], nullptr, 0, nullptr)), CornersOf(all));
}

TEST(SphericalMesh, TellsWhyItFailed) {
    const HandledExceptions handled;
    const PointCloud empty, room = Scan(500, InRoom);
    StoppingGauge gauge(0.5);
    // The first input is wrong in three ways and the second in two, so the codes also fix the
    // order of the checks: spacing, vertex count, cloud.
    EXPECT_EQ(SphericalMesh::Compute({&empty, &Station, -0.5, 0.0, 0}).ExitCode, ExitCode::InvalidSamplingDistance);
    EXPECT_EQ(SphericalMesh::Compute({&empty, &Station, 0.0, 0.0, 0}).ExitCode, ExitCode::InvalidMaxVertexCount);
    EXPECT_EQ(SphericalMesh::Compute({&empty, &Station}).ExitCode, ExitCode::EmptyCloud);
    // Here a stop comes back as a code, while the engine lets E_Escape through.
    EXPECT_EQ(SphericalMesh::Compute({.CloudOfPoints = &room, .Center = &Station, .ProgressBar = &gauge}).ExitCode,
              ExitCode::UnexpectedError);
}

TEST(HardClouds, SphericalMesh) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const GPointDouble center = c.At(0.01, 0.02, 0.03);
        const auto [mesh, code] =
            SphericalMesh::Compute({.CloudOfPoints = &cloud, .Center = &center, .FinishValue = -5.0});
        if (c.Succeeds(code == ExitCode::Success, {"empty"})) c.ExpectSound(mesh);
        if (c.Is({"duplicates", "not finite", "one at 1e13", "map coordinates", "tiny", "huge"})) {
            EXPECT_GT(mesh.GetVertexCount(), 280u);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
