/*
 * Fills the holes of difficult meshes, one by one under each mix of options and then all in a
 * single call. Both tests work on clones and hold the reported success against the free edges that
 * are left, so a wrong claim of success fails as much as a wrong claim of failure.
 */
#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;

TEST(HardMeshes, FillHole) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // Each bit switches one option: 5, for instance, stops at intersections and limits lengths
        // to 1.5, without tension.
        for (int options = 0; options < 8; ++options) {
            SCOPED_TRACE(options);
            Mesh filled = mesh.Clone();
            filled.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::Vertices);
            FillHole::Input input{.StopIfIntersection = bool(options & 1), .Tension = options & 2 ? 1.0 : 0.0};
            if (options & 4) input.MaxTriLength = 1.5;
            bool isAllFilled = true;
            for (MeshHole& hole : MeshHole_Helpers::ExtractAllHoles(filled, nullptr))
                isAllFilled &= FillHole::Compute(input, {&filled, &hole}) == FillHole::ExitCode::Success;
            ExpectSound(filled, c.doubledEdges > 0 ? SIZE_MAX : 0);  // borders along doubled edges get more of them
            EXPECT_EQ(isAllFilled, CountFreeEdges(filled) == 0);
        }
    });
}

TEST(HardMeshes, FillAllHoles) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        Mesh filled = mesh.Clone();
        const bool isAllFilled = MeshHole_Helpers::FillAllHoles(filled, true);
        EXPECT_EQ(isAllFilled, CountFreeEdges(filled) == 0);
        ExpectSound(filled, c.doubledEdges > 0 ? SIZE_MAX : 0);
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
