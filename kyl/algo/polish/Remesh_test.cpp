/*
 * Checks Remesh::Compute on small made-up shapes: its order of parameter checks, its closeness to
 * the input, and how it copes with turned triangles, many iterations and difficult meshes. Each
 * test builds its own mesh and shares no state with the others.
 */
#include "kyl/algo/polish/Remesh.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using ExitCode = Remesh::ExitCode;

// Each call mends just the fault that the one before reported, so the codes pin the order of the
// checks. Equal edge sizes, 1.0 and 1.0, are refused too.
TEST(PolishRemesh, ChecksParametersBeforeTheMesh) {
    const Mesh empty;
    EXPECT_EQ(Remesh::Compute({empty, 0.0, 0.0, 0.0}).ExitCode, ExitCode::InvalidMinimumEdgeSize);
    EXPECT_EQ(Remesh::Compute({empty, 1.0, 0.0, 0.0}).ExitCode, ExitCode::InvalidMaximumEdgeSize);
    EXPECT_EQ(Remesh::Compute({empty, 1.0, 1.0, 0.0}).ExitCode, ExitCode::MinimumNotBelowMaximum);
    EXPECT_EQ(Remesh::Compute({empty, 1.0, 2.0, 0.0}).ExitCode, ExitCode::InvalidTargetError);
    EXPECT_EQ(Remesh::Compute({empty, 1.0, 2.0, 0.1}).ExitCode, ExitCode::EmptyMesh);
}

TEST(PolishRemesh, FollowsTheInputAtMapCoordinatesAndLeavesItAlone) {
    const Mesh globe = Shapes::Globe(1500, 1.0, HardInput::MapOrigin);
    const auto before = CornersOf(globe);
    const auto [output, code] = Remesh::Compute({globe, 0.05, 1.0, 0.02, 5});
    ASSERT_EQ(code, ExitCode::Success);
    EXPECT_EQ(CornersOf(globe), before);
    ExpectSolid(output.RemeshedMesh);
    EXPECT_LT(output.RemeshedMesh.GetTriangleCount(), 500u);
    // Vertices must lie on the globe almost exactly, while the surfaces may differ by up to 0.05,
    // because flat triangles cut across a round shape.
    EXPECT_LT(FarthestFrom(globe, VerticesOf(output.RemeshedMesh)), 1e-6);
    EXPECT_LT(DistanceBetween(globe, output.RemeshedMesh), 0.05);
}

TEST(PolishRemesh, TakesTrianglesThatAreTurnedAgainstEachOther) {  // as files have them
    Mesh mesh = Shapes::Sphere(4);
    for (Triangle* const t : mesh.Convert().Triangles)
        if (t->TableIndex % 7 == 0) t->Invert(0);
    const auto [output, code] = Remesh::Compute({mesh, 0.1, 0.5, 0.02});
    ASSERT_EQ(code, ExitCode::Success);
    ExpectSolid(output.RemeshedMesh);
}

TEST(PolishRemesh, CountsIterationsBeyondEightBits) {
    const Mesh sheet = Shapes::Sheet(1, 1);
    // The low eight bits of 256 are all 0, so a count kept in one byte would run no iteration at
    // all.
    EXPECT_GT(Remesh::Compute({sheet, 0.3, 0.4, 0.1, 256, false}).Output.RemeshedMesh.GetTriangleCount(), 8u);
}

TEST(PolishRemesh, HardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // Lengths scale with the case: size 10 gives edges from 2 to 5 and an error of 0.2.
        const auto [output, code] = Remesh::Compute({mesh, 0.2 * c.size, 0.5 * c.size, 0.02 * c.size, 2});
        if (!c.Succeeds(code == ExitCode::Success, {"empty"})) return;
        EXPECT_FALSE(output.RemeshedMesh.IsEmpty());
        c.ExpectSound(output.RemeshedMesh);
    });
}

}  // namespace
}  // namespace kyl::Algo::Polish
