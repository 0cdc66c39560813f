/*
 * Draws random points from a coarse lattice and checks each answer of Add against a std::set of
 * the same coordinates, then tries signed zeros and NaNs.
 */
#include "kyl/partition/KnownPlaces_internal.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <set>
#include <tuple>

#include "kyl/testing/Random.h"

namespace kyl::Partition {
namespace {

using Math::Algebra::GPointDouble;

TEST(KnownPlaces, AreThoseThatCameBefore) {
    Testing::Random random(7);
    KnownPlaces places;
    std::set<std::tuple<double, double, double>> known;
    for (int i = 0; i < 20000; ++i) {
        const auto at = [&](double most) { return std::floor(random.Number(-most, most)) * 0.1; };
        const GPointDouble p{at(30), at(20), at(5)};
        ASSERT_EQ(places.Add(p), known.emplace(p.x, p.y, p.z).second) << i;
    }
    EXPECT_TRUE(places.Add({0.05, 0.0, 0.0}));
    // Since -0.0 == 0.0 this is the place just added, which is only found when both zeros hash
    // alike.
    EXPECT_FALSE(places.Add({0.05, -0.0, 0.0}));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(places.Add({std::numeric_limits<double>::quiet_NaN(), 0, 0}));
}

}  // namespace
}  // namespace kyl::Partition
