/*
 * Checks flattening and cutting by properties that a good result must have, with few fixed
 * coordinates. The flatteners write texture coordinates onto the mesh they are given, so those
 * tests read their result from the input. UnwrapUV returns new meshes, and ExpectAtlas compares
 * their triangles with those of the source. Both ways lead through ExpectFillsUnitSquare;
 * ExpectSimilarImage adds the stricter demand for surfaces that can be laid flat without
 * distortion.
 */
#include "kyl/algo/parametrization/UnwrapUV.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/algo/parametrization/LSCM.h"
#include "kyl/algo/parametrization/Manifoldize.h"
#include "kyl/algo/parametrization/PlainUVComputation.h"
#include "kyl/algo/parametrization/UVUnwrapper.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Parametrization {
namespace {

using namespace Testing;
using Data::ExtraData::TriangleUVCoords;
using Math::Algebra::Point2D;
using PMPWrapper::PlainUVComputation;

const int UVType = General::GetFactoryTypeId<TriangleUVCoords>();

// The remainder lets callers ask for corner k + 1 when they go round a triangle: 3 becomes 0.
Point2D UVOf(const Triangle& t, int corner) {
    return static_cast<const TriangleUVCoords*>(t.ExtraData.GetExtraData(UVType))->GetCoords(corner % 3);
}

void ExpectFillsUnitSquare(const Mesh& chart) {
    ASSERT_TRUE(chart.IsExtraDataDefinedOnAllTriangles(UVType));
    // Both axes share one minimum and one maximum, so a narrow image passes if it spans the square
    // in one direction: 0 to 1 by 0 to 0.25 still gives the pair (0, 1). The comparison is exact.
    double low = 1.0, high = 0.0;
    for (const Triangle* t : chart.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            low = std::min({low, UVOf(*t, k).x, UVOf(*t, k).y});
            high = std::max({high, UVOf(*t, k).x, UVOf(*t, k).y});
        }
    EXPECT_EQ(std::pair(low, high), std::pair(0.0, 1.0));
}

void ExpectSimilarImage(const Mesh& mesh) {
    ExpectFillsUnitSquare(mesh);
    std::vector<double> scales;
    for (const Triangle* t : mesh.GetTriangles()) {
        // A positive cross product means that the image keeps its turning direction and has an
        // area.
        EXPECT_GT(Cross(UVOf(*t, 1) - UVOf(*t, 0), UVOf(*t, 2) - UVOf(*t, 0)), 0.0);
        for (int k = 0; k < 3; ++k)
            scales.push_back((UVOf(*t, k + 1) - UVOf(*t, k)).Length() /
                             (t->Corner((k + 1) % 3) - t->Corner(k)).Length());
    }
    // Where all edges are scaled by the same factor, each triangle is similar to its image, so
    // this covers the angles as well.
    EXPECT_NEAR(std::ranges::max(scales) / std::ranges::min(scales), 1.0, 1e-4);
}

// A surface that bends in one direction only, so its facets can be rolled out without stretching.
// Half a turn leaves it open along the sides, which gives the border that flattening needs.
Mesh HalfCylinder(double size, const GPointDouble& origin, int across = 12, int along = 8) {
    return Shapes::Patch(across, along, [&](double u, double v) {
        return origin + GVector3(std::cos(std::numbers::pi * u), std::sin(std::numbers::pi * u), 2 * v) * size;
    });
}

// The triangles that have an area, in an order that doesn't depend on the meshes that hold them.
std::vector<std::array<double, 9>> TrianglesOf(const std::vector<Mesh>& meshes) {
    std::vector<std::array<double, 9>> all;
    for (const Mesh& mesh : meshes)
        for (const Triangle* t : mesh.GetTriangles()) {
            if (t->GetArea() == 0.0) continue;
            auto& numbers = all.emplace_back();
            // The corner is i / 3 and the axis i % 3, so i = 5 is z of corner 1. The order of the
            // corners counts: a triangle that was turned over doesn't equal its former self.
            for (int i = 0; i < 9; ++i) numbers[i] = t->Corner(i / 3)[i % 3];
        }
    std::ranges::sort(all);
    return all;
}

void ExpectAtlas(const std::vector<Mesh>& charts, const Mesh& mesh) {
    // As sorted lists, these differ if a triangle is missing, doubled, moved or turned over.
    EXPECT_EQ(TrianglesOf(charts), TrianglesOf({mesh}));
    for (const Mesh& chart : charts) {
        ExpectSound(chart);
        ExpectFillsUnitSquare(chart);
        EXPECT_LE(Details::ComputeMinMaxAreaTextureRatio(chart).Ratio, 2.0);
        for (const Triangle* t : chart.GetTriangles())  // no image lies face down, but for slivers
            EXPECT_GT(Cross(UVOf(*t, 1) - UVOf(*t, 0), UVOf(*t, 2) - UVOf(*t, 0)), -1e-5);
    }
}

TEST(LSCM, RollsOutHalfACylinder) {
    // The same shape at the origin, far from it and tiny: neither position nor size may affect the
    // image.
    const std::pair<double, GPointDouble> cases[] = {{1.0, {}}, {1.0, HardInput::MapOrigin}, {1e-5, {}}};
    for (const auto& [size, origin] : cases) {
        Mesh mesh = HalfCylinder(size, origin);
        ASSERT_EQ(LSCM::Compute({mesh}), LSCM::ExitCode::Success);
        ExpectSimilarImage(mesh);
    }
    Mesh mesh = HalfCylinder(1.0, HardInput::MapOrigin);
    ASSERT_TRUE(PlainUVComputation(mesh));
    ExpectSimilarImage(mesh);
    EXPECT_LT(DistanceBetween(mesh, HalfCylinder(1.0, HardInput::MapOrigin)), 1e-6);
}

// The equations of the largest one are taken apart before they are solved.
TEST(LSCM, KeepsTheProportionsOfFineMeshes) {
    constexpr int Spokes = 1500;
    std::vector<GPointDouble> points{{0, 0, 1}};
    std::vector<std::array<unsigned, 3>> triangles;
    // A flat fan around point 0, with 1501 rim points for 1500 triangles. It ends at 5 radians,
    // short of a full turn of about 6.28, so it stays open and the centre lies on its border.
    for (unsigned i = 0; i <= Spokes; ++i)
        points.emplace_back(std::cos(5.0 * i / Spokes), std::sin(5.0 * i / Spokes), 1);
    for (unsigned i = 1; i <= Spokes; ++i) triangles.push_back({0, i, i + 1});
    for (Mesh mesh : {HalfCylinder(1.0, {}, 250, 200), Mesh(Shapes::FromArrays(points, triangles))}) {
        ASSERT_EQ(LSCM::Compute({mesh}), LSCM::ExitCode::Success);
        ExpectSimilarImage(mesh);
    }
}

// Rounding errors once made strips of needles wider.
TEST(LSCM, KeepsTheAreaOfNeedles) {
    // The cube of u in the shape below crowds the columns towards one end, so the triangles vary
    // widely in length while all are extremely thin.
    constexpr double Length = 100.0, Width = 0.002;
    Mesh strip =
        Shapes::Patch(100, 100, [](double u, double v) { return GPointDouble(Length * u * u * u, Width * v, 0); });
    ASSERT_EQ(LSCM::Compute({strip}), LSCM::ExitCode::Success);
    double area = 0.0;
    for (const Triangle* t : strip.GetTriangles())
        area += Cross(UVOf(*t, 1) - UVOf(*t, 0), UVOf(*t, 2) - UVOf(*t, 0)) / 2;
    // The diagonal is √2 long, so lengths shrink by √2 / 100 and areas by 2 / 10000. The strip's
    // 100 * 0.002 = 0.2 becomes 4e-5, which is 2 * Width / Length.
    EXPECT_NEAR(area / (2 * Width / Length), 1.0, 0.01);  // it lies along the diagonal of the unit square
}

TEST(LSCM, PinsTheFirstOfTheFarthestPairs) {
    // Both diagonals of the square are equally long. With points 0 and 2 pinned to the ends of the
    // image's diagonal, point 1 lands on (1, 0); had 1 and 3 been taken, point 1 would be an end
    // of that diagonal instead.
    Mesh square = Shapes::FromArrays({{0, 0, 0}, {3, 0, 0}, {3, 3, 0}, {0, 3, 0}}, {{0, 1, 2}, {0, 2, 3}});
    ASSERT_EQ(LSCM::Compute({square}), LSCM::ExitCode::Success);
    EXPECT_LT((UVOf(square.GetTriangle(0), 1) - Point2D{1, 0}).Length(), 1e-6);
}

TEST(LSCM, RefusesWhatIsNoSinglePatch) {
    const std::pair<const char*, Mesh> cases[] = {
        {"closed", Shapes::Cube()},
        {"two pieces", Shapes::Together(Shapes::Sheet(2, 2), Shapes::Moved(Shapes::Sheet(1, 1), {5, 0, 0}))},
        {"no area", Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, {{0, 1, 2}})},
        {"edge of three", Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}},
                                             {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}})},
    };
    for (auto [name, mesh] : cases) {
        SCOPED_TRACE(name);
        // A refusal must leave no trace: the corners stay the same, and no texture coordinates are
        // left on the triangles.
        const auto before = CornersOf(mesh);
        EXPECT_EQ(LSCM::Compute({mesh}), LSCM::ExitCode::InvalidMesh);
        EXPECT_FALSE(PlainUVComputation(mesh));
        EXPECT_FALSE(mesh.IsExtraDataDefinedOnAllTriangles(UVType));
        EXPECT_EQ(CornersOf(mesh), before);
    }
}

TEST(UnwrapUV, CutsCurvedMeshesIntoFewCharts) {
    // Moves each point along its ray from the origin, by a factor between 0.85 and 1.15, so the
    // ball gets dents but doesn't fold over itself.
    const auto bumpy = [](const GPointDouble& p) {
        return p * (1.0 + 0.15 * std::sin(3 * p.x + 1) * std::cos(4 * p.y + p.z));
    };
    // Matches five unit cells, from (2, 2) to (6, 6), each touching the next at just one corner.
    const auto isDiagonal = [](const GPointDouble& p) { return int(p.x) == int(p.y) && p.x > 2 && p.x < 7; };
    const Mesh foldedBack = Shapes::FromArrays(
        {{24, 41, 19}, {0, 0, 20}, {11, 4, 19}, {33, 58, 19}, {83, 36, 0}, {55, 100, 19}, {24, 41, 19}, {32, 58, 19}},
        {{0, 1, 2}, {0, 2, 3}, {3, 4, 0}, {5, 3, 2}, {3, 5, 6}, {6, 7, 3}, {5, 7, 6}});
    const struct {
        const char* name;
        Mesh mesh;
        std::size_t mostCharts;
    } cases[] = {
        {"flat", Shapes::Sheet(6, 4), 1},
        {"box", Shapes::Box({1, 2, 3}, 8), 20},
        {"cube", Shapes::Cube(), 6},
        {"torus", Shapes::Torus(), 28},
        {"fine torus", Shapes::Torus(5.0, 2.0, 60, 30), 20},
        {"bumpy ball", Shapes::Mapped(Shapes::Sphere(3), bumpy), 64},
        {"disc with two fans", Shapes::Cylinder(5.0, 2.0, 500, 1), 8},
        {"holes that touch", Shapes::Without(Shapes::Sheet(9, 9), isDiagonal), 1},
        {"folded back", foldedBack, 5},
    };
    for (auto [name, mesh, mostCharts] : cases) {
        SCOPED_TRACE(name);
        const auto [one, eight] = OnOneAndEightThreads([&mesh = mesh] {
            std::vector<Mesh> charts;
            EXPECT_TRUE(UnwrapUV(mesh, charts, nullptr));
            return charts;
        });
        ExpectAtlas(one, mesh);
        // The number of charts is an upper bound, so better cuts don't break the test.
        EXPECT_LE(one.size(), mostCharts);
        // Compares chart by chart, so the order must agree between the two runs as well.
        EXPECT_TRUE(std::ranges::equal(one, eight, {}, CornersOf, CornersOf));
    }
}

TEST(UnwrapUV, HalvesAChartOfTooManyTriangles) {
    // Two triangles for each cell make 102,000, slightly above the limit of 100,000 for a chart,
    // so one cut is enough. The halves may differ by 10,200.
    Mesh sheet = Shapes::Sheet(300, 170);
    std::vector<Mesh> charts;
    ASSERT_TRUE(UnwrapUV(sheet, charts, nullptr));
    ASSERT_EQ(charts.size(), 2u);
    EXPECT_NEAR(charts[0].GetTriangleCount(), charts[1].GetTriangleCount(), 0.1 * sheet.GetTriangleCount());
    ExpectAtlas(charts, sheet);
}

TEST(UnwrapUV, SpansAppendAndNumber) {
    // The empty mesh in the middle gives no chart and no failure, so the last sheet's chart gets
    // number 1. The list below starts with one entry to show that the call appends: 1 + 2 = 3.
    std::vector<Mesh> meshes = {Shapes::Sheet(2, 2), Mesh(), Shapes::Sheet(1, 1)};
    std::vector<std::pair<Mesh, unsigned>> charts(1);
    EXPECT_FALSE(UnwrapUV(Collection::Span<Mesh>(), charts, nullptr));
    ASSERT_TRUE(UnwrapUV(meshes, charts, nullptr));
    ASSERT_EQ(charts.size(), 3u);
    EXPECT_EQ(charts[2].second, 1u);
    EXPECT_EQ(charts[2].first.GetTriangleCount(), 2u);
}

TEST(UnwrapUV, AStrayTriangleWithoutAreaCostsNoChart) {
    // The three points lie on a line, apart from the sheet. They must cause neither a chart nor a
    // failure, which leaves the sheet's 6 * 6 * 2 = 72 triangles.
    Mesh mesh =
        Shapes::Together(Shapes::Sheet(6, 6), Shapes::FromArrays({{20, 0, 0}, {21, 0, 0}, {22, 0, 0}}, {{0, 1, 2}}));
    std::vector<Mesh> charts;
    EXPECT_TRUE(UnwrapUV(mesh, charts, nullptr));
    ASSERT_EQ(charts.size(), 1u);
    EXPECT_EQ(charts[0].GetTriangleCount(), 72u);
}

TEST(Manifoldize, UnusedVertexCostsNoCut) {
    Mesh mesh = Shapes::Sheet(3, 3);
    EXPECT_TRUE(Details::Manifoldize(mesh).at(0).IsShallowCopy(mesh));
    // No triangle uses this vertex. LSCM can't solve for it, while Manifoldize returns a piece
    // without it: the 4 * 4 vertices of the sheet.
    mesh.Convert().Vertices.RecordNewElm(new MeshVertex(GPointDouble(9, 9, 9)));
    EXPECT_EQ(LSCM::Compute({mesh}), LSCM::ExitCode::SolverFailed);
    const std::vector<Mesh> pieces = Details::Manifoldize(mesh);
    ASSERT_EQ(pieces.size(), 1u);
    EXPECT_EQ(pieces[0].GetVertexCount(), 16u);
}

TEST(UnwrapUV, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto before = CornersOf(mesh);
        std::vector<Mesh> charts;
        // UnwrapUV turns triangles over in its own copy, and TrianglesOf notices the order of
        // corners, so the charts are compared with a mesh that is oriented the same way.
        if (c.Succeeds(UnwrapUV(mesh, charts, nullptr)) && !c.Is({"no area", "no area, with an octree"}))
            ExpectAtlas(charts, Data::Surface::GPolyhedron2::OrientedAlike(mesh.Convert()));
        EXPECT_EQ(CornersOf(mesh), before);

        // An empty mesh is left out because it has no corners to measure: the limits would stay at
        // their starting values of 1 and 0.
        if (LSCM::Compute({mesh}) == LSCM::ExitCode::Success && !mesh.IsEmpty()) ExpectFillsUnitSquare(mesh);
        if (PlainUVComputation(mesh))
            ExpectFillsUnitSquare(mesh);
        else
            EXPECT_EQ(CornersOf(mesh), before);
    });
}

TEST(UVUnwrapper, ByAreaCutsAChartThatShrinksUnevenly) {
    // Cutting off the bottom opens the sphere; closed, it would be refused by LSCM as the cube is.
    Mesh dome = Shapes::Without(Shapes::Sphere(3), [](const GPointDouble& centre) { return centre.z < -0.5; });
    EXPECT_TRUE(Details::UVUnwrapper(dome).UnwrapByArea().empty());  // it has no texture coordinates to go by

    // Has to follow the check above and precede the next call, since these coordinates are what
    // UnwrapByArea chooses its cut by.
    ASSERT_EQ(LSCM::Compute({dome}), LSCM::ExitCode::Success);
    const double asOneChart = Details::ComputeMinMaxAreaTextureRatio(dome).Ratio;
    const std::vector<Mesh> charts = Details::UVUnwrapper(dome).UnwrapByArea();
    EXPECT_GE(charts.size(), 2u);
    ExpectAtlas(charts, dome);
    // The cut must pay off: each chart has to be more even than the dome was in one piece.
    for (const Mesh& chart : charts) EXPECT_LT(Details::ComputeMinMaxAreaTextureRatio(chart).Ratio, asOneChart);
}

}  // namespace
}  // namespace kyl::Algo::Parametrization
