#include "kyl/partition/KnownPlaces_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/testing/Random.h"

namespace kyl::Partition {
namespace {

using Math::Algebra::GPointDouble;

// Many of them nearly at the accuracy from each other, on both sides of the cells' borders.
TEST(KnownPlaces, AreThoseThatAComparisonWithAllFinds) {
    for (const double accuracy : {0.0, 1e-5, 0.5}) {
        const double step = accuracy > 0.0 ? accuracy : 1.0;
        for (const GPointDouble& corner : {GPointDouble(0, 0, 0), GPointDouble(-4e5, 5e6, 20)}) {
            Testing::Random random(7);
            KnownPlaces places(accuracy);
            std::vector<GPointDouble> known;
            for (int i = 0; i < 4000; ++i) {
                const auto at = [&](double most) { return step * std::floor(random.Number(0.0, most) * 4) / 4 * 1.02; };
                const GPointDouble p = corner + Math::Algebra::GVector3(at(70), at(40), at(2));
                const bool isKnown = std::ranges::any_of(known, [&](const GPointDouble& q) {
                    return (q - p).SquareLength() < accuracy * accuracy || (q - p).SquareLength() == 0.0;
                });
                ASSERT_EQ(places.Add(p), !isKnown) << i;
                if (!isKnown) known.push_back(p);
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Partition
