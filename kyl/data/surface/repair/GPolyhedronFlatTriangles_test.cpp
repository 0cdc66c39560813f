#include <gtest/gtest.h>

#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

GPolyhedron SheetWithMovedVertex(const GPointDouble& from, const GPointDouble& to) {
    GPolyhedron sheet = Shapes::Sheet(5, 5);
    sheet.GetVertexNear(0.0, from)->Position = to;
    return sheet;
}

TEST(FlatTriangleRepair, Cases) {
    const std::vector<GPointDouble> cap{{0, 0, 0}, {2, 0, 0}, {1, 1e-7, 0}, {1, 1, 0}, {1, -1, 0}};
    struct {
        const char* name;
        GPolyhedron mesh;
        double tolerance;
        bool borderOnly;
        int result;
        unsigned triangles, vertices;
    } cases[] = {
        {"sound", Shapes::Sheet(5, 5), 0.0, false, 0, 50, 36},
        {"a short edge", SheetWithMovedVertex({2, 2, 0}, {3, 2, 0}), 0.0, false, 1, 48, 35},
        {"far from the border", SheetWithMovedVertex({2, 2, 0}, {3, 2, 0}), 0.0, true, 0, 50, 36},
        {"on the border", SheetWithMovedVertex({2, 0, 0}, {3, 0, 0}), 0.0, true, 1, 49, 35},
        {"not short enough", SheetWithMovedVertex({2, 2, 0}, {2.9995, 2, 0}), 0.0, false, 0, 50, 36},
        {"a cap is flipped", Shapes::FromArrays(cap, {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}, {1, 0, 4}}), 0, false, 1, 4, 5},
        {"or dropped", Shapes::FromArrays(cap, {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}}), 0.0, false, 0, 2, 4},
        {"a tolerance", SheetWithMovedVertex({2, 2, 0}, {2.9995, 2, 0}), 1e-3, false, 1, 48, 35},
    };
    for (auto& [name, mesh, tolerance, borderOnly, result, triangles, vertices] : cases) {
        SCOPED_TRACE(name);
        const double area = mesh.GetSurface();
        mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        EXPECT_EQ(mesh.FlatTriangleRepair(tolerance, borderOnly), result);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_EQ(mesh.Triangles.size(), triangles);
        EXPECT_EQ(mesh.Vertices.size(), vertices);
        EXPECT_NEAR(mesh.GetSurface(), area, 1e-3);
        for (const Triangle* const t : mesh.Triangles) EXPECT_TRUE(borderOnly || t->GetArea() > 1e-5);
    }
}

// The needle behind the cap is hardly higher, and reaches past it.
TEST(RemoveCaps, ACapStaysWhereItsFlipWouldFoldANeedle) {
    GPolyhedron mesh =
        Shapes::FromArrays({{0, 0, 0}, {10, 0, 0}, {9.5, 9e-6, 0}, {12, -1.6e-5, 0}}, {{0, 1, 2}, {1, 0, 3}});
    std::vector<Triangle*> cap{mesh.Triangles[0]};
    Details::RemoveCaps(mesh, cap, /*deleteOnFreeEdges=*/false);
    for (const Triangle* const t : mesh.Triangles) EXPECT_GT(t->GetNormal(0).z, 0.0);
}

TEST(FlatTriangleRepair, NeitherOpensNorFoldsTheMeshHoweverMuchCollapses) {
    for (const auto& [name, shape] : Shapes::AllMeshes()) {
        for (const double part : {0.05, 0.2, 0.6, 2.0}) {
            SCOPED_TRACE(name + " " + std::to_string(part));
            GPolyhedron mesh = shape;
            mesh.FlatTriangleRepair(part * shape.GetMaxDimension(), false);
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_EQ(Testing::CountDoubledEdges(mesh), 0u);
            EXPECT_GE(mesh.IsClosed(), shape.IsClosed());
        }
    }
}

// Caps lie on caps, so that their tips must become one first. Then others have new neighbours.
TEST(FlatTriangleRepair, LeavesNothingWhenItSaysRepaired) {
    for (const GPolyhedron& shape : {Shapes::GriddedCube(3), Shapes::GriddedCube(5), Shapes::Sheet(12, 12)}) {
        auto [points, triangles] = Shapes::ToArrays(shape);
        for (std::size_t i = 0; i < triangles.size(); i += 5) {
            const auto [a, b, c] = triangles[i];
            const unsigned tip = unsigned(points.size());
            points.push_back(points[a] + 0.5 * (points[b] - points[a]));
            triangles[i] = {a, tip, c};
            triangles.insert(triangles.end(), {{tip, b, c}, {a, b, tip}});
        }
        GPolyhedron mesh = Shapes::FromArrays(points, triangles);
        EXPECT_EQ(mesh.FlatTriangleRepair(0.0, false), 1);
        EXPECT_EQ(Testing::CountFlatTriangles(mesh), 0u);
        EXPECT_EQ(mesh.FlatTriangleRepair(0.0, false), 0);
    }
}

TEST(DetectDoublePrecision, FindsEdgesThatFloatsWouldLose) {
    GPolyhedron mesh = SheetWithMovedVertex({2, 2, 0}, {2.9999, 2, 0});
    EXPECT_EQ(mesh.DetectDoublePrecision(false), 0);
    mesh += GVector3(1000, 0, 0);
    EXPECT_EQ(mesh.DetectDoublePrecision(false), 4);

    mesh = SheetWithMovedVertex({2, 2, 0}, {2.999999, 2, 0});  // no edge at all, at the absolute accuracy
    mesh += GVector3(1000, 0, 0);
    EXPECT_EQ(mesh.DetectDoublePrecision(false), 0);
    EXPECT_EQ(mesh.DetectDoublePrecision(true), 1);
}

}  // namespace
}  // namespace kyl::Data::Surface
