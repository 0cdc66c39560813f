/*
 * Checks PCAFilter on tiny point sets with known eigenvalues, then the cloud filters built on it.
 * Some tests use scenes where wire and ground are known beforehand, so counting the points in the
 * two output clouds is enough. The last one compares every value and class with PlainMeasures, a
 * quadratic reference that shares only PCAFilter with the filters. It runs all four filters one
 * after another on the same cloud, each replacing the values and classes of the one before.
 */
#include "kyl/algo/toolbox/PCAFilter.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Toolbox {
namespace {

using namespace Testing;
using namespace Data::Cloud::Component;
using namespace Data::ExtraData;
using Clouds::Points;

TEST(PCAFilter, ComparesTheTwoLargestEigenvalues) {
    // About the mean, the squares sum to 4 + 4 = 8 along x and 1 + 1 = 2 along z. Four points are
    // one too few, so the sevens must survive.
    Points cross{{2, 0, 0}, {-2, 0, 0}, {0, 0, 1}, {0, 0, -1}};
    GVector3 eigenValues(7, 7, 7);
    EXPECT_FALSE(PCAFilter(cross, 9.0, eigenValues));
    EXPECT_EQ(eigenValues.x, 7.0);

    // The fifth point lies at the mean and adds nothing to the sums: the ratio is 2 / 8 = 0.25,
    // between the 0.26 and 0.24 tried below. The shift mustn't change it either, as the scatter is
    // taken about the mean.
    cross.push_back({});
    for (GPointDouble& p : cross) p += HardInput::MapOrigin;
    EXPECT_TRUE(PCAFilter(cross, 0.26, eigenValues));
    EXPECT_FALSE(PCAFilter(cross, 0.24, eigenValues));
    ExpectNear(eigenValues, {8, 2, 0});
    // Five equal points are enough in number, but all their eigenvalues are 0, and 0 < 9 * 0 is
    // false.
    EXPECT_FALSE(PCAFilter(Points(5), 9.0, eigenValues));
}

TEST(PCAFilter, SeparatesAWireFromAPlaneThreeRadiiBelow) {
    Random random(1);
    PointCloud cloud, wire, ground;
    // With 40 points per unit of area, a ball of radius 0.5 holds about 31 of the ground, fewer at
    // its rim. The wire runs at a height of 1.5, so no ball reaches from one to the other.
    for (int i = 0; i < 4000; ++i) cloud.AddPoint({random.Number(0, 10), random.Number(0, 10), random.Gaussian(0.02)});
    for (int i = 0; i < 400; ++i) cloud.AddPoint(GPointDouble(i / 40.0, 5, 1.5) + random.Vector(-0.02, 0.02));
    // Put there beforehand to show that the filter appends: hence 400 + 1 wire points, and 4000 +
    // 400 + 1 in all.
    wire.AddPoint({0, 0, 9});

    EXPECT_TRUE(CloudPCAFilter(cloud, 0.5, 0.1, wire, ground));
    EXPECT_EQ(Clouds::PointsOf(wire, [](const GPointDouble& p) { return p.z > 1; }).size(), 401u);
    // Leaves room for ten ground points whose few neighbours happen to lie almost in a line.
    EXPECT_GE(ground.GetPointCount(), 3990u);
    EXPECT_EQ(wire.GetPointCount() + ground.GetPointCount(), 4401u);
    EXPECT_EQ(cloud.Convert().GetType(), GCloud::FloatValue);
}

TEST(PCAFilter, FindsWiresOfAFewMillimetresInMetres) {
    PointCloud cloud, wire, ground;
    // The small ball at either end holds about six points, whose squares about their mean sum to
    // only 1.75e-7. A floor of 1e-5 for the first eigenvalue, as in PlainMeasures, would give them
    // a ratio of 1 and lose them.
    for (int i = 0; i < 100; ++i) cloud.AddPoint({1e-4 * i, 0.0, 0.0});
    EXPECT_TRUE(CloudPCAFilterMultiScale(cloud, 5e-4, 1e-3, 0.1, wire, ground));
    EXPECT_EQ(wire.GetPointCount(), 100u);
}

// A part stores the points of the whole until it gets values of its own, and then drops them.
TEST(PCAFilter, JudgesAPartThatSharesItsPointsWithTheWhole) {
    PointCloud whole;
    // Odd points form a wire at z = 5. Even ones form the ground: short rows of ten, whose starts
    // are 0.7 apart in x and y.
    for (int i = 0; i < 4000; ++i)
        whole.AddPoint(i % 2 ? GPointDouble(i / 400.0, 5, 5)
                             : GPointDouble(i / 20 % 14 * 0.7 + i % 20 * 0.03, i / 280 * 0.7, 0));
    PointCloud part = whole.Clone(), wire, ground;
    // Of every twenty points the first two stay, one at the start of a ground row and one on the
    // wire. That leaves 200 of each, and the ground is now a plain grid.
    for (std::size_t i = 0; i < 4000; ++i)
        if (i % 20 > 1) part.Convert().SetFlagGlobal(i, false);

    CloudPCAFilter(part, 2.0, 0.1, wire, ground);
    EXPECT_EQ(Clouds::PointsOf(wire, [](const GPointDouble& p) { return p.z > 1; }).size(), 200u);
    EXPECT_EQ(Clouds::PointsOf(ground, [](const GPointDouble& p) { return p.z < 1; }).size(), 200u);
}

// The four measures the slow way: all pairs, and each ball hands its ratio to its members.
std::array<std::vector<double>, 4> PlainMeasures(const Points& points, double small, double large) {
    const std::size_t count = points.size();
    const auto isWithin = [&](std::size_t i, std::size_t j, double r) {
        return (points[i] - points[j]).SquareLength() <= r * r;
    };
    const auto ratios = [&](double radius) {
        std::vector<double> result;
        for (std::size_t i = 0; i < count; ++i) {
            Points ball;
            for (std::size_t j = 0; j < count; ++j)
                if (isWithin(i, j, radius)) ball.push_back(points[j]);
            GVector3 l;
            // Called for the eigenvalues alone, so the ratio passed and the answer don't matter.
            PCAFilter(ball, 0.0, l);
            result.push_back(l.x > 1e-5 ? l.y / l.x : 1.0);
        }
        return result;
    };
    // Point i gives its squared ratio to each point j in its ball, once per radius. With radii 0.5
    // and 1, a point of ratio 0.2 whose one neighbour, 0.9 away, has 0.8 gets (2 * 0.04 + 0.64) /
    // 3 = 0.24.
    const auto spread = [&](const std::vector<double>& ratio, std::initializer_list<double> radii) {
        std::vector<double> sums(count), counts(count);
        for (const double radius : radii)
            for (std::size_t i = 0; i < count; ++i)
                for (std::size_t j = 0; j < count; ++j)
                    if (isWithin(i, j, radius)) sums[j] += ratio[i] * ratio[i], ++counts[j];
        std::ranges::transform(sums, counts, sums.begin(), std::divides());
        return sums;
    };
    const auto smaller = [](std::vector<double> a, const std::vector<double>& b) {
        std::ranges::transform(a, b, a.begin(), std::ranges::min);
        return a;
    };
    const std::vector<double> s = ratios(small), l = ratios(large);
    // In the order of the filters array in the test below, which picks the expected values by the
    // same index.
    return {l, smaller(s, l), smaller(spread(s, {small}), spread(l, {large})), spread(s, {small, large})};
}

TEST(PCAFilter, AllFourAgreeWithThePlainWayOnHardInput) {
    // Drops the small radius, which CloudPCAFilter doesn't take. The plus sign below turns the
    // lambda into a function pointer, so that the array can deduce one type for all four.
    const auto oneRadius = [](PointCloud& cloud, double, double large, double ratio, PointCloud& in, PointCloud& out) {
        return CloudPCAFilter(cloud, large, ratio, in, out);
    };
    const std::array filters{+oneRadius, CloudPCAFilterMultiScale, PCACombinedFilter, PCAPropagateFilter};
    constexpr double Small = 0.5, Large = 1.0, Threshold = 0.4321;  // on the exact grid, points lie on the spheres
    for (auto& [name, cloud] : HardInput::Clouds()) {
        SCOPED_TRACE(name);
        const Points points = Clouds::PointsOf(cloud);
        const auto expected = PlainMeasures(points, Small, Large);
        for (std::size_t f = 0; f < filters.size(); ++f) {
            PointCloud positive, negative;
            RunOnThreads(8, [&, &cloud = cloud] { filters[f](cloud, Small, Large, Threshold, positive, negative); });
            ASSERT_EQ(positive.GetPointCount() + negative.GetPointCount(), points.size());

            std::size_t i = 0, positives = 0;
            for (const auto [value, pointClass] : Data::Cloud::CloudRange(
                     cloud, ReadExtraData<CloudInspectionExtraData>(), ReadExtraData<CloudClassificationExtraData>())) {
                // A point with a NaN coordinate is within no ball, not even its own, so the spread
                // measures would be 0 / 0 for it. The filters must give such points 1, which makes
                // them negative.
                const double measure = points[i].IsValid() ? expected[f][i] : 1.0;
                ASSERT_NEAR(value.GetValueFloat(), measure, 1e-6) << "filter " << f << ", point " << i;
                ASSERT_EQ(pointClass, measure < Threshold ? PCAPositive : PCANegative);
                positives += pointClass == PCAPositive;
                ++i;
            }
            EXPECT_EQ(positive.GetPointCount(), positives);
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Toolbox
