/*
 * Builds meshes that are pinched on purpose, by letting triangles share corner indices, and
 * compares counts, surface and distance after the fans are taken away. Shapes are turned into
 * arrays first, since welds and flaps are edits of the indices. The last test runs over ready-made
 * hard meshes and can just compare before with after.
 */
#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

TEST(RemoveNonManifoldFans, PartsTwoBallsThatTouchAndClosesTheSmallerFan) {
    const GPolyhedron lower = Shapes::Globe(400), upper = Shapes::Globe(100, 1.0, {0, 0, 2});
    auto [points, triangles] = Shapes::ToArrays(Shapes::Together(lower, upper));
    const unsigned kept = lower.GetVertexNear(0.0, {0, 0, 1})->TableIndex;
    const unsigned welded = lower.Vertices.size() + upper.GetVertexNear(0.0, {0, 0, 1})->TableIndex;
    for (auto& corners : triangles) std::ranges::replace(corners, welded, kept);
    GPolyhedron mesh = Shapes::FromArrays(points, triangles);
    ASSERT_EQ(CountPinchedVertices(mesh), 1u);
    mesh.RemoveNonManifoldFans();
    ExpectSolid(mesh, 4);
    // A fan of n triangles leaves a hole with n edges, which n - 2 triangles fill without a new
    // vertex: 6 go, 4 come.
    EXPECT_EQ(mesh.Triangles.size(), triangles.size() - 2);
    EXPECT_LT(DistanceFromTo(lower, mesh), 1e-12);
}

TEST(RemoveNonManifoldFans, SparesCubesThatTouchAlongAnEdge) {
    const auto [points, triangles] =
        Shapes::ToArrays(Shapes::Together(Shapes::GriddedCube(2, 2.0), Shapes::GriddedCube(2, 2.0, {2, 2, 0})));
    std::vector<Shapes::Corners> welded;
    for (const auto& [a, b, c] : triangles) {
        const auto firstAt = [&points = points](unsigned v) {
            return unsigned(std::ranges::find(points, points[v]) - points.begin());
        };
        welded.push_back({firstAt(a), firstAt(b), firstAt(c)});
    }
    GPolyhedron mesh = Shapes::FromArrays(points, welded);
    mesh.RemoveNonManifoldFans();
    EXPECT_EQ(mesh.Triangles.size(), triangles.size());
    // Two cubes with 6 faces of 2 x 2: 2 * 6 * 4 = 48.
    EXPECT_NEAR(mesh.GetSurface(), 48.0, 1e-12);
}

TEST(RemoveNonManifoldFans, AFlapStaysOnlyAtABorderThatFacesItsWay) {
    const GPolyhedron sheet = Shapes::Sheet(2, 2);
    for (const bool isAtBorder : {false, true}) {
        for (const bool isTurned : {false, true}) {
            auto [points, triangles] = Shapes::ToArrays(sheet);
            // The sheet has vertices 0 to 8, so the flap's tips are 9 and 10; swapping them turns
            // its normal over.
            const unsigned root = sheet.GetVertexNear(0.0, {1, isAtBorder ? 0.0 : 1.0, 0})->TableIndex, tip = 9;
            points.insert(points.end(), {{0, -1, 1}, {2, -1, 1}});
            triangles.push_back({root, tip + isTurned, tip + !isTurned});
            GPolyhedron mesh = Shapes::FromArrays(points, triangles);
            mesh.RemoveNonManifoldFans();
            const bool stays = isAtBorder && !isTurned;
            // Inside the sheet the larger fan is closed, so the flap goes whichever way it faces,
            // and its bared tips go too: 11 - 2 = 9.
            EXPECT_EQ(mesh.Triangles.size(), stays ? 9u : 8u);
            EXPECT_EQ(mesh.Vertices.size(), stays ? 11u : 9u);
            ExpectSound(mesh);
        }
    }
}

TEST(RemoveNonManifoldFans, ChangesOnlyPinchedOnesOfTheHardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase&) {
        const std::size_t pinched = CountPinchedVertices(mesh), count = mesh.GetTriangleCount();
        mesh.Convert().RemoveNonManifoldFans();
        // Not necessarily zero, as fans that face along stay at an open border.
        EXPECT_LE(CountPinchedVertices(mesh), pinched);
        EXPECT_TRUE(pinched > 0 || mesh.GetTriangleCount() == count);
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
