#include "kyl/algo/meshhealing/FaceOutwards_internal.h"

#include <gtest/gtest.h>

#include <utility>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing {
namespace {

using namespace Testing::Shapes;

// The middles of the small cube's triangles lie exactly below vertices and edges of the large one.
TEST(TurnOutwards, OnlyHollowsFaceInwards) {
    const GPolyhedron block = GriddedCube(12, 12.0);
    const struct {
        const char* What;
        GPointDouble Lowest;  // of the small cube
        double Volume;        // of both
    } cases[] = {
        {"within", {3, 3, 3}, 1728.0 - 216.0},
        {"below", {3, 3, -9}, 1728.0 + 216.0},
        {"runs through the top", {3, 3, 9}, 1728.0 + 216.0},
    };
    for (const auto& [what, lowest, volume] : cases) {
        SCOPED_TRACE(what);
        GPolyhedron small = Cube(6.0, lowest);
        small.Invert(0);
        for (const bool isBlockInsideOut : {false, true}) {
            GPolyhedron both = Together(block, small);
            if (isBlockInsideOut) both.Invert(0);
            Mesh mesh(std::move(both));
            Details::TurnOutwards(mesh, 1e-6, nullptr);
            EXPECT_NEAR(mesh.ComputeVolume(), volume, 1e-6);
            EXPECT_FALSE(Details::TurnOutwards(mesh, 1e-6, nullptr));
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing
