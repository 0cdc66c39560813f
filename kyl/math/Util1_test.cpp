/*
 * Checks the plane and space routines on cases worked out by hand, and on random ones where a
 * property can be tested instead: touching circles must give one point, and the best point must
 * beat its neighbours. The generators have fixed seeds. Besides the functions of Util1 itself, a
 * few names it forwards and some volume, shape and box functions of KylGeom are tried.
 */
#include "kyl/math/Util1.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/math/geometry/KylGeom.h"
#include "kyl/testing/Random.h"

namespace kyl::General {
namespace {

TEST(Util1, CirclesMeet) {
    const double high = std::sqrt(0.75);
    struct Case {
        const char* Name;
        GPointDouble C1;
        double R1;
        GPointDouble C2;
        double R2;
        int Result;
        GPointDouble P1, P2;
    };
    // Only x and y count for the distance, but a touching point takes its height from the line of
    // centres: side by side, 2/3 of the way from height 3 to 0 gives 1. For two points, the way
    // from c2 to c1 runs along -x, whose left is -y, so P1 has the negative y.
    for (const auto& [name, c1, r1, c2, r2, result, p1, p2] : {
             Case{"two points", {0, 0, 0}, 1, {1, 0, 0}, 1, 2, {0.5, -high, 0}, {0.5, high, 0}},
             Case{"side by side", {0, 0, 0}, 1, {3, 0, 3}, 2, 1, {1, 0, 1}, {1, 0, 1}},
             Case{"one in the other", {0, 0, 0}, 3, {2, 0, 0}, 1, 1, {3, 0, 0}, {3, 0, 0}},
             Case{"the other in one", {2, 0, 0}, 1, {0, 0, 0}, 3, 1, {3, 0, 0}, {3, 0, 0}},
             Case{"apart", {0, 0, 0}, 1, {3, 0, 0}, 1, 0, {}, {}},
             Case{"around one centre", {0, 0, 0}, 1, {0, 0, 0}, 2, 0, {}, {}},
             Case{"the same", {0, 0, 0}, 1, {0, 0, 0}, 1, 3, {}, {}},
             Case{"the same point", {0, 0, 0}, 0, {0, 0, 0}, 0, 3, {}, {}},
         }) {
        SCOPED_TRACE(name);
        // Circles that are apart or the same write nothing, so these keep their defaults and match
        // the empty P1 and P2.
        GPointDouble q1, q2;
        EXPECT_EQ(Util1::IntCircleCircle2D(c1, r1, c2, r2, &q1, &q2), result);
        EXPECT_TRUE(q1.IsEqual(p1, 1e-12) && q2.IsEqual(p2, 1e-12));
        EXPECT_EQ(Util1::IntCircleCircle2D(c1, r1, c2, r2, nullptr, nullptr), result);
    }
}

// Distances and radii are rounded, and still touching circles touch.
TEST(Util1, CirclesThatTouch) {
    Testing::Random generator(3);
    std::uniform_real_distribution<double> number(0.0, 1.0);
    for (int i = 0; i < 1000; ++i) {
        const GPointDouble c1{number(generator), number(generator), 0}, c2{number(generator), number(generator), 0};
        const double distance = (c2 - c1).Length(), r1 = number(generator);
        // With the sum, the first circle touches the second from inside. With the difference, they
        // touch from outside if r1 is below the distance, else the second lies inside the first.
        for (const double r2 : {distance + r1, std::abs(distance - r1)}) {
            GPointDouble p;
            ASSERT_EQ(Util1::IntCircleCircle2D(c1, r1, c2, r2, &p, nullptr), 1) << i;
            ASSERT_NEAR((p - c1).Length(), r1, 1e-7) << i;
        }
    }
}

TEST(Util1, PointClosestToLines) {
    Testing::Random generator(2);
    const auto vector = [&generator] {
        GVector3 v;
        for (std::size_t i = 0; i < 3; ++i) v[i] = double(generator()) / double(generator.max()) - 0.5;
        return v;
    };
    // Far from the origin, so that a solution not taken relative to the lines would lose digits.
    const GPointDouble far(1000, 2000, 3000);
    std::vector<GPointDouble> points;
    std::vector<GVector3> directions;
    for (int i = 0; i < 6; ++i) {
        points.push_back(far + vector());
        directions.push_back(vector().Normalized());
    }
    const auto sum = [&](const GPointDouble& p) {
        double sum = 0.0;
        for (std::size_t i = 0; i < 6; ++i) sum += Math::Distance::SquareDistPtInfLine(p, points[i], directions[i]);
        return sum;
    };
    GPointDouble best;
    ASSERT_EQ(Util1::IntLine3DBest(best, points.data(), directions.data(), 6), 1);
    // Steps of up to about 0.009 in random directions; the sum has a single minimum, so each must
    // raise it.
    for (int i = 0; i < 50; ++i) EXPECT_GT(sum(best + 0.01 * vector()), sum(best));

    const GPointDouble pair[] = {{0, 0, 1}, {5, 0, 0}};
    const GVector3 opposite[] = {{0, 0, 1}, {0, 0, -1}}, crossing[] = {{0, 0, 1}, {1, 0, 0}};
    // Opposite directions are parallel too, and a single line has nothing to meet.
    EXPECT_EQ(Util1::IntLine3DBest(best, pair, opposite, 2), 0);
    EXPECT_EQ(Util1::IntLine3DBest(best, pair, crossing, 1), 0);
    EXPECT_EQ(Util1::IntLine3DBest(best, pair, crossing, 2), 1);
    // Seen from the first point, the matrix is diag(1, 2, 1) and the right side (0, 0, -1), which
    // leads from (0, 0, 1) to the origin.
    EXPECT_TRUE(best.IsEqual({0, 0, 0}, 1e-12));
}

TEST(Util1, Projections) {
    const GPointDouble c1(0, 0, 0), c2(0, 0, 4);
    GPointDouble out;
    // A point inside is pushed outwards from its foot (0, 0, 3) to the radius 2.
    EXPECT_EQ(Util1::ProjPtCylinder(out, c1, c2, 2.0, {1, 0, 3}), 0);
    EXPECT_TRUE(out.IsEqual({2, 0, 3}));
    EXPECT_EQ(Util1::ProjPtCylinder(out, c1, c2, 2.0, {0, 0, 3}), 1);
    EXPECT_TRUE(out.IsEqual({0, 0, 3}));
    // Its place along the axis is 9 / 4, beyond the end, so it goes to the circle around c2.
    EXPECT_EQ(Util1::ProjPtCylinder(out, c1, c2, 2.0, {0, 1, 9}), 0);
    EXPECT_TRUE(out.IsEqual({0, 2, 4}));
    EXPECT_EQ(Util1::ProjPtCylinder(out, c1, c2, 2.0, {0, 0, -9}), 1);
    EXPECT_TRUE(out.IsEqual(c1));

    const GPointDouble a(0, 0, 0), b(2, 0, 4), p(1, 1, 50), beyond(3, 1, 50);
    // The height 50 of p plays no part: t is 2 / 4 and the foot has the height of the line there,
    // 2.
    EXPECT_EQ(Util1::ProjPtLine2D(out, p, a, b, 0), 0.5);
    EXPECT_TRUE(out.IsEqual({1, 0, 2}));
    EXPECT_EQ(Util1::ProjPtLine2D(out, beyond, a, b, 1), 1.5);
    // Given a direction, t is a length in x and y rather than a fraction of the way to b. Mode 1
    // writes only for t from 0 to 1.
    EXPECT_EQ(Util1::ProjPtLine2D(out, beyond, a, GVector3(1, 0, 2), 1), 3.0);
    EXPECT_TRUE(out.IsEqual({1, 0, 2})) << "unchanged";
    EXPECT_EQ(Util1::ProjPtLine2D(out, beyond, a, GVector3(1, 0, 2), 0), 3.0);
    EXPECT_TRUE(out.IsEqual({3, 0, 6}));
    // Without a direction, a is the answer and 1e100 marks the case.
    EXPECT_EQ(Util1::ProjPtLine2D(out, beyond, b, b, 0), 1e100);
    EXPECT_TRUE(out.IsEqual(b));
}

TEST(Util1, ForwardedNames) {
    GPointDouble out;
    // The whole line meets the sphere at x = -2 and 2, but only the latter lies between the two
    // points.
    EXPECT_EQ(Util1::IntSphereLine({0, 0, 0}, {9, 0, 0}, 1, {0, 0, 0}, 2.0, &out, nullptr), 1u);
    EXPECT_TRUE(out.IsEqual({2, 0, 0}));
    EXPECT_EQ(Util1::SquareDistLine3D({0, 0, 0}, {1, 0, 0}, {0, 0, 2}, {0, 1, 2}, nullptr, nullptr, nullptr), 4.0);
}

TEST(KylGeom, Volumes) {
    const GPointDouble o, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    EXPECT_DOUBLE_EQ(Util1::VolumeTetra(o, x, y, z), -1.0 / 6.0);
    EXPECT_DOUBLE_EQ(Util1::VolumeTetra(o, y, x, z), 1.0 / 6.0);

    // The values fit the squared ratio of circumradius to inradius: 2 for equal sides, 2.5 / 1 for
    // the sides 3, 4, 5. Flat triangles give 0, even when rounding keeps the points from being
    // exactly aligned.
    EXPECT_NEAR(KylGeom::AspectRatioSq(x, y, z), 4.0, 1e-12);
    EXPECT_NEAR(KylGeom::AspectRatioSq(o, {3, 0, 0}, {0, 4, 0}), 6.25, 1e-12);
    EXPECT_EQ(KylGeom::AspectRatioSq(o, x, {3, 0, 0}), 0.0);
    EXPECT_EQ(KylGeom::AspectRatioSq({0.1, 0.2, 0.3}, {0.3, 0.6, 0.9}, {0.7, 1.4, 2.1}), 0.0);

    GPointDouble low(0, 0, 0), high(2, 0, 0);
    // The inputs are also the outputs, so they must be read before they are overwritten. The ball
    // has its centre at (1, 0, 0) and radius 1.
    KylGeom::ComputeBallBoxInAxisFrame(low, high, {0, 0, 1}, low, high);
    EXPECT_TRUE(low.IsEqual({0, -1, -1}) && high.IsEqual({2, 1, 1}));
}

}  // namespace
}  // namespace kyl::General
