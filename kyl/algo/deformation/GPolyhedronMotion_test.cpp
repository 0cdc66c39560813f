/*
 * Checks RemoveInvertedTriangles, which applies a motion to a mesh's vertices and removes vertices
 * around which triangles would turn over. The cases run from a motion that turns nothing, through
 * a fold that goes away with a few inner vertices, to meshes where no vertex can go and the motion
 * is applied all the same.
 */
#include <gtest/gtest.h>

#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

// Lifts a sheet, and pushes one of its vertices past the next.
auto Pushing(const GPointDouble& pushed) {
    return [pushed](const MeshVertex& v) { return v.Position + GVector3(v.Position == pushed ? 1.5 : 0.0, 0.0, 1.0); };
}

TEST(RemoveInvertedTriangles, OnlyMovesWhenNothingTurns) {
    GPolyhedron sheet = Shapes::Sheet(4, 4), expected = sheet;
    expected += GVector3::ZDir;
    sheet.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    EXPECT_EQ(GPolyhedron::RemoveInvertedTriangles(sheet, Pushing({9, 9, 9}), false, nullptr), 0);
    EXPECT_TRUE(sheet == expected);
    EXPECT_EQ(sheet.GetBrokenInvariant(), "");
}

TEST(RemoveInvertedTriangles, RemovesInnerVerticesUntilNothingTurns) {
    for (const bool reorganise : {false, true}) {
        GPolyhedron sheet = Shapes::Sheet(8, 8);
        // The vertex at (4, 4) goes to x = 5.5, beyond its neighbour at 5, which folds the
        // triangles between them.
        EXPECT_EQ(GPolyhedron::RemoveInvertedTriangles(sheet, Pushing({4, 4, 0}), reorganise, nullptr), 0);
        EXPECT_EQ(sheet.GetBrokenInvariant(), "");
        // Of the 9 × 9 = 81 vertices, one to six may go.
        EXPECT_LT(sheet.Vertices.size(), 81u);
        EXPECT_GT(sheet.Vertices.size(), 74u);
        // Folds would add to the area, so 8 × 8 means that the sheet is covered just once.
        EXPECT_NEAR(sheet.GetSurface(), 64.0, 1e-9);
        for (const Triangle* const t : sheet.Triangles) EXPECT_GT(t->GetNormal(0).z, 0.0);
    }
}

TEST(RemoveInvertedTriangles, LeavesWhatCannotGo) {
    GPolyhedron strip = Shapes::Sheet(4, 1);  // all on the border
    EXPECT_EQ(GPolyhedron::RemoveInvertedTriangles(strip, Pushing({1, 0, 0}), false, nullptr), 0);
    EXPECT_EQ(strip.Vertices.size(), 10u);

    GPolyhedron smallest = Shapes::Tetrahedron();
    const auto mirror = [](const MeshVertex& v) { return GPointDouble(v.Position.x, v.Position.y, -v.Position.z); };
    EXPECT_EQ(GPolyhedron::RemoveInvertedTriangles(smallest, mirror, false, nullptr), 0);
    EXPECT_NEAR(smallest.GetVolume(), -1.0 / 6.0, 1e-12);
}

}  // namespace
}  // namespace kyl::Data::Surface
