#include "kyl/algo/meshhealing/TakeBackCrossings_internal.h"

#include <gtest/gtest.h>

#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using Data::Surface::Details::FindFoldedPairs;
using namespace Testing;

// The last cell comes to lie on the one before it, though no triangle crosses another.
TEST(TakeBackCrossings, UnfoldsNeighboursThatLieOnEachOther) {
    GPolyhedron mesh = Shapes::Sheet(3, 1);
    std::vector<GPointDouble> places;
    for (MeshVertex* const v : mesh.Vertices) {
        places.push_back(v->Position);
        if (v->Position.x == 3.0) v->Position.x = 1.5;
    }
    ASSERT_EQ(FindFoldedPairs(mesh).size(), 1u);
    TakeBackCrossings(mesh, places, nullptr);
    EXPECT_TRUE(FindFoldedPairs(mesh).empty());
    EXPECT_GT(mesh.GetSurface(), 2.0);
    EXPECT_LT(mesh.GetSurface(), 3.0);  // no farther back than needed
}

// A blade stands on a sheet, but for rounding, and is pressed into it by little.
TEST(TakeBackCrossings, TouchingIsNoExcuseForGoingThrough) {
    constexpr double Size = 1e5, Rounding = 5e-5, Depth = 5e-2;
    GPolyhedron mesh = Shapes::Sheet(1, 1);
    GPolyhedron blade = Shapes::Sheet(1, 1);
    for (MeshVertex* const v : blade.Vertices) v->Position = {0.6 + 0.1 * v->Position.x, 0.3, v->Position.y};
    mesh.AddCompound(blade, /*orient=*/0, nullptr);
    const auto isBlade = [](const MeshVertex* v) { return v->Position.y == 0.3 * Size; };
    for (MeshVertex* const v : mesh.Vertices) {
        v->Position *= Size;
        if (isBlade(v)) v->Position.z -= Rounding;
    }
    const std::vector<GPointDouble> places = PlacesOf(mesh);
    for (MeshVertex* const v : mesh.Vertices)
        if (isBlade(v)) v->Position.z -= Depth;
    TakeBackCrossings(mesh, places, nullptr);
    for (const MeshVertex* const v : mesh.Vertices) EXPECT_GT(v->Position.z, -0.01 * Depth);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
