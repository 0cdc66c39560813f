/*
 * Checks FindRepeats on random places, first against flags worked out from a grid, then by the
 * distances to and between the places that are left.
 */
#include "kyl/partition/RepeatedPlaces_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/testing/Random.h"

namespace kyl::Partition {
namespace {

using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;

// Also on the borders of the cells, and far from the origin.
TEST(RepeatedPlaces, AreAllButTheFirstOfEachPlace) {
    for (const double accuracy : {1e-5, 0.5}) {
        for (const GPointDouble& corner : {GPointDouble(0, 0, 0), GPointDouble(-4e5, 5e6, 20)}) {
            Testing::Random random(7);
            std::vector<GPointDouble> places;
            std::vector<bool> isKnown(90 * 40 * 3), expected;
            for (int i = 0; i < 20000; ++i) {
                const double x = std::floor(random.Number(0, 90)), y = std::floor(random.Number(0, 40)),
                             z = std::floor(random.Number(0, 3));
                // Each grid point has a number of its own: x = 1, y = 2, z = 1 gives (40 + 2) * 3
                // + 1 = 127.
                const auto number = std::size_t((x * 40 + y) * 3 + z);
                const GVector3 aside{random.Number(-0.2, 0.2), random.Number(-0.2, 0.2), random.Number(-0.2, 0.2)};
                // Grid points are 2 accuracies apart and move by at most 0.2 along each axis.
                // Places of the same one thus differ by less than 0.7 accuracies, those of
                // different ones by at least about 1.6, so rounding can't change what is expected.
                places.push_back(corner + 2.0 * accuracy * GVector3(x, y, z) + accuracy * aside);
                expected.push_back(isKnown[number]);
                isKnown[number] = true;
            }
            EXPECT_EQ(FindRepeats(places, accuracy), expected);
        }
    }
}

TEST(RepeatedPlaces, LeaveNoneWithinTheAccuracyAndNoGaps) {
    Testing::Random random(3);
    std::vector<GPointDouble> places, left;
    for (int i = 0; i < 3000; ++i) places.push_back({random.Number(0, 70), random.Number(0, 4), random.Number(0, 1)});
    const std::vector<bool> areRepeats = FindRepeats(places, 1.0);
    for (std::size_t i = 0; i < places.size(); ++i)
        if (!areRepeats[i]) left.push_back(places[i]);
    for (const GPointDouble& p : places) {
        const auto within = [&](double distance) {
            return std::ranges::count_if(left, [&](const GPointDouble& q) { return (p - q).Length() < distance; });
        };
        // The bound is wider than the accuracy, since a place can be marked for one that is itself
        // marked through another cell. A place that is left finds itself.
        EXPECT_GE(within(2.0), 1);
    }
    // A distance of exactly 1.0 may stay, as only smaller ones make a repeat.
    for (std::size_t i = 0; i < left.size(); ++i)
        for (std::size_t k = 0; k < i; ++k) EXPECT_GE((left[i] - left[k]).Length(), 1.0);
}

}  // namespace
}  // namespace kyl::Partition
