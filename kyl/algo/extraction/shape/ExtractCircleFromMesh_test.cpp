/*
 * Runs the circle search on tubes whose rims are known, then on input it must refuse, and last on
 * the shared hard meshes. Each test hands over a mesh and a seed, and gets a circle and an exit
 * code back. The two must agree: a circle is initialized just when the code is Success.
 */
#include "kyl/algo/extraction/shape/ExtractCircleFromMesh.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Code = ExtractCircleFromMesh::ExitCode;

TEST(ExtractCircleFromMesh, FindsTheRimOfABoreAlsoInMapCoordinates) {
    for (const GPointDouble& at : {GPointDouble(), HardInput::MapOrigin}) {
        const Mesh bore = Shapes::Moved(Shapes::Tube(2.0, 5.0, 48, 1), GVector3(at));
        // The seed is off the rim on purpose: 0.1 above it, and about 0.12 outside its radius of
        // 2.
        const auto [output, code] = ExtractCircleFromMesh::Compute({bore, at + GVector3(2.1, 0.3, 5.1)});
        ASSERT_EQ(code, Code::Success);
        ExpectNear(output.Circle.Center, at + GVector3(0, 0, 5), 1e-4);
        EXPECT_NEAR(output.Circle.Radius, 2.0, 1e-4);
        EXPECT_NEAR(std::abs(output.Circle.Normal.z), 1.0, 1e-8);
    }
}

// Halfway between two vertices of a coarse rim, the small bore behind it is nearer than both.
TEST(ExtractCircleFromMesh, FindsNoRimBehindTheSurface) {
    // The midpoint of the vertices at 0 and 30 degrees. Both are about 7.8 away, while the top rim
    // of the small bore, at z = 3, is only about 2.2 away.
    const GPointDouble halfway(15.0 + 7.5 * std::sqrt(3.0), 7.5, 5.0);
    const GPolyhedron behind = Shapes::Moved(Shapes::Tube(1.0, 3.0, 24, 1), {halfway.x, halfway.y, 0.0});
    const auto [output, code] =
        ExtractCircleFromMesh::Compute({Shapes::Together(Shapes::Tube(30.0, 5.0, 12, 1), behind), halfway});
    EXPECT_EQ(code, Code::Success);
    EXPECT_NEAR(output.Circle.Radius, 30.0, 1e-4);
}

TEST(ExtractCircleFromMesh, Refusals) {
    const Mesh grid = Shapes::Sheet(8, 8);
    // The seed is bad here too, so this also fixes the order of the checks: the mesh comes first.
    EXPECT_EQ(ExtractCircleFromMesh::Compute({Mesh(), {NAN, 0, 0}}).ExitCode, Code::EmptyMesh);
    EXPECT_EQ(ExtractCircleFromMesh::Compute({grid, {NAN, 0, 0}}).ExitCode, Code::InvalidSeedPoint);
    const auto [output, code] = ExtractCircleFromMesh::Compute({grid, {4, 4, 0}});
    EXPECT_EQ(code, Code::CircleNotFound);
    EXPECT_FALSE(output.Circle.IsInitialized());
}

TEST(ExtractCircleFromMesh, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = ExtractCircleFromMesh::Compute({mesh, c.At(0.3, 0.2, 0.1)});
        EXPECT_EQ(output.Circle.IsInitialized(), code == Code::Success);
        EXPECT_TRUE(IsFinite(output.Circle.Center));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
