/*
 * Pins down the radii that the two searches settle on, using evenly spaced points on a line, where
 * the count within a radius can be worked out by hand.
 */
#include "kyl/algo/extraction/shape/SeedNeighbourhood.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;

TEST(SeedNeighbourhood, SettlesOnARadius) {
    const struct {
        const char* Name;
        int Steps, OnSeed;  // along a line of length 1024, and more points at its start
        double Radius;
        std::size_t Count;
    } cases[] = {
        {"as it starts", 2048, 0, 10.24, 21},
        {"sparse", 256, 0, 40.96, 11},
        {"dense", 32768, 0, 2.56, 82},
        {"equal points", 2048, 200, 0.64, 202},
    };
    // All start at 1024 / 100 = 10.24. With points 4 apart that holds 3, then 6 at 20.48 and 11 at
    // 40.96, which is enough. With 32 points to a unit, 5.12 still holds 164 and 2.56 holds 82.
    for (const auto& [name, steps, onSeed, radius, count] : cases) {
        SCOPED_TRACE(name);
        Clouds::Points points(onSeed);
        for (int i = 0; i <= steps; ++i) points.emplace_back(1024.0 * i / steps, 0, 0);
        const PointCloud cloud = Clouds::From(points);
        GCloud selection(cloud.Convert());
        selection.AutoCompacts = false;
        EXPECT_DOUBLE_EQ(SelectSeedNeighbourhood(cloud, {{0, 0, 0}}, selection, nullptr), radius);
        EXPECT_EQ(selection.GetNumber(), count);
    }
}

TEST(SeedNeighbourhood, ReachesNoFartherForSeedsBesideTheCloud) {
    Clouds::Points points;
    for (int i = 0; i <= 256; ++i) points.emplace_back(4.0 * i, 0, 0);
    const PointCloud cloud = Clouds::From(points);
    std::vector<GPointDouble> seeds;
    for (int i = 1; i <= 10; ++i) seeds.emplace_back(100.0 * i, 0, 0);
    // At 1 and 2 each seed finds only itself, 10 points where 30 are wanted; at 4 it has both
    // neighbours, and twice 4 is returned.
    EXPECT_DOUBLE_EQ(ReachFromSeeds(cloud, seeds, 1.0), 8.0);  // the next points are 4 away
    for (int i = 0; i < 40; ++i) seeds.emplace_back(20.0 * i, 300, 0);
    EXPECT_DOUBLE_EQ(ReachFromSeeds(cloud, seeds, 1.0), 8.0);
}

}  // namespace
}  // namespace kyl::Algo::Extraction
