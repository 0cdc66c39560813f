/*
 * Builds the same rotation in different ways, from an angle and axis, a matrix, Euler angles or
 * two vectors, and expects the results to agree to about the rounding of doubles. Slanted, a turn
 * about an oblique axis with no zero component, serves several tests as their sample. A quaternion
 * and its negative are the same turn, so the Euler round trips compare the absolute dot product
 * with 1.
 */
#include "kyl/math/Quaternion.h"
#include "kyl/testing/Near.h"

#include <gtest/gtest.h>

#include <numbers>

namespace kyl::Math::Algebra {
namespace {

using std::numbers::pi;
using Testing::ExpectNear;
using enum ScalarAngleDomain;
using Complex = std::complex<double>;

const Quaternion Identity, Slanted = Quaternion::FromAngleAxis(1.1, GVector3(1, -2, 3).Normalized(), Radians, false);
constexpr EulerOrder Orders[] = {EulerOrder::XYZ, EulerOrder::XZY, EulerOrder::YXZ,
                                 EulerOrder::YZX, EulerOrder::ZXY, EulerOrder::ZYX};

TEST(Quaternion, AnglesOfEveryKind) {
    const GVector3 z = GVector3::ZDir;
    const Quaternion third = Quaternion::FromAngleAxis(2.0 * pi / 3.0, z, Radians, false);
    // The parts are x, y, z, w: half of 120 degrees is 60, whose sine is sqrt(0.75) and cosine
    // 0.5.
    ExpectNear(third, {0, 0, std::sqrt(0.75), 0.5});
    ExpectNear(third, Quaternion::FromAngleAxis(120.0, z, Degrees, false));
    ExpectNear(third, Quaternion::FromAngleAxis(60.0, z, Degrees, true));
    ExpectNear(third, Quaternion::FromAngleAxis(2.0 / 3.0, z, HalfTurns, false));
    // A complex angle holds cosine and sine, here those of 120 degrees and below those of the half
    // angle 60, so it needs no domain.
    ExpectNear(third, Quaternion::FromAngleAxis(Complex(-0.5, std::sqrt(0.75)), z, false));
    ExpectNear(third, Quaternion::FromAngleAxis(Complex(0.5, std::sqrt(0.75)), z, true));
    // Half turns know whole quarters exactly.
    for (const auto& [half, w, sine] :
         {std::array{0.5, 0.0, 1.0}, {1.0, -1.0, 0.0}, {-0.5, 0.0, -1.0}, {-7.0, -1.0, 0.0}}) {
        // The number is the half angle here: 0.5 half turns have cosine 0 and sine 1, and -7,
        // being odd, has cosine -1.
        EXPECT_EQ(Quaternion::FromAngleAxis(half, z, HalfTurns, true), Quaternion(0, 0, sine, w)) << half;
    }
}

TEST(Quaternion, ProductMatrixAndTransformAgree) {
    const Quaternion other = Quaternion::FromAngleAxis(200, GVector3(0, 1, 0), Degrees, false);
    const GVector3 v(3, 4, 5);
    // The right factor turns first.
    const Quaternion product = other * Slanted;
    EXPECT_LT((product.Transform(v) - other.Transform(Slanted.Transform(v))).MaxAbs(), 1e-14);
    EXPECT_LT((product.ToMatrix() * v - product.Transform(v)).MaxAbs(), 1e-14);
    EXPECT_LT((product.Conjugate().Transform(product.Transform(v)) - v).MaxAbs(), 1e-14);
    Matrix3x3 about, same;
    about.InitRot({1, -2, 3}, 1.1, 0);
    same.InitQuaternion(Slanted);
    EXPECT_LT((about * v - Slanted.Transform(v)).MaxAbs(), 1e-14);
    EXPECT_LT((same * v - Slanted.Transform(v)).MaxAbs(), 1e-14);
}

TEST(Quaternion, FromMatrixWithEveryLargestElement) {
    // Each axis makes another of z, y and x the largest; w is 1 at angle 0 and almost 0 at pi.
    for (const GVector3& axis : {GVector3(0, 0, 1), GVector3(0, 1, 0.1), GVector3(1, 0.2, 0)}) {
        for (const double angle : {0.0, 1.0, 3.0, pi}) {
            const Quaternion q = Quaternion::FromAngleAxis(angle, axis.Normalized(), Radians, false);
            ExpectNear(Quaternion::FromMatrix(q.ToMatrix()), q);
        }
    }
}

TEST(Quaternion, EulerAnglesAreIndexedByAxis) {
    for (const EulerOrder order : Orders) {
        SCOPED_TRACE(int(order));
        ExpectNear(Quaternion::FromEuler({0, 0, 0.8}, order, Radians, false),
                   Quaternion::FromAngleAxis(0.8, GVector3::ZDir, Radians, false));
        const auto degrees = Slanted.ToEuler(order, Degrees);
        const Quaternion back = Quaternion::FromEuler(degrees, order, Degrees, false);
        EXPECT_NEAR(std::abs(back.Dot(Slanted)), 1.0, 1e-14);
        const auto complex = Slanted.ToEuler(order);
        EXPECT_NEAR(std::abs(Quaternion::FromEuler(complex, order, false).Dot(Slanted)), 1.0, 1e-14);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(std::arg(complex[i]) * 180.0 / pi, degrees[i], 1e-12);
    }
    const Quaternion x = Quaternion::FromAngleAxis(0.2, GVector3::XDir, Radians, false);
    const Quaternion y = Quaternion::FromAngleAxis(0.3, GVector3::YDir, Radians, false);
    const Quaternion z = Quaternion::FromAngleAxis(0.4, GVector3::ZDir, Radians, false);
    // The order names the factors from left to right, so x turns first, while the angles stay
    // listed as x, y, z.
    ExpectNear(Quaternion::FromEuler({0.2, 0.3, 0.4}, EulerOrder::YZX, Radians, false), y * z * x);
}

TEST(Quaternion, DistanceAndInterpolation) {
    const Quaternion opposite(-Slanted.x(), -Slanted.y(), -Slanted.z(), -Slanted.w());
    EXPECT_NEAR(Slanted.AngularDistance(opposite, Radians), 0.0, 1e-15);
    EXPECT_NEAR(Identity.AngularDistance(Slanted, HalfTurns), 1.1 / pi, 1e-15);
    // The shorter way counts: the w of opposite is negative, which taken as it is would give 2 pi
    // - 1.1.
    EXPECT_NEAR(opposite.AngularDistance(Identity, Degrees), 1.1 / pi * 180.0, 1e-13);

    ExpectNear(Slanted.Slerp(0.5, opposite), Slanted);
    // Without a second quaternion the way starts at the identity, so a quarter of it is a turn by
    // 1.1 / 4.
    ExpectNear(Slanted.Slerp(0.25),
               Quaternion::FromAngleAxis(1.1 / 4, GVector3(1, -2, 3).Normalized(), Radians, false));
    ExpectNear(Slanted.Slerp(1.0, Identity), Identity);
}

TEST(Quaternion, BetweenVectors) {
    const GVector3 a(1, 2, 3);
    // Oblique, of the same direction, exactly opposite, where the cross product is null and gives
    // no axis, and about 1.6e-6 radians short of opposite.
    for (const GVector3& b : {GVector3(-3, 1, 0), a * 2.0, a * -1.0, GVector3(-1, -2, -3 + 1e-5)}) {
        const Quaternion q = Quaternion::RotationBetweenVectors(a, b);
        EXPECT_NEAR(q.Dot(q), 1.0, 1e-14);
        EXPECT_LT((q.Transform(a.Normalized()) - b.Normalized()).MaxAbs(), 1e-10);
    }
    // A null vector has no direction to turn to.
    EXPECT_EQ(Quaternion::RotationBetweenVectors(a, {}), Identity);
}

}  // namespace
}  // namespace kyl::Math::Algebra
