#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/hole/FaceRegion_internal.h"

namespace kyl::Algo::Reconstruction::Details {
namespace {

TEST(FaceRegion, ANotchThatAllButReachesTheFarSideLeavesNoFold) {
    constexpr double Gap = 3e-11, Tolerance = 6e-9;
    const std::vector<GPointDouble> places{{2.0, 10.0, 0.0}, {0.5, 0.5, 0.0}, {0.0, 0.0, 0.0},       {2.0, -250.0, 0.0},
                                           {2.3, -60, 0.0},  {Gap, 0.0, 0.0}, {0.5, 0.5 - Gap, 0.0}, {2.3, -40.0, 0.0}};
    const std::uint32_t count = std::uint32_t(places.size());
    std::vector<RegionSide> sides;
    for (std::uint32_t i = 0; i < count; ++i) sides.push_back({i, (i + 1) % count, i});
    const Region region = TriangulateRegion(sides, places, GVector3::ZDir, Tolerance);
    EXPECT_FALSE(region.IsFolded);
    EXPECT_EQ(region.Triangles.size(), count - 2);
}

// Five squares around an empty one, whose corners are also corners of the outline.
TEST(FaceRegion, AHoleMayTouchTheOutline) {
    std::vector<GPointDouble> places{{2, 1, 0}, {3, 1, 0}, {3, 2, 0}, {4, 2, 0}, {4, 3, 0}, {3, 3, 0},
                                     {3, 4, 0}, {2, 4, 0}, {2, 3, 0}, {1, 3, 0}, {1, 2, 0}, {1, 1, 0}};
    places.insert(places.end(), {{2, 2, 0}, {2, 3, 0}, {3, 3, 0}, {3, 2, 0}});
    std::vector<RegionSide> sides;
    for (std::uint32_t i = 0; i < 12; ++i) sides.push_back({i, (i + 1) % 12, i});
    for (std::uint32_t i = 0; i < 4; ++i) sides.push_back({12 + i, 12 + (i + 1) % 4, 12 + i});
    const Region region = TriangulateRegion(sides, places, GVector3::ZDir, 1e-9);
    EXPECT_FALSE(region.IsFolded);
    EXPECT_EQ(region.Triangles.size(), places.size());
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction::Details
