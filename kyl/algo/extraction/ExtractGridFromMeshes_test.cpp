/*
 * Grids are taken of shapes whose heights, outline and node count follow from simple arithmetic,
 * and the clouds and borders are compared with these. Meshes go in by reference, with directions
 * and steps, and the exit code is read beside the grid. Refusals and hard meshes come last.
 */
#include "kyl/algo/extraction/ExtractGridFromMeshes.h"

#include <gtest/gtest.h>

#include "kyl/platform/Progress.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using ExitCode = ExtractGridFromMeshes::ExitCode;
constexpr GVector3 X = GVector3::XDir, Y = GVector3::YDir;

TEST(ExtractGridFromMeshes, HeightsLieOnASphereAndTheBorderJustInsideItsOutline) {
    const std::vector<Mesh> meshes{Shapes::Sphere(3)};
    // Both directions have length 3 and are perpendicular (2 + 2 - 4 = 0); coordinates that
    // ignored the length would come out three times too large.
    const GVector3 first(1, 2, 2), second(2, 1, -2), up = Cross(first, second).Normalized();
    const auto [grid, code] = ExtractGridFromMeshes::Compute({meshes, first, second, 0.11, 0.07});
    ASSERT_EQ(code, ExitCode::Success);
    const auto lower = Clouds::PointsOf(grid.LowerPoints), upper = Clouds::PointsOf(grid.UpperPoints);
    const auto coordinates = Clouds::PointsOf(grid.UpperGridCoordinates);
    // Each node stands for a cell of 0.11 * 0.07, so together they come near the area of the unit
    // disc, 3.14.
    EXPECT_NEAR(double(lower.size()) * 0.11 * 0.07, 3.12, 0.06);
    EXPECT_LT(FarthestFrom(meshes[0], lower), 1e-5);
    for (std::size_t i = 0; i < lower.size(); ++i) {
        const GVector3 p(upper[i]);
        ExpectNear(lower[i], upper[i] - 2.0 * std::abs(Dot(p, up)) * up, 0.2);
        ExpectNear(coordinates[i], {Dot(p, first) / 3.0, Dot(p, second) / 3.0, 0.0}, 1e-6);
    }
    EXPECT_TRUE(grid.BaseBorder.IsClosed());
    // The diagonal of a cell is 0.13, so the nodes just inside a circle of radius 1 have radii of
    // about 0.87 to 1.
    for (const GPointDouble& p : grid.BaseBorder) EXPECT_NEAR(GVector3(p).Length(), 0.93, 0.07);
}

TEST(ExtractGridFromMeshes, NodesWithOneHeightComeLast) {
    const std::vector<Mesh> meshes{Shapes::Sheet(4, 3), Shapes::Moved(Shapes::Sheet(2, 3), {2, 0, 0.5})};
    const auto compute = [&](double tolerance) {
        General::Thermometer gauge;
        // Only the fraction of the origin matters: steps of 1 through (10.5, -7.5) give columns at
        // 0.5 to 3.5 and rows at 0.5 to 2.5.
        auto grid = ExtractGridFromMeshes::Compute({meshes, X, Y, 1.0, 1.0, tolerance, {10.5, -7.5, 0}, &gauge}).Output;
        EXPECT_EQ(gauge.GetPosition(), 1.0);
        return grid;
    };
    const auto grid = compute(0.0);
    EXPECT_EQ(std::pair(grid.FirstCount, grid.SecondCount), std::pair(4, 3));
    ExpectNear(grid.GridOrigin, {0.5, 0.5, 0});
    ASSERT_EQ(grid.UpperPoints.GetPointCount(), 12u);
    // The raised sheet covers the columns 2.5 and 3.5, so their six nodes come first and node 6 is
    // the first with one height.
    ExpectNear(grid.UpperPoints.GetPoint(0), {2.5, 0.5, 0.5}, 1e-6);
    ExpectNear(grid.LowerPoints.GetPoint(0), {2.5, 0.5, 0}, 1e-6);
    ExpectNear(grid.UpperPoints.GetPoint(6), {0.5, 0.5, 0}, 1e-6);
    EXPECT_NEAR(grid.BaseBorder.GetLength(), 10.0, 1e-9);
    // A tolerance of 0.6 merges 0 and 0.5 into 0.25. No node has two heights then, so the list
    // ends with the last column.
    ExpectNear(compute(0.6).LowerPoints.GetPoint(11), {3.5, 2.5, 0.25}, 1e-6);
}

TEST(ExtractGridFromMeshes, ADeletedPartLeavesNoColumns) {
    // Triangles 24 and 25 are the small sheet, after the 4 * 3 * 2 of the large one. If it still
    // counted, the columns would run on to x = 1e6.
    Mesh mesh(Shapes::Together(Shapes::Sheet(4, 3), Shapes::Moved(Shapes::Sheet(1, 1), {1e6, 0, 0})));
    mesh.DeleteTriangles({24, 25});
    const std::vector<Mesh> meshes{mesh};
    const auto [grid, code] = ExtractGridFromMeshes::Compute({meshes, X, Y, 1.0, 1.0, 0.0, {0.5, 0.5, 0}});
    EXPECT_EQ(code, ExitCode::Success);
    EXPECT_EQ(std::pair(grid.FirstCount, grid.SecondCount), std::pair(4, 3));
}

// 0.3 / 0.1 is just below 3; in map coordinates no distance between columns is a whole number of steps.
TEST(ExtractGridFromMeshes, RoundingTakesNoRowAndPutsNoHeightOnAnotherNode) {
    for (const GPointDouble& corner : {GPointDouble(), HardInput::MapOrigin}) {
        // From the corner the patch spans -0.05 to 0.8 and 0 to 0.3: columns at 0 to 0.77 make 12,
        // and the 4 rows include both rims, which rounding could lose.
        const std::vector<Mesh> meshes{Shapes::Patch(
            1, 1, [&](double u, double v) { return corner + GVector3(0.85 * u - 0.05, 0.3 * v, u + v); })};
        const auto [grid, code] = ExtractGridFromMeshes::Compute({meshes, X, Y, 0.07, 0.1, 0.0, corner});
        ASSERT_EQ(code, ExitCode::Success);
        EXPECT_EQ(std::pair(grid.FirstCount, grid.SecondCount), std::pair(12, 4));
        EXPECT_EQ(grid.LowerPoints.GetPointCount(), 48u);
        EXPECT_LT(FarthestFrom(meshes[0], Clouds::PointsOf(grid.LowerPoints)), 1e-5);
        EXPECT_LT(FarthestFrom(meshes[0], Clouds::PointsOf(grid.UpperPoints)), 1e-5);
    }
}

TEST(ExtractGridFromMeshes, TheBorderKeepsToAConcaveOutline) {
    const auto star = [](double u, double v) {
        const double angle = 6.0 * u, radius = 2.0 + v * (4.0 + 2.5 * std::sin(5.0 * angle));
        return GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 0.0);
    };
    const std::vector<Mesh> meshes{Shapes::Patch(90, 1, star)};
    const auto [grid, code] = ExtractGridFromMeshes::Compute({meshes, X, Y, 0.1, 0.23});
    ASSERT_TRUE(grid.BaseBorder.IsClosed());
    // Neighbouring tips of the star are about 10 apart, so a border that cut across a notch would
    // have a far longer step.
    for (unsigned i = 1; i < grid.BaseBorder.GetPointCount(); ++i)
        EXPECT_LT((grid.BaseBorder[i] - grid.BaseBorder[i - 1]).Length(), 0.8);
}

TEST(ExtractGridFromMeshes, EachRefusalHasItsCode) {
    const std::vector<Mesh> sheet{Shapes::Sheet(1, 1)};
    // The list is empty as well: steps are checked before meshes.
    EXPECT_EQ(ExtractGridFromMeshes::Compute({{}, X, Y, 1, 0}).ExitCode, ExitCode::InvalidStep);
    EXPECT_EQ(ExtractGridFromMeshes::Compute({{}, X, Y, 1, 1}).ExitCode, ExitCode::NoMesh);
    EXPECT_EQ(ExtractGridFromMeshes::Compute({sheet, X, X + Y, 1, 1}).ExitCode, ExitCode::NotPerpendicular);
    // Columns lie 9 apart, at -4, 5 and so on, and miss the sheet between 0 and 1.
    EXPECT_EQ(ExtractGridFromMeshes::Compute({sheet, X, Y, 9, 1, 0, {5, 0, 0}}).ExitCode, ExitCode::NoSection);
    EXPECT_EQ(ExtractGridFromMeshes::Compute({sheet, X, GVector3::ZDir, 0.3, 0.3}).ExitCode, ExitCode::NoOutline);
    const std::vector<Mesh> bar{Shapes::Box({1, 1e4, 1})};
    // 1e4 / 1e-5 gives 1e9 rows, which with three columns exceed 2^30.
    EXPECT_EQ(ExtractGridFromMeshes::Compute({bar, X, Y, 0.3, 1e-5}).ExitCode, ExitCode::TooManyNodes);
    // 1e4 / 0.09 gives 111,111 columns, too many for one mesh although the nodes are far fewer
    // than 2^30.
    EXPECT_EQ(ExtractGridFromMeshes::Compute({bar, Y, X, 0.09, 0.5}).ExitCode, ExitCode::TooManyNodes);
}

TEST(ExtractGridFromMeshes, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [grid, code] =
            ExtractGridFromMeshes::Compute({{mesh}, X, Y, 0.13 * c.size, 0.17 * c.size, 0.0, c.origin});
        // Only a mesh that is empty or has no area may be refused; the checks below are for the
        // others.
        if (!c.Succeeds(code == ExitCode::Success, {"empty", "no area"})) return;
        EXPECT_FALSE(grid.LowerPoints.IsEmpty());
        EXPECT_LT(FarthestFrom(mesh, Clouds::PointsOf(grid.LowerPoints)), 1e-4);
        EXPECT_LT(FarthestFrom(mesh, Clouds::PointsOf(grid.UpperPoints)), 1e-4);
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
