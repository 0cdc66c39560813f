/*
 * Runs the plane extraction on meshes whose right answer can be counted or worked out by hand: a
 * block far from the origin, a noisy slope, a sheet with a step and a tetrahedron. Each test
 * builds its mesh, passes a seed that may lie off the surface, and compares the triangles, plane
 * and distances that come back. The last one goes over the shared hard meshes, where just general
 * rules can be checked.
 */
#include "kyl/algo/extraction/shape/ExtractPlaneFromMesh.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractPlaneFromMesh;
using Code = Extract::ExitCode;

// A face of 6 by 6 squares has 72 triangles and 7 by 7 = 49 vertices, so a patch that crept round
// an edge would show in both counts. The seed floats 0.1 in front of the face, a hundred times the
// tolerance: it picks the nearest triangle and need not lie on the plane.
TEST(ExtractPlaneFromMesh, TakesOneFaceOfABlock) {
    const GPointDouble at = HardInput::MapOrigin;
    const Mesh block = Shapes::Box({4, 3, 2}, 6, at);
    const auto [output, code] = Extract::Compute({block, at + GVector3(1, -0.1, 1), 0.001});
    ASSERT_EQ(code, Code::Success);
    ExpectNear(output.Plane.Normal, {0, -1, 0}, 1e-6);
    EXPECT_NEAR(output.Plane.Center.y, at.y, 1e-6);
    EXPECT_EQ(output.TriangleIndices.size(), 72u);
    EXPECT_EQ(output.Cloud.GetPointCount(), 49u);
}

// Noise of 0.01 tilts a plane through two small triangles so much that it misses the sheet's far
// ends by more than 0.03. All 40 * 40 * 2 = 3200 triangles are reached only if the plane is fitted
// again as the patch grows. Even noise within 0.01 has a root mean square of 0.01 / sqrt(3), about
// 0.0058.
TEST(ExtractPlaneFromMesh, RefitsCarryItOverANoisySheet) {
    Random random(2);
    const Mesh sheet = Shapes::Sheet(40, 40, [&](double x, double) { return 0.1 * x + random.Number(-0.01, 0.01); });
    const auto [output, code] = Extract::Compute({sheet, {20, 20, 2}, 0.03});
    EXPECT_EQ(output.TriangleIndices.size(), 3200u);
    ExpectNear(output.Plane.Normal, GVector3(-0.1, 0, 1).Normalized(), 1e-4);
    EXPECT_NEAR(output.RmsDistance, 0.01 / std::sqrt(3.0), 5e-4);
    EXPECT_NEAR(output.MaxDistance, 0.01, 0.001);
}

TEST(ExtractPlaneFromMesh, AnglesAndTheSelectionStopIt) {
    Mesh step = Shapes::Sheet(10, 4, [](double x, double) { return x > 5.5 ? 0.2 : 0.0; });
    const GPointDouble seed(1.3, 1.6, 0);
    EXPECT_EQ(Extract::Compute({step, seed, 0.5}).Output.TriangleIndices.size(), 80u);
    // The ramp between x = 5 and x = 6 rises by 0.2, so it leans about 0.197 radians, more than
    // the 0.1 allowed. The upper part is parallel to the plane but can be reached just over the
    // ramp, so 5 columns of 8 triangles remain.
    EXPECT_EQ(Extract::Compute({step, seed, 0.5, false, Unit::Radian{0.1}}).Output.TriangleIndices.size(), 40u);
    for (Triangle* const t : step.GetTriangles()) {
        // The corners of a triangle in column i add up to 3i + 1 or 3i + 2 in x. Column 2 gives at
        // most 8 and stays, column 3 at least 10 and goes, which leaves 3 * 8 = 24.
        if (t->Corner(0).x + t->Corner(1).x + t->Corner(2).x > 9.0) t->Flags &= ~Triangle::SelectedFlag;
    }
    EXPECT_EQ(Extract::Compute({step, seed, 0.5}).Output.TriangleIndices.size(), 24u);
}

TEST(ExtractPlaneFromMesh, ATriangleWithoutFlatNeighboursStaysAlone) {
    const Mesh tetrahedron = Shapes::Tetrahedron();
    for (const bool fillCloud : {false, true}) {
        const auto [output, code] = Extract::Compute({tetrahedron, {0.2, 0.2, -1}, 0.01, fillCloud});
        ExpectNear(output.Plane.Normal, {0, 0, -1});
        EXPECT_EQ(output.TriangleIndices.size(), 1u);
        EXPECT_EQ(output.Cloud.GetPointCount(), fillCloud ? 3u : 0u);
    }
    EXPECT_EQ(Extract::Compute({tetrahedron, {NAN, 0, 0}}).ExitCode, Code::NoStartTriangle);
}

TEST(ExtractPlaneFromMesh, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = Extract::Compute({mesh, c.At(0.3, 0.2, 0.1), 0.01 * c.size});
        if (!c.Succeeds(code == Code::Success, {"empty", "no area"})) return;
        EXPECT_TRUE(output.Plane.IsInitialized() && !output.TriangleIndices.empty());
        // The tolerance grows with the mesh, so the same bound holds for tiny and huge cases.
        EXPECT_LE(output.MaxDistance, 0.01 * c.size);
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
