/*
 * Tests the three ways to get at the borders of a mesh: all of them, the closest one, and the one
 * a given triangle lies on. Most cases cut squares out of a flat sheet, so that lengths and areas
 * are whole numbers and can be compared exactly. The sign of SignedArea tells the outer border
 * from holes, as the mesh has to lie on the left of both.
 */
#include <gtest/gtest.h>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshClosestContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshSingleFreeContour.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Extraction {
namespace {

using All = ExtractMeshAllFreeContour;
using Closest = ExtractMeshClosestContour;
using Single = ExtractMeshSingleFreeContour;
namespace Shapes = Testing::Shapes;

// 6 by 6 squares, without those that have these lower left corners.
Mesh SheetWithout(const std::vector<std::pair<int, int>>& squares) {
    Mesh mesh = Shapes::Sheet(6, 6);
    std::vector<unsigned> going;
    for (const Triangle* const t : std::as_const(mesh).GetTriangles()) {
        // The centre lies inside the square, so cutting off its decimals gives the lower left
        // corner: (1, 1), (2, 1), (2, 2) has its centre at (1.67, 1.33) and belongs to (1, 1).
        const GPointDouble centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0;
        for (const auto& [x, y] : squares)
            if (int(centre.x) == x && int(centre.y) == y) going.push_back(t->TableIndex);
    }
    // The triangles are deleted together after the loop, so the indices gathered in it still hold.
    mesh.DeleteTriangles(going);
    return mesh;
}

// Sums the cross products of successive points, which is positive for a counterclockwise line seen
// from above. The line must repeat its first point, or the last edge would be missing.
double SignedArea(const Multiline& line) {
    double area = 0.0;
    for (unsigned i = 1; i < line.GetPointCount(); ++i) area += Cross(GVector3(line[i - 1]), GVector3(line[i])).z / 2.0;
    return area;
}

TEST(ExtractMeshAllFreeContour, GivesClosedContoursWithTheMeshOnTheirLeft) {
    // The two small holes touch in a vertex.
    const auto [output, code] = All::Compute({SheetWithout({{1, 1}, {2, 2}, {4, 3}, {4, 4}})});
    ASSERT_EQ(code, All::ExitCode::Success);
    std::vector<double> areas;
    for (const Multiline& contour : output.Contours) {
        EXPECT_TRUE(contour.IsClosed());
        areas.push_back(SignedArea(contour));
    }
    // The lengths are 24, 6, 4 and 4, hence this order. The squares at (4, 3) and (4, 4) merge
    // into one hole of area 2, while those that touch at (2, 2) stay two contours.
    EXPECT_EQ(areas, (std::vector{36.0, -2.0, -1.0, -1.0}));

    EXPECT_EQ(All::Compute({Mesh()}).ExitCode, All::ExitCode::EmptyMesh);
    const auto closed = All::Compute({Shapes::Cube()});
    EXPECT_EQ(closed.ExitCode, All::ExitCode::Success);
    EXPECT_TRUE(closed.Output.Contours.empty());
}

TEST(ExtractMeshAllFreeContour, GoesPastTrianglesThatFilesHaveTurnedOver) {
    const Mesh mesh = SheetWithout({{1, 1}, {4, 3}, {4, 4}});
    Mesh turned = mesh.Clone();
    for (Triangle* const t : turned.GetTriangles())
        if (t->TableIndex % 5 == 0) t->Invert(0);
    const auto before = Testing::CornersOf(turned);
    const auto contours = All::Compute({turned}).Output.Contours, expected = All::Compute({mesh}).Output.Contours;
    ASSERT_EQ(contours.size(), 3u);
    for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(SignedArea(contours[i]), SignedArea(expected[i]));
    // The mesh passed in must keep its turned triangles.
    EXPECT_EQ(Testing::CornersOf(turned), before);
}

TEST(ExtractMeshAllFreeContour, SortsByLengthAndNotByEdges) {
    Mesh mesh = Shapes::Sheet(2, 2);
    mesh.AddMesh(Mesh(Shapes::FromArrays({{0, 0, 5}, {9, 0, 5}, {0, 9, 5}}, {{0, 1, 2}})), false, nullptr);
    const auto contours = All::Compute({mesh}).Output.Contours;
    ASSERT_EQ(contours.size(), 2u);
    // The triangle has 3 edges but a length of about 30.7, the sheet 8 edges and a length of 8.
    // Four points, with the repeated one, show that the triangle comes first.
    EXPECT_EQ(contours[0].GetPointCount(), 4u);
}

TEST(ExtractMeshClosestContour, FindsTheNearestOrTheFirstAlongADirection) {
    Mesh mesh = SheetWithout({{2, 2}});
    const auto [near, code] = Closest::Compute({mesh, {2.5, 1.8, 0.0}});
    ASSERT_EQ(code, Closest::ExitCode::Success);
    EXPECT_EQ(SignedArea(near.Contour), -1.0);
    EXPECT_EQ(near.ProjectedPoint, GPointDouble(2.5, 2.0, 0.0));
    // Squared: the point lies 0.2 below the hole.
    EXPECT_NEAR(near.Distance, 0.04, 1e-12);
    // The hole is walked clockwise, so its lower edge starts at (3, 2), and the index names that
    // start.
    EXPECT_EQ(near.Contour[near.ProjectionIndex], GPointDouble(3.0, 2.0, 0.0));

    // Along y the line through the point meets the outer border at y = 0 before the hole at y = 2,
    // so the outer one is expected although the hole is nearer.
    const auto first = Closest::Compute({mesh, {2.5, 1.8, 0.0}, GVector3::YDir, 0.1}).Output;
    EXPECT_EQ(SignedArea(first.Contour), 36.0);

    using Code = Closest::ExitCode;
    EXPECT_EQ(Closest::Compute({Mesh(), {}, GVector3()}).ExitCode, Code::EmptyMesh);
    EXPECT_EQ(Closest::Compute({Shapes::Cube(), {}}).ExitCode, Code::NoContour);
    EXPECT_EQ(Closest::Compute({mesh, {}, GVector3()}).ExitCode, Code::NullDirection);
    EXPECT_EQ(Closest::Compute({mesh, {}, {}, 0.0}).ExitCode, Code::InvalidAperture);
    // The line runs 5 above the sheet, out of reach of an aperture of 0.1.
    EXPECT_EQ(Closest::Compute({mesh, {0.0, 0.0, 5.0}, GVector3::YDir, 0.1}).ExitCode, Code::NoProjection);
}

TEST(ExtractMeshSingleFreeContour, ListsWhatLiesAlongOneBorder) {
    // A fan of three triangles around vertex 0.
    Mesh mesh = Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {-1, 1, 0}, {-2, 0, 0}},
                                   {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}});
    const auto indicesOf = [](const auto& elements) {
        std::vector<unsigned> indices;
        for (const auto* const e : elements) indices.push_back(e->TableIndex);
        return indices;
    };
    const auto byEdge = Single::Compute({&mesh.GetTriangle(1), true, Single::TriangleOnBorder::OneEdge}).Output;
    EXPECT_TRUE(byEdge.Contour.IsClosed());
    // The list starts with the free edge of the seed, from 2 to 3, and ends with its first vertex
    // again. Triangles 2 and 0 have two edges on the border and so appear twice.
    EXPECT_EQ(indicesOf(byEdge.VerticesOnBorder), (std::vector<unsigned>{2, 3, 4, 0, 1, 2}));
    EXPECT_EQ(indicesOf(byEdge.TrianglesOnBorder), (std::vector<unsigned>{1, 2, 2, 0, 0, 1}));

    mesh.GetTriangle(2).Invert(0);  // no obstacle
    const auto byVertex = Single::Compute({&mesh.GetTriangle(0), false, Single::TriangleOnBorder::OneVertex}).Output;
    EXPECT_EQ(SignedArea(byVertex.Contour), 3.0);
    // Triangle 1 meets the border at vertex 0 without having one of the border edges that end
    // there.
    EXPECT_EQ(indicesOf(byVertex.TrianglesOnBorder), (std::vector<unsigned>{1}));
    EXPECT_TRUE(byVertex.VerticesOnBorder.empty());

    EXPECT_EQ(Single::Compute({}).ExitCode, Single::ExitCode::NullSeed);
    EXPECT_EQ(Single::Compute({Shapes::Cube().Triangles[0]}).ExitCode, Single::ExitCode::NoFreeEdge);
}

}  // namespace
}  // namespace kyl::Algo::Extraction
