/*
 * Checks where lines meet circles, spheres, cylinders and cones, and tests the two helpers that
 * take a circle with a line and with a plane. Small cases worked out by hand pin down the counts,
 * the order of p1 and p2 and what happens at the ends of a shape. Random shapes cover oblique
 * positions: there the points found are put back into the geometry, or the result is compared with
 * one reached another way, such as a scan along the line.
 */
#include "kyl/math/geometry/RoundIntersection.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Intersection {
namespace {

using Testing::Random;

double Distance(const GPointDouble& a, const GPointDouble& b) { return (a - b).Length(); }

TEST(RoundIntersection, CircleInThePlane) {
    struct Case {
        const char* Name;
        GPointDouble A, B;
        bool Segment;
        std::vector<GPointDouble> Expected;
    };
    // The circle has radius 1 around the origin. A segment that stops 1e-6 before it still gets
    // the point on the circle, not its own end. At y = 1 - 1e-13 the crossings are about 9e-7
    // apart and merge into their middle.
    for (const auto& [name, a, b, segment, expected] : {
             Case{"through, with heights", {-2, 0, 0}, {2, 0, 4}, true, {{-1, 0, 1}, {1, 0, 3}}},
             Case{"ends inside", {-2, 0, 0}, {0.5, 0, 2.5}, true, {{-1, 0, 1}}},
             Case{"starts inside", {0, 0, 0}, {0, 2, 0}, true, {{0, 1, 0}}},
             Case{"the same as a line", {0, 0, 0}, {0, 2, 0}, false, {{0, -1, 0}, {0, 1, 0}}},
             Case{"ends a hair short", {-2, 0, 0}, {1 - 1e-6, 0, 0}, true, {{-1, 0, 0}, {1, 0, 0}}},
             Case{"all inside", {-0.5, 0, 0}, {0.5, 0, 0}, true, {}},
             Case{"beside", {-2, 1.1, 0}, {2, 1.1, 0}, false, {}},
             Case{"touches", {-2, 1, 0}, {2, 1, 0}, false, {{0, 1, 0}}},
             Case{"almost touches", {-2, 1 - 1e-13, 0}, {2, 1 - 1e-13, 0}, false, {{0, 1, 0}}},
             Case{"upright", {0, 1, -1}, {0, 1, 1}, false, {}},
         }) {
        SCOPED_TRACE(name);
        // Values that no case expects, so that a write without a point found shows up. With a
        // single point, front() and back() are the same, as p1 and p2 must be.
        GPointDouble p1(9, 9, 9), p2(9, 9, 9);
        ASSERT_EQ(IntCircleLine2D(a, b, segment, {}, 1.0, &p1, &p2), int(expected.size()));
        EXPECT_LT(Distance(p1, expected.empty() ? GPointDouble(9, 9, 9) : expected.front()), 1e-12);
        EXPECT_LT(Distance(p2, expected.empty() ? GPointDouble(9, 9, 9) : expected.back()), 1e-12);
    }
    EXPECT_EQ(IntCircleLine2D({-2, 0, 0}, {2, 0, 0}, false, {}, 0.0, nullptr, nullptr), 0);
}

// Whatever is found lies on the line and on the shape, and a point inside the shape is left on both sides.
TEST(RoundIntersection, PointsLieOnLineAndShape) {
    Random random(7);
    for (int i = 0; i < 300; ++i) {
        const GPointDouble c = random.Point(-100.0, 100.0), end = random.Point(-100.0, 100.0);
        const GVector3 axis = end - c, unit = axis.Normalized();
        const double radius = random.Number(1.0, 50.0), height = axis.Length();
        // On the axis between its ends, so it lies inside the cylinder and the cone, and serves as
        // the centre of the sphere.
        const GPointDouble inside = c + random.Number(0.1, 0.9) * axis;
        const GVector3 d = random.Vector();
        const GPointDouble a = inside - 1000.0 * d, b = inside + 1000.0 * d;
        GPointDouble p1, p2;
        const auto expectAround = [&](const GPointDouble& from, double distance, double size) {
            for (const GPointDouble& p : {p1, p2}) {
                EXPECT_LT(Cross(p - a, (b - a).Normalized()).Length(), 1e-9);
                EXPECT_NEAR((p - from).Length(), distance, size);
            }
            EXPECT_LT(Dot(p1 - inside, d), 0.0);
            EXPECT_GT(Dot(p2 - inside, d), 0.0);
        };
        const auto fromAxis = [&](const GPointDouble& p) { return Cross(p - c, unit).Length(); };

        ASSERT_EQ(IntSphereLine(a, b, true, inside, radius, &p1, &p2), 2u);
        expectAround(inside, radius, 1e-9);

        ASSERT_EQ(IntInfCylinderLine3D(a, b, false, c, axis, radius, &p1, &p2), 2);
        EXPECT_NEAR(fromAxis(p1), radius, 1e-8);
        EXPECT_NEAR(fromAxis(p2), radius, 1e-8);
        EXPECT_LT(Dot(p1 - p2, d), 0.0);
        // The finite one keeps the points between its ends.
        std::vector<GPointDouble> between;
        // p1 and p2 still hold the points on the infinite cylinder, so this has to come before the
        // next call overwrites them. Their order is kept for the comparison.
        for (const GPointDouble& p : {p1, p2})
            if (Dot(p - c, unit) >= 0.0 && Dot(p - c, unit) <= height) between.push_back(p);
        ASSERT_EQ(IntCylinderLine3D(a, b, false, c, end, radius, &p1, &p2), int(between.size()));
        if (!between.empty()) {
            EXPECT_LT(Distance(p1, between.front()), 1e-9);
            EXPECT_LT(Distance(p2, between.back()), 1e-9);
        }

        // A line from inside a truncated cone leaves it through the side, or through one of its disks.
        const double radius2 = random.Number(1.0, 50.0);
        const auto coneRadius = [&](const GPointDouble& p) {
            return radius + (radius2 - radius) * Dot(p - c, unit) / height;
        };
        const int found = IntConeLine3D(a, b, false, c, radius, end, radius2, &p1, &p2);
        int throughDisks = 0;
        for (const GPointDouble& disk : {c, end}) {
            // Where the line crosses the plane of the disk.
            const GPointDouble q = a + Dot(disk - a, unit) / Dot(b - a, unit) * (b - a);
            throughDisks += Distance(q, disk) < coneRadius(disk);
        }
        // A line through the inside of a convex body crosses its surface twice, so what doesn't
        // leave through a disk must leave through the side.
        EXPECT_EQ(found, 2 - throughDisks);
        // Nothing was written then, and p1 and p2 still hold points of the cylinder.
        if (found == 0) continue;
        for (const GPointDouble& p : {p1, p2}) EXPECT_NEAR(fromAxis(p), coneRadius(p), 1e-7);
        EXPECT_GE(Distance(p1, a), Distance(p2, a));
    }
}

// Their coordinates are rounded, and they touch in one point all the same.
TEST(RoundIntersection, Tangents) {
    Random random(8);
    for (int i = 0; i < 300; ++i) {
        const GPointDouble c = random.Point(-100.0, 100.0);
        const GVector3 axis = random.Vector(), outwards = GVector3::FindOrthogonal(axis), along = Cross(axis, outwards);
        const double radius = random.Number(0.1, 50.0);
        // Perpendicular to axis and to outwards, the line touches both shapes at p. That is three
        // tenths of the way from a to b, so the middle of the segment would be a wrong answer.
        const GPointDouble p = c + radius * outwards, a = p - 3.0 * along, b = p + 7.0 * along;
        GPointDouble p1, p2;
        ASSERT_EQ(IntSphereLine(a, b, true, c, radius, &p1, &p2), 1u) << i;
        EXPECT_LT(Distance(p1, p), 1e-9);
        ASSERT_EQ(IntInfCylinderLine3D(a, b, true, c + axis, axis, radius, &p1, &p2), 1) << i;
        EXPECT_LT(Distance(p1, p), 1e-9);
    }
}

TEST(RoundIntersection, CylindersAndCones) {
    const GPointDouble o;
    const GVector3 z(0, 0, 1);
    GPointDouble p1, p2;
    EXPECT_EQ(IntInfCylinderLine3D({1, 0, 0}, {1, 0, 5}, true, o, z, 1.0, &p1, &p2), 0) << "along the axis";
    EXPECT_EQ(IntCylinderLine3D({-2, 0, 3}, {2, 0, 3}, true, o, {0, 0, 2}, 1.0, &p1, &p2), 0) << "above the end";
    // The line enters at (-1, 0, 1) and would meet the side again at z = 3, but the cylinder ends
    // at z = 2.
    EXPECT_EQ(IntCylinderLine3D({-2, 0, 0}, {2, 0, 4}, true, o, {0, 0, 2}, 1.0, &p1, &p2), 1) << "leaves by the end";
    EXPECT_TRUE(p1.IsEqual({-1, 0, 1}) && p2.IsEqual({-1, 0, 1}));

    // With an angle of 0 the radius stays 1, and of the crossings at z = 1 and z = 3 only the
    // second lies beyond the circle at z = 2.
    EXPECT_EQ(IntInfConeLine3D({-2, 0, 0}, {2, 0, 4}, false, {0, 0, 2}, 1.0, z, 0.0, &p1, &p2), 1) << "half a cylinder";
    EXPECT_TRUE(p1.IsEqual({1, 0, 3}) && p2.IsEqual({1, 0, 3}));
    // x^2 + y^2 = z^2 from z = 1 on.
    const double half = std::numbers::pi / 4.0;
    // At z = 3 the radius is 3. From a, x = -3 is 6 away and x = 3 is 12 away.
    EXPECT_EQ(IntInfConeLine3D({-9, 0, 3}, {9, 0, 3}, false, {0, 0, 1}, 1.0, z, half, &p1, &p2), 2);
    EXPECT_TRUE(p1.IsEqual({3, 0, 3}) && p2.IsEqual({-3, 0, 3})) << "the farther one first";
    EXPECT_EQ(IntInfConeLine3D({-9, 0, 3}, {0, 0, 3}, true, {0, 0, 1}, 1.0, z, half, &p1, &p2), 1);
    EXPECT_TRUE(p1.IsEqual({-3, 0, 3}));
    EXPECT_EQ(IntInfConeLine3D({-9, 0, 0.5}, {9, 0, 0.5}, false, {0, 0, 1}, 1.0, z, half, &p1, &p2), 0) << "too low";
    // Here x = z + 4, so x^2 = z^2 has the one solution z = -2, below the circle. The next line, x
    // = 4 - z, gives z = 2 and counts.
    EXPECT_EQ(IntInfConeLine3D({4, 0, 0}, {5, 0, 1}, false, {0, 0, 1}, 1.0, z, half, &p1, &p2), 0)
        << "parallel to one of its lines, and meets the other half";
    EXPECT_EQ(IntInfConeLine3D({0, 0, 4}, {1, 0, 3}, false, {0, 0, 1}, 1.0, z, half, &p1, &p2), 1);
    EXPECT_TRUE(p1.IsEqual({2, 0, 2}));
}

TEST(RoundIntersection, DistanceFromLineToCircle) {
    Random random(7);
    for (int i = 0; i < 400; ++i) {
        const double radius = random.Number(0.5, 2.0);
        const GPointDouble onLine = random.Point() * (i % 3 == 0 ? 0.3 : 3.0);
        GVector3 d = random.Vector();
        if (i % 4 == 1) d.z *= 1e-3;
        if (i % 4 == 2) d.x = 0.0;
        // Has to follow the changes above: DistLineCircle needs length 1, and so does t as a
        // distance along the line.
        d.Normalize();
        GPointDouble closest;
        const double distance = Details::DistLineCircle(onLine, d, radius, closest);
        // Combines how far the point is from the circle's radius with its height over the plane.
        // For radius 1, (4, 0, 4) gives hypot(3, 4) = 5.
        const auto at = [&](double t) {
            const GPointDouble p = onLine + t * d;
            return std::hypot(std::hypot(p.x, p.y) - radius, p.z);
        };
        EXPECT_NEAR(at(Dot(closest - onLine, d)), distance, 1e-12);
        EXPECT_LT(Cross(closest - onLine, d).Length(), 1e-12);
        double least = 1e9;
        // The scan can't get below the true minimum. Within its range a step lies at most about
        // 0.0005 from the closest point, and the distance changes no faster than t, so an
        // allowance of 0.001 is enough.
        for (double t = -8.0; t < 8.0; t += 0.001) least = std::min(least, at(t));
        EXPECT_LE(distance, least + 1e-12);
        EXPECT_GE(distance, least - 0.001);
    }
    struct Case {
        const char* Name;
        GPointDouble OnLine;
        GVector3 Direction;
        GPointDouble Closest;
        double Distance;
    };
    // Both ends of a diameter are equally close, and the one that comes first along the direction
    // wins, so reversing it swaps the answer.
    for (const auto& [name, onLine, direction, closest, distance] : {
             Case{"the axis", {0, 0, 7}, {0, 0, 1}, {0, 0, 0}, 1.0},
             Case{"parallel to the axis", {0, 3, 7}, {0, 0, -1}, {0, 3, 0}, 2.0},
             Case{"a diameter", {5, 0, 0}, {1, 0, 0}, {-1, 0, 0}, 0.0},
             Case{"a diameter, the other way", {5, 0, 0}, {-1, 0, 0}, {1, 0, 0}, 0.0},
             Case{"over a diameter", {0, 0, 2}, {0, 1, 0}, {0, -1, 2}, 2.0},
             Case{"a chord", {0, 0.6, 0}, {1, 0, 0}, {-0.8, 0.6, 0}, 0.0},
             Case{"a tangent", {4, 1, 0}, {1, 0, 0}, {0, 1, 0}, 0.0},
         }) {
        SCOPED_TRACE(name);
        GPointDouble found;
        EXPECT_NEAR(Details::DistLineCircle(onLine, direction, 1.0, found), distance, 1e-12);
        // Looser than the distance: beside a tangent point that grows only by about t^2 / 2, so an
        // error of 1e-12 in it can move the point by about 1.4e-6.
        EXPECT_LT(Distance(found, closest), 1e-5);
    }
}

TEST(RoundIntersection, CircleWithPlane) {
    using Details::CirclePlane;
    std::vector<GPointDouble> points;
    const auto meet = [&points](const GPointDouble& onPlane, const GVector3& normal) {
        return Details::IntersectCirclePlane({1, 2, 3}, {0, 0, 5}, 2.0, onPlane, normal, points);
    };
    EXPECT_EQ(meet({9, 9, 3}, {0, 0, -2}), CirclePlane::WholeCircle);
    EXPECT_EQ(meet({9, 9, 4}, {0, 0, -2}), CirclePlane::None);
    EXPECT_EQ(meet({3.1, 0, 0}, {1, 0, 0}), CirclePlane::None);
    EXPECT_EQ(meet({0, 0, 0}, {0, 0, 0}), CirclePlane::None);
    EXPECT_TRUE(points.empty());
    EXPECT_EQ(meet({3, 0, 0}, {1, 0, 0}), CirclePlane::Points);
    ASSERT_EQ(points.size(), 1u);
    EXPECT_TRUE(points[0].IsEqual({3, 2, 3}));
    // The plane y + z = 5 cuts z = 3 at y = 2, through the centre, so the points are a diameter of
    // 4 apart. Their order is left open.
    EXPECT_EQ(meet({0, 2, 3}, {0, 1, 1}), CirclePlane::Points);
    ASSERT_EQ(points.size(), 2u);
    for (const GPointDouble& p : points) {
        EXPECT_NEAR(Distance(p, {1, 2, 3}), 2.0, 1e-12);
        EXPECT_NEAR(p.y, 2.0, 1e-12);
    }
    EXPECT_NEAR(Distance(points[0], points[1]), 4.0, 1e-12);
}

}  // namespace
}  // namespace kyl::Math::Intersection
