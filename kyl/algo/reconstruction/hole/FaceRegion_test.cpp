/*
 * Triangulates one eight-sided outline that narrows to a sliver, and checks that the result is
 * sound and complete.
 */
#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/hole/FaceRegion_internal.h"

namespace kyl::Algo::Reconstruction::Details {
namespace {

TEST(FaceRegion, ANotchThatAllButReachesTheFarSideLeavesNoFold) {
    constexpr double Gap = 3e-11, Tolerance = 6e-9;
    // Sides 1-2 and 5-6 run parallel, Gap / sqrt(2) or about 2.1e-11 apart, so the strip between
    // them is far thinner than Tolerance.
    const std::vector<GPointDouble> places{{2.0, 10.0, 0.0}, {0.5, 0.5, 0.0}, {0.0, 0.0, 0.0},       {2.0, -250.0, 0.0},
                                           {2.3, -60, 0.0},  {Gap, 0.0, 0.0}, {0.5, 0.5 - Gap, 0.0}, {2.3, -40.0, 0.0}};
    const std::uint32_t count = std::uint32_t(places.size());
    std::vector<RegionSide> sides;
    for (std::uint32_t i = 0; i < count; ++i) sides.push_back({i, (i + 1) % count, i});
    const Region region = TriangulateRegion(sides, places, GVector3::ZDir, Tolerance);
    EXPECT_TRUE(region.IsSound);
    // A simple polygon with n corners takes n - 2 triangles, here 6 for 8.
    EXPECT_EQ(region.Triangles.size(), count - 2);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction::Details
