/*
 * Solves whole fields on simple shapes and checks them against what geometry demands: the number
 * of singularities on a sphere, a single lattice on a plane. The last test disturbs a solved,
 * frozen field by hand and lets one sweep of each kind repair it.
 */
#include "kyl/algo/fieldremesher/field/FieldOptimizer_internal.h"
#include "kyl/algo/fieldremesher/field/Preprocessing_internal.h"
#include "kyl/algo/fieldremesher/field/Smoothing_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

// Only the hierarchy is moved out. The rest of the result, with a BVH that would borrow the local
// input, is gone before the function returns.
std::unique_ptr<MultiResolutionHierarchy> Solved(const GPolyhedron& mesh, float scale, int symmetry, bool extrinsic) {
    const InputMatrices input = From(mesh);
    auto hierarchy = preprocess_input(input.F, input.V, input.N, {.resolution = {scale}}, nullptr).hierarchy;
    optimize_fields(*hierarchy, symmetry, symmetry == 6 ? 3 : 4, extrinsic, nullptr);
    return hierarchy;
}

// Poincaré and Hopf: on a sphere, the singularities add up to two whole turns.
TEST(Smoothing, LeavesASphereOnlyTheSingularitiesThatItMustHave) {
    for (const int symmetry : {2, 4, 6}) {
        for (const bool extrinsic : {false, true}) {
            const auto sphere = Solved(Shapes::Sphere(3), 0.4f, symmetry, extrinsic);
            EXPECT_EQ(sphere->frozenRotations, symmetry == 4);
            const auto found =
                find_orientation_singularities(*sphere, symmetry, orientation_kernels(symmetry, extrinsic).index);
            // Each singularity is worth one part in symmetry of a turn, so two turns take 8 of
            // them for symmetry 4. Equality also rules out extra pairs that cancel each other.
            EXPECT_EQ(int(found.size()), 2 * symmetry) << extrinsic;
        }
    }
}

TEST(Smoothing, GivesAPlaneOneLattice) {
    for (const int symmetry : {4, 6}) {
        for (const bool extrinsic : {false, true}) {
            const auto sheet = Solved(Shapes::Sheet(16, 16), 3.0f, symmetry, extrinsic);
            const MatrixXf &Q = sheet->orientationField[0], &O = sheet->positionField[0];
            const auto round = symmetry == 6 ? lattice_round_tri : lattice_round_quad;
            // Rounds O[v] to the lattice through O[0]; if both belong to one lattice, it stays
            // where it is.
            for (std::uint32_t v = 0; v < sheet->size(); ++v)
                ASSERT_TRUE(IsNear(O[v], round(O[0], Q[0], Up, O[v], 3.0f, 1 / 3.0f), 0.01f)) << symmetry << extrinsic;
        }
    }
}

TEST(Smoothing, FrozenFieldsReturnToWhatTheLinksHold) {
    for (const bool extrinsic : {false, true}) {
        const auto sheet = Solved(Shapes::Sheet(10, 10), 3.0f, 4, extrinsic);
        ASSERT_TRUE(sheet->frozenRotations && sheet->frozenOffsets);
        // A quarter turn and a lattice step mean nothing to a free field, and would stay.
        const std::uint32_t v = sheet->phases[0][0][5];
        Vector3f &q = sheet->orientationField[0][v], &o = sheet->positionField[0][v];
        const Vector3f solvedQ = q, solvedO = o;
        q = cross(Up, q);
        o += 3.0f * q;
        std::uint32_t counted = 0;
        smooth_orientation_level(*sheet, 0, orientation_kernels(4, extrinsic), [&](std::uint32_t n) { counted += n; });
        // Has to come second: the stored steps are laid off along q, which must be back in place.
        smooth_position_level(*sheet, 0, position_kernels(4, extrinsic), [&](std::uint32_t n) { counted += n; });
        EXPECT_TRUE(IsNear(q, solvedQ, 1e-3f));
        EXPECT_TRUE(IsNear(o, solvedO, 1e-2f));
        // Each of the two sweeps counts every vertex once.
        EXPECT_EQ(counted, 2 * sheet->size());
    }
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
