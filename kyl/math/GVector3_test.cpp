/*
 * Checks the vector operations against small cases worked out by hand, and the two that have no
 * exact answer, the packed code and the random points, against error bounds. Exact results are
 * compared with equals and not with ==, which has a tolerance of its own.
 */
#include "kyl/math/GVector3.h"

#include <gtest/gtest.h>

#include "kyl/math/GPointDouble.h"
#include "kyl/testing/Near.h"

namespace kyl::Math::Algebra {
namespace {

using Testing::ExpectNear;

constexpr double Invalid = std::numeric_limits<double>::quiet_NaN();

TEST(GVector3, TriangleNormal) {
    // Two sides of length 2 at a right angle make an area of 2, so the normal has length 4.
    EXPECT_TRUE(GVector3({0, 0, 0}, {2, 0, 0}, {0, 2, 0}, false).equals({0, 0, 4}));
    EXPECT_TRUE(GVector3::GetNormal({0, 0, 0}, {2, 0, 0}, {0, 2, 0}, true).equals({0, 0, 1}));
    // Points on one line have no normal, and normalising must leave it null instead of dividing by
    // 0.
    EXPECT_TRUE(GVector3::GetNormal({1, 1, 1}, {2, 2, 2}, {3, 3, 3}, true).equals({}));
}

TEST(GVector3, OrthogonalDirection) {
    const double half = std::sqrt(0.5), third = std::sqrt(1.0 / 3.0);
    ExpectNear(GVector3::FindOrthogonal({1, 0, 0}), {0, half, half}, 1e-15);
    ExpectNear(GVector3::FindOrthogonal({0, 0, 0}), {third, third, third}, 1e-15);
    ExpectNear(GVector3::FindOrthogonal({1, 2, 3}), {third, third, -third}, 1e-15);
}

TEST(GVector3, ParallelAndPerpendicular) {
    // slanted is off the x axis by less than the default tolerances, so it must count as parallel
    // to x and as perpendicular to y.
    const GVector3 x(1, 0, 0), slanted(1, 1e-14, 0), y(0, 3, 0), null;
    const struct {
        GVector3 a, b;
        bool collinear, perpendicular;
        int dotIsNull, crossIsNull;
    } cases[] = {
        {x, -2.0 * x, true, false, 0, 1}, {x, slanted, true, false, 0, 1}, {x, y, false, true, 1, 0},
        {slanted, y, false, true, 1, 0},  {x, x + y, false, false, 0, 0},  {x, null, false, false, 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(GVector3::IsCollinear(c.a, c.b), c.collinear);
        EXPECT_EQ(GVector3::IsPerpendicular(c.a, c.b), c.perpendicular);
        double dot = 7.0;
        EXPECT_EQ(GVector3::ProdScalPerp(dot, c.a, c.b), c.dotIsNull);
        EXPECT_EQ(dot, Dot(c.a, c.b));
        // The sevens show whether the vector was written to: with a null operand they must still
        // be there.
        GVector3 cross(7, 7, 7);
        EXPECT_EQ(cross.VectProdParal(c.a, c.b), c.crossIsNull);
        EXPECT_TRUE(cross.equals(c.b.equals(null) ? GVector3(7, 7, 7) : Cross(c.a, c.b)));
    }
}

TEST(GVector3, HighestComponentTurnsPositive) {
    GVector3 tie(1, -1, 0), positive(-1, 2, 0), null;
    EXPECT_TRUE(tie.OrientAlongHighestAbsValue());
    EXPECT_TRUE(tie.equals({-1, 1, 0}));
    EXPECT_FALSE(positive.OrientAlongHighestAbsValue());
    EXPECT_FALSE(null.OrientAlongHighestAbsValue());
}

TEST(GVector3, ValidityAndOrder) {
    EXPECT_FALSE(GVector3().IsValid());
    EXPECT_FALSE(GVector3(1, Invalid, 0).IsValid());
    // The square of 1e-300 underflows to 0, so a test by length would call this vector null.
    EXPECT_TRUE(GVector3(0, 0, 1e-300).IsValid());
    EXPECT_TRUE(GVector3(1, 2, 9) < GVector3(1, 3, 0));
    EXPECT_FALSE(GVector3(1, 2, 3) < GVector3(1, 2, 3));
}

TEST(GVector3, CodeKeepsEveryOctant) {
    for (const int bits : {12, 21, 31}) {
        // The narrower field, that of y, divides a quarter turn into this many steps. As 1.6 is
        // just above pi / 2, the bound is slightly more than one step: about 0.107 for 12 bits,
        // where the field has 4 bits and 15 steps.
        const double step = 1.6 / double((1 << (bits - 3) / 2) - 1);
        for (int octant = 0; octant < 8; ++octant) {
            SCOPED_TRACE(testing::Message() << bits << " bits, octant " << octant);
            const GVector3 v =
                GVector3(octant & 1 ? -0.5 : 0.5, octant & 2 ? -0.6 : 0.6, octant & 4 ? -0.7 : 0.7).Normalized();
            const unsigned code = v.NormalCompress(bits);
            // With 31 bits the code fills a 32-bit unsigned, and shifting that by 32 would be
            // undefined.
            EXPECT_EQ(bits == 31 ? 0u : code >> (bits + 1), 0u);
            GVector3 back;
            back.NormalUncompress(code, bits);
            ExpectNear(v, back, step);
        }
    }
}

TEST(GVector3, RandomPointsCoverTheSphereEvenly) {
    std::srand(1);
    constexpr int count = 10000;
    GVector3 sum, squares;
    for (int i = 0; i < count; ++i) {
        const GVector3 v = GVector3::RandomPointOnSphere();
        ASSERT_NEAR(v.Length(), 1.0, 1e-15);
        sum += v;
        squares += GVector3(v.x * v.x, v.y * v.y, v.z * v.z);
    }
    // The mean shows whether one side is preferred. The squares add up to 1 for each point, so an
    // even spread gives 1/3 on each axis; points crowded at the poles would pass the first check
    // but raise z here.
    ExpectNear(sum / count, {}, 0.03);
    ExpectNear(squares / count, GVector3(1, 1, 1) / 3.0, 0.02);
}

}  // namespace
}  // namespace kyl::Math::Algebra
