/*
 * Checks the RMSE, density and coherency that a cloud gives to the triangles of a mesh, and the
 * single RMSE between two meshes. Measured runs an algorithm and reads back the number it left in
 * each triangle; Rmse, Density and Coherency fix its template arguments, so that tests can loop
 * over the three as plain functions. An empty list stands for failure, which the tests for
 * stopping and for hard input rely on. The expected values come from small shapes whose distances
 * and areas can be worked out by hand.
 */
#include <gtest/gtest.h>

#include "kyl/algo/analysis/ComputeTrianglesCoherency.h"
#include "kyl/algo/analysis/MeshCloudDensity.h"
#include "kyl/algo/analysis/MeshCloudRMSE.h"
#include "kyl/algo/analysis/MeshMeshRMSE.h"
#include "kyl/algo/analysis/TriangleMeasures_internal.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Inspections.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using Inspections::AreNear;
using Inspections::Values;

// By triangle; empty after a failure.
template <class Algorithm, class Datum>
Values Measured(Mesh mesh, const PointCloud& cloud, Thermometer* progress = nullptr) {
    // The algorithm writes into the mesh it is given, while the callers hold const ones; hence the
    // parameter by value.
    typename Algorithm::InOut edited{mesh};
    Values values;
    if (Algorithm::Compute({cloud, progress}, edited) == Algorithm::ExitCode::Success)
        for (Triangle* const t : mesh.GetTriangles()) values.push_back(Details::ScalarOf<Datum>(*t));
    return values;
}
Values Rmse(const Mesh& mesh, const PointCloud& cloud, Thermometer* progress = nullptr) {
    return Measured<MeshCloudRMSE, Data::ExtraData::MeshCloudRMSEExtraData>(mesh, cloud, progress);
}
Values Density(const Mesh& mesh, const PointCloud& cloud, Thermometer* progress = nullptr) {
    return Measured<MeshCloudDensity, Data::ExtraData::MeshCloudDensityExtraData>(mesh, cloud, progress);
}
Values Coherency(const Mesh& mesh, const PointCloud& cloud, Thermometer* progress = nullptr) {
    return Measured<ComputeTrianglesCoherency, Data::ExtraData::MeshTriangleCoherency>(mesh, cloud, progress);
}

Clouds::Points PointsOf(const GPolyhedron& mesh) { return Shapes::ToArrays(mesh).points; }
// Lies between 0 and side in x and y. Each cell gives two triangles, so 4 by 4 cells make 32 and 3
// by 3 make 18.
GPolyhedron Square(double side, int cells, double z = 0.0) {
    return Shapes::Patch(cells, cells, [=](double u, double v) { return GPointDouble(side * u, side * v, z); });
}

TEST(MeshAgainstCloud, CreditsEachPointToItsNearestTriangle) {
    // The first triangle has an area of 1, the second of 0.5.
    const Mesh mesh = Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {0, 1, 0}, {-1, 0, 0}}, {{0, 1, 2}, {0, 2, 3}});
    const PointCloud both = Clouds::From({{0.5, 0.25, 3}, {1, 0.25, -4}, {-3, 0, 0}, {std::nan(""), 0, 0}});
    // The first two points lie 3 and 4 off the first triangle: (9 + 16) / 2 = 12.5. The third is 2
    // away from the corner at -1 of the second. The NaN point counts nowhere.
    EXPECT_TRUE(AreNear(Rmse(mesh, both), {std::sqrt(12.5), 2.0}));
    // Two points on an area of 1 and one point on 0.5 both give 2.
    EXPECT_TRUE(AreNear(Density(mesh, both), {2.0, 2.0}));

    // A triangle without points keeps its RMSE, but not its density.
    const PointCloud first = Clouds::From({{0.5, 0.25, 0}});
    // The 2.0 is left over from the call of Rmse above, so that call has to come first, and on the
    // same mesh.
    EXPECT_TRUE(AreNear(Rmse(mesh, first), {0.0, 2.0}));
    EXPECT_TRUE(AreNear(Density(mesh, first), {1.0, 0.0}));

    // The points are 4/70 apart and the cells 1 wide, so each of the 32 triangles gets points, and
    // those lie 0.1 above it.
    EXPECT_TRUE(AreNear(Rmse(Square(4, 4), Clouds::From(PointsOf(Square(4, 70, 0.1)))), Values(32, 0.1)));
}

TEST(MeshAgainstCloud, FailsWhenItIsStopped) {
    const PointCloud cloud = Clouds::From(PointsOf(Square(4, 20)));
    const HandledExceptions handled;
    for (const auto measure : {Rmse, Density, Coherency}) {
        StoppingGauge gauge;
        // A function pointer carries no default argument, so the gauge has to be passed here, as
        // nullptr is in HardInput.
        EXPECT_TRUE(measure(Square(4, 2), cloud, &gauge).empty());
    }
}

TEST(MeshMeshRMSE, LooksOneWayAndLeavesOutWhatHasNoPlace) {
    Mesh small = Square(1, 2, 0.1);
    const Mesh large = Square(2, 1);
    EXPECT_NEAR(MeshMeshRMSE::Compute({small, large}).Output.RMSE, 0.1, 1e-12);
    // The four corners of the large square have squared distances of 0.01, 1.01, 1.01 and 2.01 to
    // the small one, and their mean is 1.01.
    EXPECT_NEAR(MeshMeshRMSE::Compute({large, small}).Output.RMSE, std::sqrt(1.01), 1e-12);

    // The vertices that remain are still 0.1 away, so the RMSE stays as it was. With no vertex
    // left there is nothing to average, and that is an error.
    small.GetVertex(0).Position.InitInvalid();
    EXPECT_NEAR(MeshMeshRMSE::Compute({small, large}).Output.RMSE, 0.1, 1e-12);
    for (MeshVertex* const v : small.GetVertices()) v->Position.InitInvalid();
    EXPECT_EQ(MeshMeshRMSE::Compute({small, large}).ExitCode, MeshMeshRMSE::ExitCode::InternalError);
}

TEST(ComputeTrianglesCoherency, FindsTrianglesAcrossAHole) {
    // The hole is the middle one of 3 by 3 cells, each 30 points wide.
    const auto isInHole = [](const GPointDouble& p) {
        // Just under half a cell's 3, so the points on the border of the hole, 1.5 from its
        // middle, stay and the neighbouring triangles keep their edges covered.
        return std::max(std::abs(p.x - 4.5), std::abs(p.y - 4.5)) < 1.45;
    };
    Clouds::Points points = PointsOf(Square(9, 90));
    std::erase_if(points, isInHole);
    const PointCloud cloud = Clouds::From(points);
    const Mesh mesh = Square(9, 3);
    const Values values = Coherency(mesh, cloud);
    ASSERT_EQ(values.size(), 18u);
    for (const Triangle* const t : mesh.GetTriangles()) {
        // The centroids in the middle cell are at most 0.5 from 4.5 in x and y, those of the other
        // cells at least 2.5 in one of them, so the same test tells the triangles apart.
        if (isInHole((t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3.0)))
            EXPECT_LT(values[t->TableIndex], 0.2);
        else
            EXPECT_GT(values[t->TableIndex], 0.5);
    }
    // Whatever the algorithm needs for the points must not stay behind in the caller's cloud.
    EXPECT_EQ(cloud.Convert().GetExtraDataCount(), 0u);
}

TEST(ComputeTrianglesCoherency, BearsOutAMeshOfTheCloudsOwnPoints) {
    const Mesh ball = Shapes::Sphere(3);
    const Values values = Coherency(ball, Clouds::From(PointsOf(ball.Convert())));
    // The minimum of an empty range is undefined, so a failure has to end the test here.
    ASSERT_FALSE(values.empty());
    EXPECT_GT(std::ranges::min(values), 0.5);
}

TEST(ComputeTrianglesCoherency, IsZeroOffTheCloudAndBetweenWalls) {
    const Clouds::Points floor = PointsOf(Square(2, 20));
    // The mesh floats 0.5 above points that are 0.1 apart, and must get exactly zero.
    EXPECT_EQ(Coherency(Square(2, 1, 0.5), Clouds::From(floor)), Values(2, 0.0));

    // This triangle lies on the floor, but for one corner that has climbed the wall.
    Clouds::Points wall;
    for (const GPointDouble& p : floor) wall.emplace_back(p.x, -0.1, p.y);
    // One corner is 0.4 up in the plane of the wall, the other two are on the floor at y = 1.9.
    // With the floor alone the triangle still counts for something; the wall's points take that
    // away.
    const Mesh leaning = Shapes::FromArrays({{1, -0.1, 0.4}, {1.5, 1.9, 0}, {0.5, 1.9, 0}}, {{0, 1, 2}});
    EXPECT_GT(Coherency(leaning, Clouds::From(floor)).at(0), 0.0);
    EXPECT_EQ(Coherency(leaning, Clouds::From(floor, wall)).at(0), 0.0);
}

TEST(TriangleMeasures, HardInput) {
    const auto measureAll = [](const Mesh& mesh, const PointCloud& cloud, const HardCase& c) {
        for (const auto measure : {Rmse, Density, Coherency}) {
            const Values values = measure(mesh, cloud, nullptr);
            c.Succeeds(!values.empty(), {"empty"});
            // Written as two comparisons that must hold, so that a NaN fails too.
            for (const double value : values) EXPECT_TRUE(value >= 0.0 && value <= (measure == Coherency ? 1.0 : 1e20));
        }
    };
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        // The sphere takes the size and origin of the case, so that it lies where the cloud does.
        measureAll(Shapes::Moved(Shapes::Sphere(1, c.size), GVector3(c.origin)), cloud, c);
    });
    OnHardMeshes([&](Mesh& mesh, const HardCase& c) {
        PointCloud cloud;
        for (const GPointDouble& p : PointsOf(Shapes::Sphere(1))) cloud.AddPoint(c.At(p.x, p.y, p.z));
        measureAll(mesh, cloud, c);
        const auto [output, code] = MeshMeshRMSE::Compute({mesh, mesh});
        c.Succeeds(code == MeshMeshRMSE::ExitCode::Success, {"empty"});
        EXPECT_LT(output.RMSE, 1e-8);
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
