/*
 * Pins down the comparisons of numbers, points and vectors on both sides of their thresholds, and
 * the ways to change these thresholds. The expected results hold for the default values, which are
 * process-wide, so the tests that change one put it back before they end.
 */
#include "kyl/math/Tolerances.h"

#include <gtest/gtest.h>

#include <array>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Utility {
namespace {

constexpr double Invalid = std::numeric_limits<double>::quiet_NaN();

TEST(Tolerances, Numbers) {
    EXPECT_FALSE(EqualR(1.0, -1.0));
    EXPECT_TRUE(EqualR(0.0, 0.0));
    EXPECT_TRUE(EqualR(1e-101, -1e-101));
    EXPECT_TRUE(EqualR(1.0, 1.0 + 1e-13));
    EXPECT_FALSE(EqualR(1.0, 1.0 + 1e-11));
    // The difference 0.1 over the sum 2.1 is 0.048. The defaults work likewise: 1e-13 over 2
    // passes 1e-12, 1e-11 over 2 doesn't.
    EXPECT_TRUE(EqualR(1.0, 1.1, 0.05));
    EXPECT_TRUE(EqualR(1.0f, 1.00001f));
    EXPECT_FALSE(EqualR(1.0f, 1.0001f));
}

TEST(Tolerances, PointsAndVectors) {
    // The scale is about 2e6, so 1e-7 counts as 5e-14.
    EXPECT_TRUE(EqualR(GPointDouble(1e6, 0, 0), GPointDouble(1e6 + 1e-7, 0, 0)));
    EXPECT_TRUE(GPointDouble(1, 2, 3) == GPointDouble(1, 2, 3 + 1e-12));
    EXPECT_TRUE(GPointDouble(1, 2, 3) != GPointDouble(1, 2, 3 + 1e-10));
    EXPECT_TRUE(EqualR(GPointDouble(), GPointDouble(1e-101, 0, 0)));
    EXPECT_FALSE(EqualR(GPointDouble(), GPointDouble(0, Invalid, 0)));
    EXPECT_FALSE(EqualR(GPointDouble(1, 2, 3), GPointDouble(1, 2, 4)));
    EXPECT_TRUE(EqualR2D(GPointDouble(1, 2, 3), GPointDouble(1, 2, 4)));

    // A null first vector equals only itself, unless the rule of points decides.
    EXPECT_FALSE(EqualR(GVector3(), GVector3(1e-300, 0, 0)));
    EXPECT_TRUE(GVector3() == GVector3(1e-300, 0, 0));
    EXPECT_TRUE(EqualR(GVector3(), GVector3()));
    // Scaled by the first vector only.
    EXPECT_TRUE(EqualR(GVector3(10, 0, 0), GVector3(1, 0, 0), 0.95));
    // The difference is 9: divided by 10 it is 0.9 and passes, divided by 1 it doesn't.
    EXPECT_FALSE(EqualR(GVector3(1, 0, 0), GVector3(10, 0, 0), 0.95));
}

TEST(Tolerances, Alignment) {
    // In the fourth and fifth rows the sine at p0 is 5e-8 and 5e-6, squared 2.5e-15 and 2.5e-11,
    // on either side of 1e-12. In the last it is 1e-7 at p0, but the squared sine at p2 is about
    // 0.5.
    const struct {
        GPointDouble p0, p1, p2;
        bool flat, space;
    } cases[] = {
        {{0, 0, 0}, {1, 0, 5}, {2, 0, -3}, true, false},
        {{0, 0, 0}, {1, 1, 1}, {-2, -2, -2}, true, true},
        {{1, 2, 3}, {1, 2, 3}, {9, 0, 4}, true, true},
        {{0, 0, 0}, {1, 0, 0}, {2, 1e-7, 0}, true, true},
        {{0, 0, 0}, {1, 0, 0}, {2, 1e-5, 0}, false, false},
        {{0, 0, 0}, {1, 0, 0}, {1 + 1e-7, 1e-7, 0}, false, true},  // only the angle at the last point is wide
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(Aligned2D(c.p0, c.p1, c.p2), c.flat);
        EXPECT_EQ(Aligned3D(c.p0, c.p1, c.p2), c.space);
    }
}

TEST(Tolerances, AccuracyOfAScope) {
    const double before = s_AbsoluteAccuracy;
    {
        const ScopeChangeAbsoluteAccuracy outer(1e-3);
        EXPECT_DOUBLE_EQ(s_AbsoluteAccuracySquare, 1e-6);
        {
            // A scope that changes nothing still restores on leaving, here after the 0.5 set
            // within it.
            const ScopeChangeAbsoluteAccuracy inner(0.0);
            EXPECT_EQ(s_AbsoluteAccuracy, 1e-3);
            AbsoluteAccuracySet(-1.0);
            EXPECT_EQ(s_AbsoluteAccuracy, 1e-3);
            AbsoluteAccuracySet(0.5);
        }
        EXPECT_EQ(s_AbsoluteAccuracy, 1e-3);
    }
    EXPECT_EQ(s_AbsoluteAccuracy, before);
    EXPECT_DOUBLE_EQ(s_AbsoluteAccuracySquare, before * before);
}

TEST(Tolerances, EachSetterMovesItsOwnThreshold) {
    const auto equalities = [] {
        // All four are false by default. The first two differ by 0.0005 of their sum, which a
        // relative tolerance of 0.01 accepts; against 0 that ratio is 1, so only the zero
        // threshold can make the last two equal.
        return std::array{EqualR(1.0, 1.001), EqualR(1.0f, 1.001f), EqualR(0.0, 1e-9), EqualR(0.0f, 1e-9f)};
    };
    // The old value must come as a copy: a reference to the global would already see the new one
    // when it is put back.
    const auto with = [&](auto set, auto before, auto value) {
        set(value);
        const auto result = equalities();
        set(before);
        return result;
    };
    EXPECT_EQ(with(SetEpsilDble, EPSIL_DBLE, 1e-2), (std::array{true, false, false, false}));
    EXPECT_EQ(with(SetEpsilFlt, EPSIL_FLT, 1e-2f), (std::array{false, true, false, false}));
    EXPECT_EQ(with(SetZeroDouble, ZERO_DBLE, 1e-8), (std::array{false, false, true, false}));
    EXPECT_EQ(with(SetZeroFlt, ZERO_FLT, 1e-8f), (std::array{false, false, false, true}));
}

}  // namespace
}  // namespace kyl::Math::Utility
