/*
 * Checks that aligning neither gives a number to a coordinate that has none nor spoils finite ones
 * beside it, and that it leaves a round body alone.
 */
#include "kyl/algo/meshhealing/AlignFaces_internal.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using namespace Testing;

TEST(AlignFaces, InventsNoPlaces) {
    for (const std::size_t broken : {0, 1, 2}) {
        // Corner 0 belongs to the first triangle only, but 1 and 2 to both, so with either of
        // these broken no triangle is finite throughout.
        std::vector<GPointDouble> corners{{0, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1e-7, 1, 1}};
        corners[broken].x = NAN;
        const Mesh mesh(Shapes::FromArrays(corners, {{0, 1, 2}, {1, 3, 2}}));
        const Mesh aligned = WithAlignedFaces(mesh, 1e-6);
        for (std::size_t i = 0; i < corners.size(); ++i)
            EXPECT_EQ(std::isnan(aligned.GetVertex(unsigned(i)).Position.x), i == broken);
    }
}

// Its edges are as short as the tolerance.
TEST(AlignFaces, LeavesABallRound) {
    const Mesh ball(Shapes::Sphere(4));
    const Mesh aligned = WithAlignedFaces(ball, 0.05);
    EXPECT_TRUE(aligned.IsShallowCopy(ball));
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
