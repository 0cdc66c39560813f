/*
 * Checks the circle functions by the geometry of what they return: a centre has to be equally far
 * from the given points, as far as its radius from the lines it touches, and in the right plane.
 * Random inputs cover the general case, while fixed inputs pin down return codes, fallback values
 * and the order of two solutions. The result codes differ between functions and even between
 * overloads, so a code is to be read only with the overload that gave it. The tests share no state
 * and can run in any order.
 */
#include "kyl/math/geometry/Circles.h"

#include <gtest/gtest.h>

#include <array>

#include "kyl/math/geometry/Distance.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Extraction {
namespace {

using Testing::Random;

TEST(Circles, ThroughThreePoints) {
    Random random(11);
    // Thousands of units from the origin, squares of the raw coordinates are around 1e7 and lose
    // digits that the checks to 1e-9 need. Working with differences of the points avoids that.
    const GPointDouble far(3000.0, -2000.0, 1000.0);
    for (int i = 0; i < 100; ++i) {
        const GPointDouble p[3] = {far + random.Vector(), far + random.Vector(), far + random.Vector()};
        GPointDouble c;
        double square;
        ASSERT_EQ(Circle3Points3D(c, square, p[0], p[1], p[2]), 0);
        const double radius = std::sqrt(square);
        // Dividing by the radius makes the tolerance relative, since three nearly aligned points
        // give a very large circle.
        for (const GPointDouble& q : p) EXPECT_NEAR((q - c).Length() / radius, 1.0, 1e-9);
        EXPECT_NEAR(Dot(c - p[0], GVector3(p[0], p[1], p[2], true)) / radius, 0.0, 1e-9) << "in their plane";
        EXPECT_NEAR(std::sqrt(Circle3Points3D(p[0], p[1], p[2])) / radius, 1.0, 1e-9);

        // Unlike the 3D function, which gives 0 on success, this one gives 1. It ignores z and
        // sets that of the centre to 0, though the points lie near z = 1000.
        ASSERT_EQ(Circle3Points2D(c, square, p[0], p[1], p[2]), 1);
        for (const GPointDouble& q : p) EXPECT_NEAR(Distance::DistPoints2D(q, c) / std::sqrt(square), 1.0, 1e-9);
        EXPECT_EQ(c.z, 0.0);

        ASSERT_EQ(CircleInscribed(c, square, p[0], p[1], p[2]), 0);
        for (int k = 0; k < 3; ++k)
            EXPECT_NEAR(Distance::SquareDistPtLine3D(c, p[k], p[(k + 1) % 3]), square, 1e-9) << "touches each side";
    }
}

TEST(Circles, AlignedPoints) {
    // These are 1, 3 and 7 times the same vector, but 0.1 and its multiples are rounded in binary.
    // The functions have to see the points as aligned without an exact zero to go by.
    const GPointDouble p1(0.1, 0.2, 0.3), p2(0.3, 0.6, 0.9), p3(0.7, 1.4, 2.1);
    GPointDouble c;
    double square;
    // Here 0 is the failure, marked by a square of 1e35; the 3D functions fail with 1 and 1e38.
    EXPECT_EQ(Circle3Points2D(c, square, p1, p2, p3), 0);
    EXPECT_EQ(square, 1e35);
    EXPECT_EQ(Circle3Points3D(c, square, p1, p2, p3), 1);
    EXPECT_EQ(square, 1e38);
    // Without a circle the centre is still written, as the mean of the three points.
    EXPECT_TRUE(c.IsEqual((p1 + p2 + p3) / 3.0));
    EXPECT_EQ(Circle3Points3D(p1, p2, p3), 1e38);
    EXPECT_EQ(Circle3Points3D(p1, p1, p3), 1e38);
    EXPECT_EQ(CircleInscribed(c, square, p1, p2, p3), 1);
    // The tangent runs along the chord from p1 to p2, so no circle exists; the centre falls back
    // to the middle of the chord. A null tangent gives the same 1e38 below.
    EXPECT_EQ(CircleTg2P3D(c, square, p1, p3 - p1, p2), 1);
    EXPECT_TRUE(c.IsEqual((p1 + p2) / 2.0));
    EXPECT_EQ(CircleTg2P3D(p1, p3 - p1, p2), 1e38);
    EXPECT_EQ(CircleTg2P3D(p1, {}, p2), 1e38);
}

TEST(Circles, WithTangents) {
    Random random(11);
    for (int i = 0; i < 100; ++i) {
        const GPointDouble p1(random.Vector()), p2(random.Vector());
        const GVector3 t = random.Vector();
        GPointDouble c;
        double square;
        ASSERT_EQ(CircleTg2P3D(c, square, p1, t, p2), 0);
        const double radius = std::sqrt(square);
        EXPECT_NEAR((c - p1).Length() / radius, 1.0, 1e-9);
        EXPECT_NEAR((c - p2).Length() / radius, 1.0, 1e-9);
        EXPECT_NEAR(Dot(c - p1, t) / radius, 0.0, 1e-9);
        // The circle lies in the plane spanned by the tangent and the chord, so its centre has no
        // part across that plane.
        EXPECT_NEAR(Dot(c - p1, Cross(t, p2 - p1).Normalized()) / radius, 0.0, 1e-9);

        // Both tangents from a point outside touch the circle.
        const GVector3 normal = random.Vector(), aside = Cross(normal, random.Vector()).Normalized();
        // The point is lifted off the plane of the circle, and foot is its projection back onto
        // it, 3 from the centre.
        const GPointDouble from = c + 3.0 * aside + 5.0 * normal, foot = c + 3.0 * aside;
        GVector3 t1, t2;
        ASSERT_EQ(TangentLineToCircle(c, normal, 1.5, from, t1, t2), 0);
        for (const GVector3& tangent : {t1, t2}) {
            // The tangents are as long as the distance from centre to foot, 3, and not as the way
            // to the point of contact, which would be sqrt(9 - 2.25), about 2.6.
            EXPECT_NEAR(tangent.Length(), 3.0, 1e-9);
            EXPECT_NEAR(Dot(tangent, normal), 0.0, 1e-9);
            EXPECT_NEAR(Distance::SquareDistPtInfLine(c, foot, tangent.Normalized()), 2.25, 1e-9);
        }
        // Fixes which tangent comes first: the turn from t2 to t1 is counterclockwise about the
        // normal.
        EXPECT_GT(Dot(Cross(t2, t1), normal), 0.0);
    }
    // The sevens show that a point projected inside the circle, at 0.5 for radius 1, leaves the
    // output as it was. A point projected onto the circle gives 2 and two opposite tangents.
    GVector3 t1(7, 7, 7), t2;
    EXPECT_EQ(TangentLineToCircle({}, {0, 0, 1}, 1.0, {0.5, 0, 3}, t1, t2), 1);
    EXPECT_TRUE(t1.equals({7, 7, 7}));
    EXPECT_EQ(TangentLineToCircle({}, {0, 0, 1}, 1.0, {1, 0, 3}, t1, t2), 2);
    EXPECT_TRUE(t1 == GVector3(0, 1, 0) && t2 == GVector3(0, -1, 0));
}

TEST(Circles, Sample) {
    const GPointDouble centre(1, 2, 3), aside(1, 5, 9), onAxis(1, 2, 9);
    const GVector3 up(0, 0, 2);
    struct Case {
        const char* Name;
        GVector3 Normal;
        double Radius, Step;
        const GPointDouble* Reference;
        int Result;
        unsigned Count;
    };
    // Steps are in degrees, and a full turn never repeats the first point: 100 gives 0, 100, 200
    // and 300, and 0.1 gives 3600 points, not 3601. A step above 360 leaves one point. Codes 2 to
    // 5 tell which argument is unusable, and a null reference lets the function choose the start.
    for (const auto& [name, normal, radius, step, reference, result, count] : {
             Case{"quarters", up, 2.0, 90.0, &aside, 0, 4},
             Case{"a rest at the end", up, 2.0, 100.0, &aside, 0, 4},
             Case{"no point twice", up, 2.0, 0.1, &aside, 0, 3600},
             Case{"a full turn", up, 2.0, 360.0, &aside, 0, 1},
             Case{"more", up, 2.0, 1e9, &aside, 0, 1},
             Case{"any start", {1, -2, 0.5}, 2.0, 36.0, nullptr, 0, 10},
             Case{"any start around an even normal", {1, 1, 1}, 2.0, 36.0, nullptr, 0, 10},
             Case{"no normal", {}, 2.0, 90.0, &aside, 2, 0},
             Case{"no radius", up, 0.0, 90.0, &aside, 3, 0},
             Case{"no step", up, 2.0, 0.0, &aside, 4, 0},
             Case{"reference on the axis", up, 2.0, 90.0, &onAxis, 5, 0},
         }) {
        SCOPED_TRACE(name);
        Collection::TableSimpleDOf<GPointDouble> points;
        EXPECT_EQ(CircleSample(centre, normal, radius, 0.0, step, reference, points), result);
        ASSERT_EQ(points.size(), count);
        for (const GPointDouble* p : points) {
            EXPECT_NEAR((*p - centre).Length(), radius, 1e-12);
            EXPECT_NEAR(Dot(*p - centre, normal), 0.0, 1e-12);
        }
        // The reference only gives a direction: less its part along the normal, (0, 3, 6) becomes
        // (0, 3, 0), which scaled to radius 2 leads from the centre to (1, 4, 3).
        if (reference && count > 0) {
            EXPECT_TRUE(points[0]->IsEqual({1, 4, 3}, 1e-12));
        }
    }
    // A start angle of 90 turns the first point from (1, 4, 3) to (-1, 2, 3), counterclockwise
    // about the normal.
    Collection::TableSimpleDOf<GPointDouble> turned;
    ASSERT_EQ(CircleSample(centre, up, 2.0, 90.0, 90.0, &aside, turned), 0);
    EXPECT_TRUE(turned[0]->IsEqual({-1, 2, 3}, 1e-12));
    EXPECT_TRUE(turned[1]->IsEqual({1, 0, 3}, 1e-12));
}

TEST(Circles, BetweenTwoLines) {
    // Code belongs to the overload on plain arrays and tells where P lies to the lines.
    // CodeOfPoints belongs to those on GPointDouble, where 0 stands for circles found.
    struct Case {
        const char* Name;
        std::array<double, 2> A, DirectionA, B, DirectionB, P;
        short Code, CodeOfPoints;
    };
    for (const auto& [name, a, da, b, db, p, code, codeOfPoints] : {
             Case{"between both", {0, 0}, {1, 0}, {0, 0}, {0, 1}, {1, 2}, 7, 0},
             Case{"behind A", {0, 0}, {1, 0}, {0, 0}, {0, 1}, {-1, 2}, 8, 0},
             Case{"behind both", {0, 0}, {1, 0}, {0, 0}, {0, 1}, {-1, -2}, 9, 0},
             Case{"behind B", {0, 0}, {1, 0}, {0, 0}, {0, 1}, {1, -2}, 10, 0},
             Case{"turned and far away", {1000, 7}, {0.6, 0.8}, {1020, 9}, {-0.8, 0.6}, {1100, 400}, 7, 0},
             Case{"narrow", {0, 0}, {1, 0}, {5, 0}, {0.8, 0.6}, {500, 100}, 7, 0},
             Case{"on A", {0, 0}, {1, 0}, {0, 0}, {0.6, 0.8}, {2, 0}, 3, 0},
             Case{"on A, behind", {0, 0}, {1, 0}, {0, 0}, {0.6, 0.8}, {-2, 0}, 4, 0},
             Case{"on B", {0, 0}, {1, 0}, {0, 0}, {0.6, 0.8}, {3, 4}, 5, 0},
             Case{"on B, behind", {0, 0}, {1, 0}, {0, 0}, {0.6, 0.8}, {-3, -4}, 6, 0},
             Case{"parallel", {0, 0}, {1, 0}, {5, 2}, {-1, 0}, {0, 1.5}, 11, 0},
             Case{"beside parallels", {0, 0}, {1, 0}, {5, 2}, {1, 0}, {0, 3}, 12, 3},
             Case{"the same line", {0, 0}, {1, 0}, {5, 0}, {1, 0}, {0, 0}, 2, 3},
             Case{"at the corner", {0, 0}, {1, 0}, {0, 0}, {0, 1}, {0, 0}, 1, 2},
         }) {
        SCOPED_TRACE(name);
        std::array<double, 2> c[2];
        double radius[2] = {-1.0, -1.0};
        // The length of a direction must not matter, so one is passed three times as long; the
        // factors 9.0 and 0.1 below serve the same end.
        const std::array<double, 2> longer = {3.0 * da[0], 3.0 * da[1]};
        EXPECT_EQ(CircleTgTgP2D(c[0].data(), radius[0], c[1].data(), radius[1], a.data(), longer.data(), b.data(),
                                db.data(), p.data()),
                  code);
        const auto point = [](const std::array<double, 2>& q) { return GPointDouble(q[0], q[1], 0.0); };
        const auto vector = [&point](const std::array<double, 2>& q) { return GVector3(point(q)); };
        GPointDouble centre[2];
        double square[2];
        EXPECT_EQ(CircleTgTgP2D(centre[0], square[0], centre[1], square[1], point(a), vector(da), point(b), vector(db),
                                point(p)),
                  codeOfPoints);
        EXPECT_EQ(CircleTgTgP2D(centre[0], square[0], centre[1], square[1], point(a), point(a) + 9.0 * vector(da),
                                point(b), point(b) + 0.1 * vector(db), point(p)),
                  codeOfPoints);
        if (codeOfPoints != 0) {
            EXPECT_EQ(radius[0], -1.0) << "nothing is written";
            continue;
        }
        EXPECT_GE(square[0], square[1]);
        // The GPointDouble overload puts the larger circle first and gives squared radii. The
        // array overload orders by position and gives plain radii, so the indices may have to be
        // exchanged before comparing.
        const bool swapped = radius[0] < radius[1];
        for (int i = 0; i < 2; ++i) {
            const GPointDouble q = point(c[i]);
            EXPECT_NEAR(Distance::DistPoints2D(q, point(p)), radius[i], 1e-8);
            EXPECT_NEAR(std::sqrt(Distance::SquareDistPtInfLine2D(q, point(a), vector(da))), radius[i], 1e-8);
            EXPECT_NEAR(std::sqrt(Distance::SquareDistPtInfLine2D(q, point(b), vector(db))), radius[i], 1e-8);
            EXPECT_TRUE(centre[swapped ? 1 - i : i].IsEqual(q, 1e-8));
            EXPECT_NEAR(square[swapped ? 1 - i : i], radius[i] * radius[i], 1e-8 * square[0]);
        }
        // One solution returned twice would pass all the checks above.
        EXPECT_GT(std::hypot(c[0][0] - c[1][0], c[0][1] - c[1][1]), 0.1) << "two circles";

        // The same in a tilted plane.
        const GVector3 x = GVector3(1, 2, 3).Normalized(), y = GVector3::FindOrthogonal(x);
        // Leaves out the origin, so that it serves for directions as well; points add it
        // themselves.
        const auto tilt = [&](const std::array<double, 2>& q) { return q[0] * x + q[1] * y; };
        const GPointDouble origin(5, 6, 7);
        const GPointDouble start = origin + tilt(a) + 0.5 * tilt(da);  // not in line with b and p
        GVector3 normal;
        // This function gives plain radii again, so radius is reused, while square still holds the
        // results in 2D.
        const short found = CircleTgTgP3D(centre[0], radius[0], centre[1], radius[1], normal, start, tilt(da),
                                          origin + tilt(b) - 0.3 * tilt(db), tilt(db), origin + tilt(p));
        if (found == 13) continue;
        EXPECT_GE(found, 3);
        for (int i = 0; i < 2; ++i) {
            EXPECT_NEAR((centre[i] - (origin + tilt(p))).Length(), radius[i], 1e-8);
            EXPECT_NEAR(Distance::SquareDistPtInfLine(centre[i], start, tilt(da)), radius[i] * radius[i],
                        1e-8 * square[0]);
            EXPECT_NEAR(Dot(centre[i] - origin, normal), 0.0, 1e-8);
        }
    }
    // p on one ray: the first circle between the directions in 3 and 5, the second in 4 and 6.
    const double a[] = {1, 0}, b[] = {0, 1}, ahead[] = {2, 0}, behind[] = {-2, 0};
    double c1[2], c2[2], r1, r2;
    // Both lines pass through the origin here. A circle that touches the x axis at (2, 0) and also
    // the y axis has radius 2 and its centre at (2, 2) or (2, -2); the first is expected in front.
    ASSERT_EQ(CircleTgTgP2D(c1, r1, c2, r2, a, b, ahead), 3);
    EXPECT_NEAR(c1[1], 2.0, 1e-12);
    ASSERT_EQ(CircleTgTgP2D(c1, r1, c2, r2, a, b, behind), 4);
    EXPECT_NEAR(c2[1], -2.0, 1e-12);

    GPointDouble centre;
    GVector3 normal;
    // The first line stays at z = 0 and the second at z = 1, so no plane holds both. In the next
    // call they miss each other by only 0.1 at x = 1.
    EXPECT_EQ(CircleTgTgP3D(centre, r1, centre, r2, normal, {}, {1, 0, 0}, {1, 1, 1}, {0, 1, 0}, {2, 2, 2}), 13);
    EXPECT_EQ(CircleTgTgP3D(centre, r1, centre, r2, normal, {}, {1, 0, 0.1}, {1, 1, 0}, {0, 1, 0}, {2, 1, 0}), 13);
    // Both points of the first line are the same, so it has no direction.
    EXPECT_EQ(CircleTgTgP2D(centre, r1, centre, r2, {}, GPointDouble(), {0, 1, 0}, {1, 1, 0}, {5, 5, 0}), 4);
}

}  // namespace
}  // namespace kyl::Math::Extraction
