/*
 * Tries the cone on short sequences with known answers, then on its middle direction, then on
 * random directions. A sequence feeds one cone step by step, so an answer depends on the
 * directions before it. The random part has no list of answers: it compares the number of corners
 * with CountSides, which works from the directions alone.
 */
#include "kyl/math/GSolidAngle.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "kyl/testing/Random.h"

namespace kyl::Math::Algebra {
namespace {

// With a height the result is longer than 1: AtDegrees(0, 1) is (1, 0, 1), 45 degrees above the
// plane.
GVector3 AtDegrees(double angle, double height = 0.0) {
    angle *= std::numbers::pi / 180.0;
    return {std::cos(angle), std::sin(angle), height};
}

TEST(GSolidAngle, OneDirectionAfterTheOther) {
    struct Step {
        GVector3 v;
        int answer;
    };
    // The answers are those of Fit. The default threshold, -0.996, lies near 174.9 degrees: 170
    // degrees from the first direction still fits, 176 doesn't. After 0 and 90 degrees, 225 is
    // refused although both dot products are -0.71, because its opposite, 45, lies on the arc.
    const struct {
        const char* name;
        std::vector<Step> steps;
        std::size_t count;
    } cases[] = {
        {"null", {{{}, 1}}, 0},
        {"twice", {{AtDegrees(0), 2}, {5.0 * AtDegrees(0), 1}}, 1},
        {"too far apart", {{AtDegrees(0), 2}, {AtDegrees(176), 0}, {AtDegrees(170), 2}}, 2},
        {"opposite", {{AtDegrees(0), 2}, {AtDegrees(180), 0}}, 1},
        {"on an arc", {{AtDegrees(0), 2}, {AtDegrees(90), 2}, {AtDegrees(30), 1}, {AtDegrees(225), 0}}, 2},
        {"beyond both ends of an arc",
         {{AtDegrees(0), 2}, {AtDegrees(100), 2}, {AtDegrees(110), 2}, {AtDegrees(-10), 2}},
         2},
        // However long the vector is.
        {"a short one beyond an end", {{AtDegrees(0), 2}, {AtDegrees(100), 2}, {1e-6 * AtDegrees(110), 2}}, 2},
        {"a long one around the sphere", {{AtDegrees(0), 2}, {AtDegrees(170), 2}, {1e6 * AtDegrees(255), 0}}, 2},
        {"hides a corner",
         {{AtDegrees(0, 1), 2},
          {AtDegrees(120, 1), 2},
          {AtDegrees(240, 1), 2},
          {AtDegrees(10, 1), 2},
          {AtDegrees(5, 0.5), 2}},
         3},
        {"from below",
         {{AtDegrees(0, 1), 2}, {AtDegrees(120, 1), 2}, {AtDegrees(240, 1), 2}, {{0, 0, 1}, 1}, {{0, 0, -1}, 0}},
         3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GSolidAngle cone;
        for (const Step& step : c.steps) {
            // Check must go first: once Insert has taken the direction, it would find it inside.
            EXPECT_EQ(cone.Check(step.v), step.answer);
            EXPECT_EQ(cone.Insert(step.v), step.answer);
        }
        EXPECT_EQ(cone.GetCount(), c.count);
    }
}

TEST(GSolidAngle, Axis) {
    GSolidAngle cone;
    EXPECT_TRUE(cone.GetNormal().equals({}));
    cone.Insert({0, 3, 0});
    EXPECT_TRUE(cone.GetNormal().equals({0, 1, 0}));
    cone.Insert({2, 0, 0});
    EXPECT_TRUE(cone.GetNormal().equals({1, 1, 0}));
    cone.Insert({0, 0, 1});
    EXPECT_LT((cone.GetNormal().Normalized() - GVector3(1, 1, 1).Normalized()).Length(), 1e-12);
    cone.Clear();
    // Opposite to the x direction taken above, so it fits only because Clear dropped the corners.
    EXPECT_EQ(cone.Insert({-1, 0, 0}), 2);
}

// The sides of the cone around some directions are the planes through two of them that have all others on one side.
std::size_t CountSides(const std::vector<GVector3>& directions) {
    // The pairs are ordered and a side counts once, since Cross(b, a) points the other way. Two
    // directions alone would count twice, with no third to test, so the result is used from three
    // on.
    std::size_t sides = 0;
    for (const GVector3& a : directions)
        for (const GVector3& b : directions)
            if (&a != &b)
                sides += std::all_of(directions.begin(), directions.end(), [&](const GVector3& c) {
                    return &c == &a || &c == &b || Dot(Cross(a, b), c) > 0;
                });
    return sides;
}

TEST(GSolidAngle, HoldsWhatItTook) {
    Testing::Random random(5);
    std::normal_distribution<double> gauss;
    const auto draw = [&] { return GVector3{gauss(random), gauss(random), gauss(random)}; };
    int refused = 0;
    for (int round = 0; round < 200; ++round) {
        const GVector3 axis = draw().Normalized();
        const double narrow = round % 2 ? 0.3 : -1.0;  // the least cosine to the axis: no limit every other time
        std::vector<GVector3> taken;
        GSolidAngle cone(-0.9999);
        while (taken.size() < 20) {
            const GVector3 v = draw();
            // A least cosine of 0.3 keeps v within 72.5 degrees of the axis. No two directions are
            // then more than about 145 degrees apart, so none may be refused.
            if (Dot(v.Normalized(), axis) < narrow) continue;
            const GVector3 before = cone.GetNormal();
            const int answer = cone.Insert(v);
            ASSERT_TRUE(answer == 2 ? cone.Check(v) == 1 : cone.GetNormal().equals(before));
            if (answer != 0) {
                taken.push_back(v);
            } else {
                ASSERT_LT(narrow, 0) << "refused although it fits";
                if (++refused % 5 == 0) break;
            }
        }
        for (const GVector3& v : taken) ASSERT_EQ(cone.Check(v), 1);
        ASSERT_TRUE(taken.size() < 3 || cone.GetCount() == CountSides(taken)) << round;
        for (const GVector3& v : taken) ASSERT_TRUE(narrow < 0 || Dot(cone.GetNormal(), v) > 0);
    }
    // Makes sure that the rounds without a limit did reach refusals.
    EXPECT_GT(refused, 50);
}

}  // namespace
}  // namespace kyl::Math::Algebra
