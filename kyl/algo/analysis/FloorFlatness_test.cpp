/*
 * Checks flatness measurements of clouds and meshes against known shapes, against planes fitted
 * one cylinder at a time, and on hard input. The Measure helpers build the search tree and then
 * run the algorithm, which writes its heights into the cloud or mesh itself; the tests read them
 * back from there as values. So a test that measures the same data again starts from what the run
 * before left behind. Points without a height carry a huge mark instead, which the comparisons
 * have to allow for or rule out.
 */
#include <gtest/gtest.h>

#include "kyl/algo/analysis/CloudFloorFlatness.h"
#include "kyl/algo/analysis/FloorFlatnessInternal.h"
#include "kyl/algo/analysis/MeshFloorFlatness.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using Inspections::Values;
using Inspections::ValuesOf;
using CloudCode = CloudFloorFlatness::ExitCode;
using MeshCode = MeshFloorFlatness::ExitCode;

constexpr double NotMeasured = 1.9e37;  // and more

// The tree must be complete before the call, or the result would be NoSearchTree.
CloudCode Measure(PointCloud& cloud, double ruler, Thermometer* progress = nullptr) {
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    CloudFloorFlatness::InOut floor{cloud};
    return CloudFloorFlatness::Compute({ruler, progress}, floor);
}

MeshCode Measure(Mesh& mesh, double ruler) {
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    MeshFloorFlatness::InOut floor{mesh};
    return MeshFloorFlatness::Compute({ruler}, floor);
}

// 4 by 4, tilted by 2 %, with a bump of 10 mm that is 0.2 wide.
bool IsOnBump(double x, double y) { return std::hypot(x - 2.3, y - 1.6) < 0.1; }
// Over a length of 4 u the floor rises by 0.08 u, which makes the 2 %. The planes take up this
// tilt, so only the bump should be left in the heights.
Mesh BumpyFloor() {
    return Shapes::Patch(60, 60, [](double u, double v) {
        return GPointDouble(4 * u, 4 * v, 0.08 * u + (IsOnBump(4 * u, 4 * v) ? 0.01 : 0.0));
    });
}

TEST(FloorFlatness, ReadsABumpButNoTilt) {
    Mesh mesh = BumpyFloor();
    const Clouds::Points points = Shapes::ToArrays(mesh.Convert()).points;
    PointCloud cloud = Clouds::From(points);
    ASSERT_EQ(Measure(mesh, 2.0), MeshCode::Success);
    ASSERT_EQ(Measure(cloud, 2.0), CloudCode::Success);

    Values expected;
    // The bump covers about 1 % of a full cylinder of radius 1, so it lifts the plane by some 0.1
    // mm, well within the tolerance of 1 mm.
    for (const GPointDouble& p : points) expected.push_back(IsOnBump(p.x, p.y) ? 0.01 : 0.0);
    EXPECT_TRUE(Inspections::AreNear(ValuesOf(mesh.Convert()), expected, 0.001));
    EXPECT_TRUE(Inspections::AreNear(ValuesOf(cloud.Convert()), expected, 0.001));
    float min = 1.0f, max = 0.0f;
    ASSERT_EQ(mesh.Convert().GetGradientRange(min, max), 0);
    EXPECT_NEAR(max, 0.01, 0.001);
    EXPECT_NEAR(cloud.Convert().GetValMax(), 0.01, 0.001);
    // Planes lifted by the bump leave the floor around it slightly below them.
    EXPECT_LT(cloud.Convert().GetValMin(), 0.0f);
}

TEST(FloorFlatness, AgreesWithEveryCylinderFittedByItself) {
    Random random(3);
    // The two corners fix the box. With radius 1 that gives 7 by 5 axes and 0.9 left beyond the
    // last ones, more than the 0.866 that they cover, so the grid grows to 8 by 6.
    Clouds::Points points{{0, 0, 0}, {6.9, 4.9, 0}};  // so wide that the last cylinders miss some of the edges
    for (int i = 0; i < 400; ++i) points.push_back(random.Point({0, 0, -0.02}, {6.9, 4.9, 0.02}));
    const PointCloud cloud = Clouds::From(points);
    // Read back, so that the expected heights come from the coordinates that the cloud holds.
    points = Clouds::PointsOf(cloud);
    const GPointDouble corner = cloud.ComputeBoundingBox().GetLowerPt();

    Values expected(points.size(), Inspections::None);
    // Fits one cylinder by brute force and keeps the height of largest magnitude, but only for
    // points without a height in former. Points on the rim count as inside, as they do for clouds.
    const auto lay = [&](int column, int row, const Values& former) {
        const auto isInside = [&](const GPointDouble& p) {
            return std::hypot(p.x - corner.x - column, p.y - corner.y - row) <= 1.0;
        };
        GPointDouble centre;
        GVector3 normal;
        if (Clouds::From(Clouds::PointsOf(cloud, isInside)).Convert().BestPlane(centre, normal, nullptr) != 0) return;
        for (std::size_t i = 0; i < points.size(); ++i) {
            // The normal may come out either way; turned upwards, it gives heights the sign that
            // the algorithm uses.
            const double height = Dot(points[i] - centre, normal.z < 0.0 ? -normal : normal);
            if (isInside(points[i]) && former[i] == Inspections::None &&
                (expected[i] == Inspections::None || std::abs(height) > std::abs(expected[i])))
                expected[i] = height;
        }
    };
    const Values none = expected;
    for (int node = 0; node < 7 * 5; ++node) lay(node % 7, node / 7, none);
    // A copy is needed: if lay looked at the growing results instead, the first of the further
    // cylinders would shut out the others, and the largest height might be lost.
    const Values former = expected;  // further ones, beyond the last edges, measure only what these left out
    // The old nodes come up again but change nothing, because every point they can measure has a
    // height in former.
    for (int node = 0; node < 8 * 6; ++node) lay(node % 8, node / 8, former);
    // The results must be equal to the last bit, however the threads share the cylinders. Each run
    // gets a clone, as measuring writes into the cloud.
    const auto [one, eight] = OnOneAndEightThreads([&] {
        PointCloud copy = cloud.Clone();
        EXPECT_EQ(Measure(copy, 2.0), CloudCode::Success);
        return ValuesOf(copy.Convert());
    });
    EXPECT_EQ(one, eight);
    EXPECT_TRUE(Inspections::AreNear(one, expected, 1e-7));
}

TEST(FloorFlatness, MeasuresAllOfAFloorThatEndsJustBeforeACylinder) {
    PointCloud cloud;
    // With radius 0.5 the last axis is at 7.5 both times. An end at 7.9 lies 0.8 radii beyond it,
    // covered along the sides, but the corner is 1.13 radii away. An end at 7.95 lies 0.9 radii
    // beyond, so the sides need more cylinders, too.
    for (const int count : {159, 160}) {  // up to 7.9, where only the corner is bare, and up to 7.95
        Clouds::Points points;
        for (int i = 0; i < count * count; ++i) points.push_back({i % count * 0.05, i / count * 0.05, 0.0});
        cloud = Clouds::From(points);
        ASSERT_EQ(Measure(cloud, 1.0), CloudCode::Success);
        // The mark of a point left out is huge, so this also fails if any point wasn't measured.
        EXPECT_LT(std::ranges::max(ValuesOf(cloud.Convert())), 1e-6);
    }

    // Alone in its cylinders, the point keeps the mark, which the updated range must leave out.
    cloud.AddCloud(Clouds::From({{20, 20, 0}}));  // too far for any plane
    ASSERT_EQ(Measure(cloud, 1.0), CloudCode::Success);
    float min = 0.0f, max = 0.0f;
    EXPECT_EQ(cloud.Convert().GetGradientRange(min, max, /*update=*/true), 0);
    EXPECT_LT(max, 1e-6f);
}

TEST(FloorFlatness, KeepsColoursHoweverOftenItRuns) {
    Mesh mesh = BumpyFloor();
    PointCloud cloud = Clouds::From(Shapes::ToArrays(mesh.Convert()).points);
    cloud.Convert().SetColor(1.0f, 0.0f, 0.0f, true);
    mesh.Convert().SetType(GPolyhedron::RgbColor);
    for (MeshVertex* const v : mesh.GetVertices()) v->Colour.SetRGB(1.0f, 0.0f, 0.0f);
    // The second run starts from the types that the first one set, and the colours must survive
    // that as well.
    for (int run = 0; run < 2; ++run) {
        ASSERT_EQ(Measure(mesh, 2.0), MeshCode::Success);
        ASSERT_EQ(Measure(cloud, 2.0), CloudCode::Success);
        EXPECT_EQ(mesh.Convert().GetType(), GPolyhedron::CompressedValue);
        EXPECT_EQ(mesh.GetVertex(7).Colour.GetColorRef(), 0xFF);
        EXPECT_EQ(cloud.Convert().GetType(), GCloud::Intensity);
        EXPECT_EQ(cloud.Convert().GetAddressOfColorValue(7)->GetColorRef(), 0xFF);
        EXPECT_NEAR(std::ranges::max(ValuesOf(cloud.Convert())), 0.01, 0.001);
    }
}

TEST(FloorFlatness, TellsWhatItCannotMeasure) {
    Mesh mesh = Shapes::Sheet(4, 4);
    PointCloud cloud = Clouds::From(Shapes::ToArrays(mesh.Convert()).points);
    CloudFloorFlatness::InOut withCloud{cloud};
    MeshFloorFlatness::InOut withMesh{mesh};
    // The ruler is invalid here, too, but the missing tree is reported first.
    EXPECT_EQ(CloudFloorFlatness::Compute({0.0}, withCloud), CloudCode::NoSearchTree);
    EXPECT_EQ(MeshFloorFlatness::Compute({0.0}, withMesh), MeshCode::NoSearchTree);
    // On a sheet 4 wide, 1e-5 asks for some 800,001 axes each way, far too many to number in 32
    // bits.
    for (const double ruler : {0.0, -1.0, 1e-5, 1e-300, std::nan("")}) {
        EXPECT_EQ(Measure(cloud, ruler), CloudCode::InvalidRulerLength) << ruler;
        EXPECT_EQ(Measure(mesh, ruler), MeshCode::InvalidRulerLength) << ruler;
    }
    {
        const HandledExceptions handled;
        StoppingGauge gauge;
        // The ruler itself is valid, so only the gauge can end this run. The type checked below
        // shows that the failed runs left no values in the cloud.
        EXPECT_EQ(Measure(cloud, 3.0, &gauge), CloudCode::UnexpectedError);
    }
    EXPECT_EQ(cloud.Convert().GetType(), GCloud::NoValue);

    // The neighbours of a node lie on the rim of its cylinder: that is inside for a cloud, and outside for a mesh.
    EXPECT_EQ(Measure(mesh, 2.0), MeshCode::NothingMeasured);
    // In a corner, the cylinder holds its own point and two on the rim: just the three that a
    // plane takes.
    ASSERT_EQ(Measure(cloud, 2.0), CloudCode::Success);
    EXPECT_EQ(ValuesOf(cloud.Convert()), Values(25, 0.0));

    // Each point is alone in its cylinder. For a cloud that still counts as a success, with marks
    // everywhere and a range from 0 to 0.
    ASSERT_EQ(Measure(cloud, 0.001), CloudCode::Success);
    EXPECT_GT(std::ranges::min(ValuesOf(cloud.Convert())), NotMeasured);
    EXPECT_EQ(cloud.Convert().GetValMin(), 0.0f);
    EXPECT_EQ(cloud.Convert().GetValMax(), 0.0f);
}

TEST(FloorFlatness, CountsCylinders) {
    const auto count = [](double spacing) {
        return Details::FloorFlatnessInternal::GetNumberOfCylinders({{1, 1, 1}, {11, 5, 9}}, GVector3::ZDir, spacing);
    };
    // The box is 10 by 4 seen from above: 10 / 3 + 1 is cut to 4, and 4 / 3 + 1 to 2. Its height
    // of 8 doesn't count.
    EXPECT_EQ(count(3.0), std::pair(4u, 2u));
    EXPECT_EQ(count(0.0), std::pair(0u, 0u));
}

TEST(FloorFlatness, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const std::size_t count = cloud.GetPointCount();
        if (!c.Succeeds(Measure(cloud, c.size) == CloudCode::Success, {"empty"})) return;
        EXPECT_EQ(cloud.GetPointCount(), count);
        // A point may stay unmeasured here; the meshes below get a longer ruler, and each of their
        // values must be a real height.
        for (const double value : ValuesOf(cloud.Convert()))
            EXPECT_TRUE(std::abs(value) <= 4.0 * c.size || value > NotMeasured || c.Is({"one at 1e13"})) << value;
    });
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        if (!c.Succeeds(Measure(mesh, 10.0 * c.size) == MeshCode::Success, {"empty", "no area"})) return;
        for (const double value : ValuesOf(mesh.Convert())) EXPECT_LE(std::abs(value), 4.0 * c.size);
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
