/*
 * Compares the fast trigonometric polynomials with the standard functions, then uses the
 * conversions and weights in round trips. Directions go to angles and back, and points are built
 * from known weights that must be found again. The tolerances differ on purpose: they are wide
 * where a polynomial takes part and close to rounding error elsewhere.
 */
#include "kyl/math/Coordinates.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/math/Trigo.h"

namespace kyl::Math {
namespace {

using Algebra::Point2D;
using std::numbers::pi;

TEST(Trigo, PolynomialsStayWithinTheirErrors) {
    for (int i = -1000; i <= 1000; ++i) {
        // x covers the whole domain of the arc cosine, while the angle stays within [0, pi / 2],
        // the range tested for the other two.
        const double x = i / 1000.0, angle = std::abs(x) * pi / 2.0;
        EXPECT_NEAR(Trigo::FastACos(x), std::acos(x), 2.5e-8);
        EXPECT_NEAR(Trigo::FastCos1(angle), std::cos(angle), 2.5e-9);
        EXPECT_NEAR(Trigo::FastSin0(angle), std::sin(angle), 2e-4);
    }
    // This is 2.2e-8 below pi / 2, so the bound of 2.5e-8 above is nearly used up here.
    EXPECT_EQ(Trigo::FastACos(0.0), 1.570796305);
    // Arguments beyond the domain give the angle of the nearer end, and a NaN gives pi.
    for (const auto acos : {Trigo::ACos, Trigo::FastACos}) {
        EXPECT_EQ(acos(1.5), 0.0);
        EXPECT_EQ(acos(-2.0), pi);
        EXPECT_EQ(acos(std::nan("")), pi);
    }
}

TEST(Coordinates, ThereAndBack) {
    using namespace Utility::Coordinates;
    for (const GVector3& v : {GVector3(0, 0, 1), GVector3(0, 1, 0), GVector3(-1, 0, 0), GVector3(0.6, 0, -0.8),
                              GVector3(-0.48, -0.64, 0.6)}) {
        // The doubled vector shows that the length is returned without changing the angles.
        const GPointDouble angles = FastCartesianToSpherical(2.0 * v),
                           normalised = GenerateNormalizedSphericalCoords(v);
        EXPECT_DOUBLE_EQ(angles.z, 2.0);
        EXPECT_LT((SphericalToCartesian(angles.x, angles.y) - GPointDouble(v)).MaxAbs(), 5e-8);
        EXPECT_LT((SphericalUVToCartesian(normalised.x, normalised.y) - GPointDouble(v)).MaxAbs(), 1e-15);
    }
    // The arc tangent is pi here, so u = pi / 2 pi + 0.5 = 1: the seam lies at the upper end of
    // the range.
    EXPECT_EQ(GenerateNormalizedSphericalCoords({-1, 0, 0}), GPointDouble(1, 0.5, 1));
}

TEST(Barycentric, WeightsRebuildThePoint) {
    const GPointDouble a(1, 0, 0), b(4, 1, 0), c(2, 5, 3);
    const GVector3 normal = GVector3::GetNormal(a, b, c, true);
    // The three corners, the middle, and a point outside with weights -0.5, 0.7 and 0.8.
    for (const auto& [wa, wb] : {std::pair(1.0, 0.0), {0.0, 1.0}, {0.0, 0.0}, {1.0 / 3.0, 1.0 / 3.0}, {-0.5, 0.7}}) {
        const double wc = 1.0 - wa - wb;
        // Lifted off the plane by twice the normal, which the weights must not notice.
        const auto weights = Utility::ComputeBarycentricCoordinates(a, b, c, a * wa + b * wb + c * wc + 2.0 * normal);
        ASSERT_TRUE(weights);
        EXPECT_NEAR((*weights)[0], wa, 1e-14);
        EXPECT_NEAR((*weights)[1], wb, 1e-14);
        EXPECT_NEAR((*weights)[2], wc, 1e-14);

        const Algebra::Triangle2D flat{Point2D{1, 0}, Point2D{4, 1}, Point2D{2, 5}};
        const auto inPlane = Utility::ComputeBarycentricCoordinates(flat, flat[0] * wa + flat[1] * wb + flat[2] * wc);
        ASSERT_TRUE(inPlane);
        EXPECT_NEAR((*inPlane)[0], wa, 1e-14);
        EXPECT_NEAR((*inPlane)[1], wb, 1e-14);
    }
    EXPECT_FALSE(Utility::ComputeBarycentricCoordinates(a, b, a, c));
    EXPECT_FALSE(Utility::ComputeBarycentricCoordinates(Point2D{1, 1}, {2, 2}, {2, 2}, {0, 0}));
}

}  // namespace
}  // namespace kyl::Math
