#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

// Left beside its vertex, a point would get a second one there from whoever follows the line.
TEST(SplitAtPoints, PointsMoveOntoTheirVertices) {
    Mesh mesh = Shapes::Sheet(1, 1);
    constexpr double Off = 4e-6;  // less than the accuracy
    std::vector<Line::Multiline> lines{{{0.3, 0.3 + Off, 0}, {0.6, 0.6 - Off, Off}, {0.8, 0.4, Off}, {1, 1 - Off, 0}},
                                       {{0.3 + Off, 0.3, 0}, {2, 2, 0}}};
    SplitAtPoints(mesh, lines);
    ExpectSound(mesh);
    EXPECT_EQ(mesh.GetVertexCount(), 7u);
    for (const GPointDouble& p : {lines[0][0], lines[0][1], lines[0][2], lines[0][3], lines[1][0]})
        EXPECT_TRUE(std::ranges::any_of(mesh.GetVertices(), [&](const auto* v) { return v->Position == p; })) << p.x;
    EXPECT_EQ(lines[0][0], lines[1][0]);
    EXPECT_EQ(lines[1][1], GPointDouble(2, 2, 0));

    Mesh corner = Shapes::Sheet(1, 1);
    lines = {{{1 - 9.7e-6, 3.5e-6, 0}}};  // only its place on the edge is as near
    SplitAtPoints(corner, lines);
    EXPECT_EQ(corner.GetVertexCount(), 4u);
    EXPECT_EQ((lines[0][0] - GPointDouble(1, 0, 0)).Length(), 0.0);
}

// Into the two triangles of a sheet, and across the slivers of a fan.
TEST(SplitAtPoints, LongLinesCutFewTrianglesOrThousands) {
    constexpr unsigned Rim = 1200, Count = 700;
    std::vector<GPointDouble> points{{0.5, 0.5, 0}};
    std::vector<Shapes::Corners> slivers;
    for (unsigned i = 0; i < Rim; ++i) {
        const double angle = 2 * std::numbers::pi * i / Rim;
        points.push_back({0.5 + 0.5 * std::cos(angle), 0.5 + 0.5 * std::sin(angle), 0});
        slivers.push_back({0, i + 1, (i + 1) % Rim + 1});
    }
    for (Mesh mesh : {Mesh(Shapes::Sheet(1, 1)), Mesh(Shapes::FromArrays(points, slivers))}) {
        const unsigned before = mesh.GetVertexCount();
        std::vector<GPointDouble> way;
        for (unsigned i = 0; i < Count; ++i) {
            const double angle = 5.0 * i / Count;
            way.push_back({0.5 + 0.3 * std::cos(angle), 0.5 + 0.2 * std::sin(angle), 0});
        }
        std::vector<Line::Multiline> lines{Line::Multiline(way), Line::Multiline(way)};
        SplitAtPoints(mesh, lines);
        ExpectSound(mesh);
        EXPECT_EQ(mesh.GetVertexCount(), before + Count);
        EXPECT_TRUE(mesh.Convert().OptimStructIsValid(nullptr));
    }
}

// A search octree lists only one of them.
TEST(FindVerticesAt, TellsVerticesWithinTheAccuracyApart) {
    constexpr double Beside = 4e-6;  // less than the accuracy
    const GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {Beside, 0, 0}, {1, 0, 1}, {0, 1, 1}},
                                                {{0, 1, 2}, {3, 4, 5}});
    const std::vector<MeshVertex*> found = FindVerticesAt({{Beside, 0, 0}, {0, 0, 0}, {0.5, 0, 0}}, mesh);
    ASSERT_TRUE(found[0] && found[1]);
    EXPECT_EQ(found[0]->Position, GPointDouble(Beside, 0, 0));
    EXPECT_EQ(found[1]->Position, GPointDouble(0, 0, 0));
    EXPECT_EQ(found[2], nullptr);
}

}  // namespace
}  // namespace kyl::Data::Surface
