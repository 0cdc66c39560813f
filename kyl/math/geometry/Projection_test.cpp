/*
 * Checks the projections on lines, planes, spheres, circles and cones against small cases that can
 * be worked out by hand. Both the returned value and the written point are compared, since a
 * failed call may leave the point alone, set it to the origin or set it to a foot. Several checks
 * reuse one output variable, so the order of the calls matters: what an earlier call wrote is what
 * a later one has to replace or keep.
 */
#include "kyl/math/geometry/Projection.h"
#include "kyl/testing/Near.h"

#include <gtest/gtest.h>

#include <numbers>

namespace kyl::Math::Projection {
namespace {

using Testing::ExpectNear;

// None of the expected projections is this point, so finding it afterwards shows that nothing was
// written.
const GPointDouble Untouched(7, 8, 9);

TEST(Projection, LineModes) {
    const GPointDouble a(1, 0, 0), b(3, 0, 0), beyond(5, 2, 0), between(2, 2, 0);
    // From a to b is 2 long, so beyond, 4 along it, gives t = 2. Mode 9 writes as mode 0 does,
    // because only 1 and 2 hold back. With a as both ends, a is written even in mode 2.
    const struct {
        GPointDouble p, to;
        int mode;
        double t;
        GPointDouble out;
    } cases[] = {
        {beyond, b, 0, 2.0, {5, 0, 0}},  {beyond, b, 1, 2.0, Untouched},  {beyond, b, 2, 2.0, Untouched},
        {between, b, 1, 0.5, {2, 0, 0}}, {between, b, 2, 0.5, Untouched}, {between, b, 9, 0.5, {2, 0, 0}},
        {between, a, 0, 1e100, a},       {between, a, 1, 1e100, a},       {between, a, 2, 1e100, a},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        GPointDouble out = Untouched;
        EXPECT_DOUBLE_EQ(ProjPtLine(out, c.p, a, c.to, c.mode), c.t);
        EXPECT_EQ(out, c.out);
    }

    GPointDouble out = Untouched;
    // With a direction the result is a length, and mode 1 compares that with 0 to 1: 4 is outside.
    EXPECT_DOUBLE_EQ(ProjPtLine(out, beyond, a, GVector3::XDir, 1), 4.0);
    EXPECT_EQ(out, Untouched);
    EXPECT_DOUBLE_EQ(ProjPtLine(out, beyond, a, GVector3::XDir, 0), 4.0);
    EXPECT_EQ(out, GPointDouble(5, 0, 0));
}

TEST(Projection, Planes) {
    const GPointDouble onPlane(0, 0, 1), above(2, 3, 4), below(2, 3, -4), foot(2, 3, 1);
    const GVector3 up(0, 0, 5);
    GPointDouble out = above;
    EXPECT_EQ(ProjPtPlane(out, onPlane, up, out), 0);  // in place
    EXPECT_EQ(out, foot);

    out = Untouched;
    EXPECT_EQ(ProjPtPlane(out, onPlane, up, above, true), 1);
    EXPECT_EQ(out, Untouched);
    // A point in the plane has height 0 and still counts as below.
    for (const GPointDouble& p : {below, foot}) {
        EXPECT_EQ(ProjPtPlane(out, onPlane, up, p, true), 0);
        EXPECT_EQ(out, foot);
    }
    EXPECT_EQ(ProjPtPlane(out, onPlane, {}, above), 1);
    EXPECT_EQ(out, GPointDouble());

    EXPECT_EQ(ProjPtPlane(out, onPlane, up, above, GVector3(1, 0, 1)), 0);
    EXPECT_EQ(out, GPointDouble(-1, 3, 1));
    EXPECT_EQ(ProjPtPlane(out, onPlane, up, above, GVector3(1, 1, 0)), 1);
    EXPECT_EQ(out, GPointDouble());
}

TEST(Projection, PlanesThroughTheOrigin) {
    // The normal has length 5: 20 / 25 = 0.8 of it is taken off (1,0,5), which leaves
    // (1,-2.4,1.8).
    const GVector3 slanted(0, 3, 4);
    GVector3 vector(1, 0, 5);
    EXPECT_EQ(ProjPtPlane(vector, slanted, vector), 0);
    EXPECT_EQ(vector, GVector3(1, -2.4, 1.8));
    GPointDouble point;
    EXPECT_EQ(ProjPtPlane(point, slanted, GPointDouble(1, 0, 5)), 0);
    EXPECT_EQ(point, GPointDouble(1, -2.4, 1.8));
    double raw[] = {1, 0, 5};
    ProjPtPlane(raw, slanted.Normalized(), raw);
    ExpectNear(GPointDouble(raw[0], raw[1], raw[2]), {1, -2.4, 1.8});

    EXPECT_EQ(ProjPtPlane(vector, {}, vector), 1);
    EXPECT_TRUE(vector.equals({}));
}

TEST(Projection, SphereAndCircle) {
    const GPointDouble centre(1, 1, 1);
    GPointDouble out = Untouched;
    // A point this close to the centre counts as being there.
    EXPECT_EQ(ProjPtSphere(out, centre, 2, {1, 1, 1 + 1e-6}), 1);
    EXPECT_EQ(out, Untouched);
    EXPECT_EQ(ProjPtSphere(out, centre, 2, {1, 9, 1}), 0);
    EXPECT_EQ(out, GPointDouble(1, 3, 1));

    // The foot (1.5,1,1) is 0.5 from the centre and is moved out by 2 / 0.5 = 4 times that. The
    // normal's sign and length don't matter.
    EXPECT_EQ(ProjPtCircle(out, centre, {0, 0, -7}, 2, {1.5, 1, 40}), 0);
    EXPECT_EQ(out, GPointDouble(3, 1, 1));
    EXPECT_EQ(ProjPtCircle(out, centre, {0, 0, -7}, 2, {1, 1, 40}), 1);
    EXPECT_EQ(out, centre);
    EXPECT_EQ(ProjPtCircle(out, centre, {}, 2, {1, 1, 40}), 1);
    EXPECT_EQ(out, GPointDouble());
}

TEST(Projection, Cones) {
    const GPointDouble base, top(0, 0, 1);
    // Beside the end, t = 2.5 / 2 = 1.25: the endless cone takes that foot, the truncated one its
    // upper rim. Below, t is negative and both take the lower rim.
    const struct {
        const char* name;
        GPointDouble p, truncated, endless;
    } cases[] = {
        {"beside it", {2, 0, 0}, {1.5, 0, 0.5}, {1.5, 0, 0.5}},
        {"beside its end", {3, 0, 0.5}, {2, 0, 1}, {2.25, 0, 1.25}},
        {"below it", {0.5, 0, -1}, {1, 0, 0}, {1, 0, 0}},
        {"inside", {0, 0.5, 0.9}, {0, 1.2, 0.2}, {0, 1.2, 0.2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPointDouble out;
        EXPECT_EQ(ProjPtCone(out, base, top, 1, 2, c.p), 0);
        ExpectNear(out, c.truncated);
        EXPECT_EQ(ProjPtInfCone(out, base, GVector3::ZDir, 1, std::numbers::pi / 4, c.p), 0);
        ExpectNear(out, c.endless);
    }

    GPointDouble out = Untouched;
    EXPECT_EQ(ProjPtCone(out, base, top, 1, 2, {0, 0, 0.5}), 1);
    EXPECT_EQ(ProjPtInfCone(out, base, GVector3::ZDir, 1, 0.1, {0, 0, 0.5}), 1);
    EXPECT_EQ(out, Untouched);
    // Angle 0 keeps the side parallel to the axis, so the height of 8 remains and the distance
    // becomes the radius.
    EXPECT_EQ(ProjPtInfCone(out, base, GVector3::ZDir, 1, 0, {0, 4, 8}), 0);  // a cylinder
    ExpectNear(out, {0, 1, 8});
}

}  // namespace
}  // namespace kyl::Math::Projection
