/*
 * Builds a flat disc of very thin triangles, runs it through the preprocessing, and checks the
 * refined level 0: how many triangles it has, how long its longest edge is, and whether the area
 * has stayed the same.
 */
#include "kyl/algo/fieldremesher/field/Preprocessing_internal.h"

#include <cmath>
#include <numbers>

#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;

// Plain bisection makes a million triangles of them.
TEST(Preprocessing, TheNeedlesOfADiscArentCutIntoNeedles) {
    constexpr unsigned Count = 6000;
    std::vector<GPointDouble> points{{0, 0, 0}};
    std::vector<Shapes::Corners> needles;
    for (unsigned i = 0; i < Count; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Count;
        points.emplace_back(std::cos(angle), std::sin(angle), 0.0);
        // The remainder closes the fan: the last needle, with i = 5999, ends at vertex 1 again.
        needles.push_back({0, 1 + i, 1 + (i + 1) % Count});
    }
    const auto [F, V, N, box] = FloatMeshes::From(Shapes::FromArrays(points, needles));
    const PreprocessedInput made = preprocess_input(F, V, N, {.resolution = {.scale = 0.1f}}, nullptr);

    const MultiResolutionHierarchy& hierarchy = *made.hierarchy;
    EXPECT_LT(hierarchy.F.cols(), 20 * Count);
    const MeshStats stats = compute_mesh_statistics(hierarchy.F, hierarchy.positions[0], true);
    EXPECT_LE(stats.maximumEdgeLength, 0.05);
    // A polygon with 6000 corners misses the circle's area by less than 1e-6, so the tolerance is
    // there for rounding.
    EXPECT_NEAR(stats.surfaceArea, std::numbers::pi, 1e-4);
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
