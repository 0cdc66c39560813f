/*
 * Runs both reductions, by deviation and by curvature, on each difficult mesh with the eight
 * combinations of three switches. Each run works on a fresh clone, so the source stays as the
 * reference for soundness and distance.
 */
#include <gtest/gtest.h>

#include "kyl/algo/deformation/reduction/ReduceCurvature.h"
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;

TEST(HardMeshes, Reduce) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        for (int options = 0; options < 8; ++options) {
            SCOPED_TRACE(options);
            // One bit for each switch: 5, for example, remeshes and works on free edges but moves
            // no vertices.
            const bool remesh = options & 1, move = options & 2, onFreeEdges = options & 4;
            Mesh reduced = mesh.Clone(), coarse = mesh.Clone();
            ReduceDeviation::InOut inOut{reduced};
            const auto code = ReduceDeviation::Compute({0.1, remesh, false, move, onFreeEdges}, inOut).ExitCode;
            // Only EmptyMesh counts as a failure here; UnexpectedError is dealt with below, where
            // the mesh must have kept its corners.
            c.Succeeds(code != ReduceDeviation::ExitCode::EmptyMesh, {"empty"});
            if (code == ReduceDeviation::ExitCode::UnexpectedError) {  // its sides would come to cross
                EXPECT_TRUE(c.Is({"thin box"}));
                EXPECT_EQ(CornersOf(reduced), CornersOf(mesh));
            }
            c.ExpectSound(reduced);
            // Measured from the source's vertices to the reduced mesh, with a little room for
            // rounding above the 0.1 asked for.
            EXPECT_LE(FarthestFrom(reduced, VerticesOf(mesh)), 0.1001);

            ReduceCurvature::InOut other{coarse};
            c.Succeeds(ReduceCurvature::Compute({2.0, remesh, false, move, onFreeEdges}, other) ==
                           ReduceCurvature::ExitCode::Success,
                       {"empty"});
            c.ExpectSound(coarse);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Deformation
