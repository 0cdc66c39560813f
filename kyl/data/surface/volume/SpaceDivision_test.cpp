#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "kyl/data/surface/volume/SpaceDivision_internal.h"

#include "kyl/testing/Random.h"

namespace kyl::Data::Surface {
namespace {

TEST(SpaceDivision, BoxesHoldAsManyPointsEachButCutNoLayer) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> number(-1.0, 1.0);
    std::vector<GPointDouble> points, withLayer;
    for (int i = 0; i < 8000; ++i) {
        const double x = 5.0 * number(random), y = number(random), z = number(random);
        points.emplace_back(x, y, z);
        withLayer.emplace_back(i % 2 ? 0.01 * x : x, y, z);
    }
    const SpaceDivision eight(points, 8);
    std::vector<int> counts(8);
    for (const GPointDouble& p : points) ++counts[eight.FindBox(p)];
    EXPECT_EQ(counts, std::vector<int>(8, 1000));
    points.emplace_back(eight.GetBounds(5).Low.x, 0.0, 0.0);  // on a side
    for (std::size_t box = 0; box < 8; ++box)
        for (const GPointDouble& p : points) ASSERT_EQ(eight.GetBounds(box).Contain(p), eight.FindBox(p) == box);

    const SpaceDivision two(withLayer, 2);
    EXPECT_EQ(two.FindBox({-0.1, 0, 0}), two.FindBox({0.1, 0, 0}));
    EXPECT_NE(two.FindBox({-5, 0, 0}), two.FindBox({5, 0, 0}));

    const SpaceDivision same(std::vector<GPointDouble>(100, GPointDouble(1, 2, 3)), 4), none({}, 4);
    EXPECT_LT(same.FindBox({1, 2, 3}), 4u);
    EXPECT_LT(none.FindBox({std::nan(""), 0, 0}), 4u);
}

}  // namespace
}  // namespace kyl::Data::Surface
