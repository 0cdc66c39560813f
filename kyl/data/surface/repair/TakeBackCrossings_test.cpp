#include "kyl/data/surface/repair/TakeBackCrossings_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface::Details {
namespace {

using namespace Testing;

// The last cell comes to lie on the one before it, though no triangle crosses another.
// Also a tiny part far from the origin, where points that lie so near to each other count as equal.
TEST(TakeBackCrossings, UnfoldsNeighboursThatLieOnEachOther) {
    for (const auto& [size, place] : {std::pair(1.0, 0.0), std::pair(1e-6, 1e6)}) {
        SCOPED_TRACE(place);
        GPolyhedron mesh = Shapes::Sheet(3, 1);
        std::vector<GPointDouble> places;
        for (MeshVertex* const v : mesh.Vertices) {
            v->Position = GPointDouble(place, 0, 0) + size * v->Position;
            places.push_back(v->Position);
            if (v->Position.x > place + 2.5 * size) v->Position.x = place + 1.5 * size;
        }
        ASSERT_EQ(FindFoldedPairs(mesh).size(), 1u);
        TakeBackCrossings(mesh, places, nullptr);
        EXPECT_TRUE(FindFoldedPairs(mesh).empty());
        EXPECT_GT(mesh.GetSurface(), 2.0 * size * size);
        EXPECT_LT(mesh.GetSurface(), 3.0 * size * size);  // no farther back than needed
    }
}

// One corner of a large sheet was smoothed: the octree of the rest isn't built anew for it.
TEST(TakeBackCrossings, KeepsTheOctreeWhereFewHaveMoved) {
    GPolyhedron mesh = Shapes::Sheet(20, 20);
    const auto getOctree = [&] { return mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait); };
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.Vertices) places.push_back(v->Position);
    MeshVertex* const corner = *std::ranges::find(mesh.Vertices, GPointDouble(0, 0, 0), &MeshVertex::Position);
    corner->Position = {1.9, 1.9, 0.0};
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    const auto* const before = getOctree();
    TakeBackCrossings(mesh, places, nullptr);
    EXPECT_LT(corner->Position.x, 1.0);
    EXPECT_EQ(getOctree(), before);
    EXPECT_TRUE(mesh.OptimStructIsValid(nullptr));
}

// Two sheets were cut along their crossing, so each has its own vertices there.
TEST(TakeBackCrossings, LaysNoSheetOnOneThatItTouches) {
    GPolyhedron mesh =
        Shapes::Together(Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {1, 2, 0}, {1, -2, 0}}, {{0, 1, 2}, {1, 0, 3}}),
                         Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {1, 0, 2}, {1, 0, -2}}, {{0, 1, 2}, {1, 0, 3}}));
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.Vertices) places.push_back(v->Position);
    mesh.Vertices[6]->Position = {1.0, 1.0, 0.0005};
    ASSERT_TRUE(AreFolded(*mesh.Triangles[0], *mesh.Triangles[2]));
    TakeBackCrossings(mesh, places, nullptr);
    EXPECT_FALSE(AreFolded(*mesh.Triangles[0], *mesh.Triangles[2]));
}

// A pin stands in a notch of the border, and the sheet touches a wall: only the vertex that fills the notch goes back.
TEST(TakeBackCrossings, LeavesMovesWithinAPlaneUnlessTheBorderMoves) {
    GPolyhedron mesh = Shapes::Together(
        Shapes::Sheet(4, 4),
        Shapes::FromArrays({{1.9, 0.2, -1}, {2.1, 0.2, -1}, {2, 0.2, 1}, {1, 2.5, 0}, {3, 2.5, 0}, {2, 2.5, 1}},
                           {{0, 1, 2}, {3, 4, 5}}));
    MeshVertex *const notch = mesh.Vertices[2], *const inner = mesh.Vertices[12];
    notch->Position.y = 0.5;
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.Vertices) places.push_back(v->Position);
    notch->Position.y = 0.0;
    inner->Position = {2.2, 2.3, 0.0};
    TakeBackCrossings(mesh, places, nullptr, /*haveCutsStayed=*/true);
    EXPECT_GT(notch->Position.y, 0.2);
    EXPECT_EQ(inner->Position, GPointDouble(2.2, 2.3, 0.0));
}

// The end of a notch moves over a pin that only the triangles opposite the notch reach.
TEST(TakeBackCrossings, MovesNoEndOfANotchOverWhatStandsInIt) {
    std::vector<GPointDouble> points{{0, 0, 0}};
    std::vector<Shapes::Corners> fan;
    for (unsigned i = 0; i <= 6; ++i) {
        const double angle = (30.0 + 50.0 * i) * std::numbers::pi / 180.0;
        points.emplace_back(std::cos(angle), std::sin(angle), 0.0);
        if (i > 0) fan.push_back({0, i, i + 1});
    }
    GPolyhedron mesh =
        Shapes::Together(Shapes::FromArrays(points, fan),
                         Shapes::FromArrays({{0.3, -0.01, -1}, {0.3, 0.01, -1}, {0.3, 0, 1}}, {{0, 1, 2}}));
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.Vertices) places.push_back(v->Position);
    mesh.Vertices[0]->Position.x = 0.4;
    TakeBackCrossings(mesh, places, nullptr, /*haveCutsStayed=*/true);
    EXPECT_LT(mesh.Vertices[0]->Position.x, 0.3);
}

}  // namespace
}  // namespace kyl::Data::Surface::Details
