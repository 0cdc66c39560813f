/*
 * Checks the angles at the places where rounding or a null vector decides the result. A table of
 * directions covers each position on the circle, and runs through the plane version and the one
 * around an axis, which must agree. A last test turns a vector once around and expects the keys to
 * grow at every step.
 */
#include "kyl/math/Angles.h"

#include <gtest/gtest.h>

#include <numbers>
#include <vector>

namespace kyl::Math::Trigo {
namespace {

using Algebra::Vector2D;
using enum PositionOnTrigoCircle;
constexpr double Pi = std::numbers::pi;

TEST(Angles, CosineAndAngle) {
    EXPECT_EQ(Cosinus({0, 0, 0}, {3, 1, 2}), 1.0);
    EXPECT_EQ(Cosinus({1, 0, 0}, {-2, 0, 0}), -1.0);
    EXPECT_EQ(Angle({1, 0, 0}, {-2, 0, 0}), Pi);
    EXPECT_NEAR(Angle({1, 0, 0}, {5, 5, 0}), Pi / 4, 1e-15);
    EXPECT_EQ(Angle({0.1, 0.2, 0.3}, {0.3, 0.6, 0.9}), 0.0);  // the plain quotient is above 1
}

TEST(Angles, TurnInThePlane) {
    // Three quarters of a turn, as the height of 7 doesn't count.
    EXPECT_NEAR(Angle2D({1, 0, 0}, {0, -1, 7}), 1.5 * Pi, 1e-15);
    EXPECT_EQ(Angle2D({1, 0, 0}, {1, 0, 0}), 0.0);
    EXPECT_EQ(Angle2D({1, 0, 0}, {1, -1e-12, 0}), 0.0);  // not a whole turn
    EXPECT_TRUE(std::isnan(Angle2D({1, 0, 0}, {0, 0, 1})));
}

TEST(Angles, PseudoAngles) {
    // The cosine of 45 degrees, so the diagonals lie at 1 - c = 0.293, 1 + c = 1.707 and so on.
    const double c = std::sqrt(0.5);
    const struct {
        Vector2D v;
        double expected;
        PositionOnTrigoCircle position;
    } cases[] = {
        {{2, 0}, 0, Angle0},
        {{1, 1e-13}, 0, Angle0},
        {{1, -1e-13}, 0, Angle0},
        {{1, 1}, 1 - c, FirstQuadrant},
        {{0, 3}, 1, Angle90},
        {{-1, 1}, 1 + c, SecondQuadrant},
        {{-1, 0}, 2, Angle180},
        {{-1, 1e-13}, 2, Angle180},
        {{-1, -1}, 3 - c, ThirdQuadrant},
        {{0, -1}, 3, Angle270},
        {{1, -1}, 3 + c, FourthQuadrant},
        {{0, 0}, 3, Angle270},
        {{1, -1e-9}, 0, Angle0},  // 4, rounded
    };
    for (const auto& [v, expected, position] : cases) {
        SCOPED_TRACE(testing::Message() << v.x << " " << v.y);
        EXPECT_NEAR(AnglePseudo2D({1, 0}, v), expected, 1e-15);
        // Here the cross products shrink to about 1e-14 and less, so parallel must be judged
        // relative to the lengths.
        EXPECT_NEAR(AnglePseudo2D({1e-7, 0}, 1e-7 * v), expected, 1e-15);
        // Around an axis the heights don't count.
        PositionOnTrigoCircle found;
        EXPECT_NEAR(AnglePseudo3D({0, 0, 2}, {1, 0, 5}, {v.x, v.y, -3}, &found), expected, 1e-15);
        EXPECT_EQ(found, position);
    }
    // Seen from the tip of an axis that points down, this quarter turn is clockwise, so it counts
    // as three quarters.
    EXPECT_EQ(AnglePseudo3D({0, 0, -1}, {1, 0, 0}, {0, 1, 0}, nullptr), 3.0);
    EXPECT_EQ(AnglePseudo3D({0, 0, 0}, {1, 0, 0}, {1, 0, 0}, nullptr), 3.0);
    EXPECT_EQ(AnglePseudo3D({1, 0, 0}, {1, 0, 0}, {0, 1, 0}, nullptr), 3.0);
    // The second vector is 7 times the axis, but with these decimals flattening it may leave a
    // rounding error instead of zero.
    EXPECT_EQ(AnglePseudo3D({0.1, 0.2, 0.3}, {0.7, 1.4, 2.1}, {0, 1, 0}, nullptr), 3.0);
    EXPECT_NEAR(AnglePseudo3D({0, 0, 1}, {1e-7, 0, 0}, {1e-7, 1e-7, 0}, nullptr), 1 - c, 1e-15);
}

TEST(Angles, PseudoAnglesGrowWithTheAngle) {
    // x, y and the axis are right-handed and x and y equally long, so c * x + s * y turns
    // anticlockwise from x by the angle.
    const GVector3 axis(1, -2, 3), x = GVector3::FindOrthogonal(axis), y = Cross(axis.Normalized(), x);
    // Below every key, so that the first one, 0, passes as growth.
    double last2D = -1.0, last3D = -1.0;
    for (int i = 0; i < 1000; ++i) {
        const double angle = 2.0 * Pi * i / 1000, c = std::cos(angle), s = std::sin(angle);
        const double next2D = AnglePseudo2D({1, 0}, {c, s}), next3D = AnglePseudo3D(axis, x, c * x + s * y, nullptr);
        ASSERT_GT(next2D, last2D);
        ASSERT_GT(next3D, last3D);
        last2D = next2D, last3D = next3D;
    }
    EXPECT_LT(last3D, 4.0);
}

}  // namespace
}  // namespace kyl::Math::Trigo
