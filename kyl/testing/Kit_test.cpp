// Other tests believe the shapes and the judge, so these are tried on answers known by hand.
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

#include <numbers>

#include "kyl/platform/Thread.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"

namespace kyl::Testing {
namespace {

using std::numbers::pi;

TEST(Kit, ShapesHaveTheirMeasures) {
    // The volumes are those of the smooth solids, for the torus 2 * pi * pi * 2.0 * 0.5 * 0.5 = pi
    // * pi, while round meshes have flat facets; hence the margin of one per cent.
    const struct {
        const char* name;
        GPolyhedron mesh;
        int eulerNumber;
        double volume;
    } solids[] = {
        {"box", Shapes::Box({1, 2, 3}, 3, {5, 5, 5}), 2, 6.0},
        {"globe", Shapes::Globe(2000, 1.0, {1, 2, 3}), 2, 4.0 * pi / 3.0},
        {"cylinder", Shapes::Cylinder(1.0, 2.0), 2, 2.0 * pi},
        {"torus", Shapes::Torus(2.0, 0.5, 48, 32), 0, pi * pi},
    };
    for (const auto& [name, mesh, eulerNumber, volume] : solids) {
        SCOPED_TRACE(name);
        ExpectSolid(mesh, eulerNumber);
        EXPECT_NEAR(mesh.GetVolume(), volume, 0.01 * volume);
    }
    // Two open ends of 10 edges each.
    EXPECT_EQ(CountFreeEdges(Shapes::Tube(1.0, 2.0, 10, 3)), 20u);
    // This star is a rhombus with the diagonals 4 and 2, so its area is 4.
    EXPECT_NEAR(Polylines::AreaFromAbove(Polylines::Star(2, 2.0, 1.0, {7, 7, 7})), 4.0, 1e-12);
    EXPECT_EQ(Polylines::DistanceTo(Polylines::Rectangle(4.0, 3.0), {1, 2, 0}), 1.0);
}

TEST(Kit, HardMeshesHaveTheFlawsOfTheirNames) {
    using Flaws = std::array<std::size_t, 4>;  // free edges, doubled edges, pinched vertices, flat triangles
    // The counts follow from the shapes: "edge of three" has 9 sides, of which 2 are linked, so 7
    // are free, and its edge from 0 to 1 occurs twice in that direction. "several pieces" owes its
    // 8 to the border of the sheet.
    const std::map<std::string, Flaws> expected{
        {"empty", {0, 0, 0, 0}},
        {"one triangle", {3, 0, 0, 0}},
        {"no area", {3, 0, 0, 1}},
        {"no area inside", {4, 0, 0, 1}},
        {"thin box", {0, 0, 0, 0}},
        {"holes", {41, 0, 0, 0}},
        {"several pieces", {8, 0, 0, 0}},
        {"unlinked seams", {48, 0, 0, 0}},
        {"edge of three", {7, 1, 2, 0}},
        {"pinched vertex", {0, 0, 1, 0}},
        {"turned and doubled", {20, 13, 12, 0}},
        {"map coordinates", {0, 0, 0, 0}},
    };
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        const Flaws found{CountFreeEdges(mesh), CountDoubledEdges(mesh), CountPinchedVertices(mesh),
                          CountFlatTriangles(mesh)};
        // at() throws for a name without a row, so a mesh added to HardInput needs one here.
        EXPECT_EQ(found, expected.at(name)) << name;
        ExpectSound(mesh, found[1]);
    }
    EXPECT_EQ(HardInput::Clouds().back().cloud.GetPointCount(), 200u);
    for (const auto& [name, line] : HardInput::Lines()) EXPECT_EQ(line.IsEmpty(), name == "empty");
}

TEST(Kit, TheJudgeObjects) {
    // Each macro demands exactly one failure, whose message holds the text. Free edges stop
    // ExpectSolid, while a wrong Euler number lets it go on.
    EXPECT_FATAL_FAILURE(ExpectSolid(Shapes::Sheet(2, 2)), "CountFreeEdges");
    EXPECT_NONFATAL_FAILURE(ExpectSolid(Shapes::Torus()), "EulerNumber");
    EXPECT_NONFATAL_FAILURE(ExpectNear(GVector3(std::nan(""), 0, 0), {}, 1.0), "nan");

    const GPolyhedron outer = Shapes::GriddedCube(4, 3.0), inner = Shapes::GriddedCube(3, 1.0, {1, 1, 1});
    // The inner cube reaches from 1 to 2 inside one from 0 to 3, so its faces are 1 away. The
    // other way, a corner such as (0, 0, 0) is farthest, sqrt(3) from (1, 1, 1).
    EXPECT_NEAR(DistanceFromTo(inner, outer), 1.0, 1e-12);
    EXPECT_NEAR(DistanceBetween(inner, outer), std::sqrt(3.0), 1e-12);
}

TEST(Kit, ThreadsAndGauge) {
    EXPECT_EQ(OnOneAndEightThreads(Multithread::TBBHelper::GetThreadCount), std::pair(1u, 8u));
    StoppingGauge gauge(0.5);
    // 0.4 stays below the limit of 0.5; the 0.2 after it makes 0.6.
    Thermometer(0.4, &gauge).ProgressUntilMaxi();
    EXPECT_FALSE(gauge.IsStopRequested());
    Thermometer(0.2, &gauge).ProgressUntilMaxi();
    EXPECT_TRUE(gauge.IsStopRequested());
}

}  // namespace
}  // namespace kyl::Testing
