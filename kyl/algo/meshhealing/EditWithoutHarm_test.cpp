#include "kyl/algo/meshhealing/EditWithoutHarm_internal.h"

#include <vector>

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

namespace Shapes = Testing::Shapes;

// Without care, the work pushes a vertex of the upper sheet through the lower one, or only towards it.
TEST(EditWithoutHarm, WorkThatDidHarmIsDoneWithCare) {
    for (const double depth : {0.5, 2.0}) {
        Mesh mesh = Shapes::Together(Shapes::Sheet(10, 10), Shapes::Moved(Shapes::Sheet(10, 10), {0.3, 0.2, 1.0}));
        MeshVertex& pushed = mesh.GetVertex(mesh.GetVertexCount() * 3 / 4);
        std::vector<bool> wasCareful;
        Thermometer gauge;
        EditWithoutHarm(mesh, &gauge, [&](bool isCareful, Thermometer*) {
            EXPECT_EQ(pushed.Position.z, 1.0);
            wasCareful.push_back(isCareful);
            if (!isCareful) pushed.Position.z -= depth;
        });
        EXPECT_EQ(wasCareful, depth > 1.0 ? std::vector({false, true}) : std::vector({false}));
        EXPECT_EQ(gauge.GetPosition(), 1.0);
    }
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
