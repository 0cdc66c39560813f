/*
 * Checks affine transforms by what they do to a few points, not by their matrix entries. Most
 * cases work about one shared centre and compare with a small tolerance, as rotations round;
 * failures, interpolation and order are compared exactly. Table-driven tests run one list of
 * lambdas through the same checks, so a new construction needs only a new row.
 */
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Near.h"

#include <gtest/gtest.h>

#include <numbers>

namespace kyl::Math::Algebra {
namespace {

using Testing::ExpectNear;

// No coordinate is 0 and the two differ in each one, so a lost translation or a swapped axis
// shows.
const GPointDouble Centre(1, 2, 3), Probe(4, -1, 7);

// Clouds and files hold them as raw bytes, in this layout.
static_assert(std::is_trivially_copyable_v<Matrix3x4> && std::is_trivially_copyable_v<GPointDouble>);
static_assert(sizeof(GPointDouble) == 24 && sizeof(GPointDoubleCol) == 32);

TEST(Matrix3x4, ProductsAndInverse) {
    Matrix3x4 turn, stretch;
    turn.InitRot(Centre, GVector3(1, 1, 0), 50, 1);
    stretch.InitScaleXYZ(Probe, 2, 3, 4);
    // A product applies its right factor first: stretch, then turn.
    ExpectNear(turn * stretch * Probe, turn * (stretch * Probe), 1e-13);
    ExpectNear((turn * stretch).Inverse() * (turn * (stretch * Centre)), Centre, 1e-13);
    // The mixed products with a bare Matrix3x3 must act as if that factor had no translation.
    ExpectNear(turn * stretch.Linear() * Probe, turn * (stretch.Linear() * Probe), 1e-13);
    ExpectNear(turn.Linear() * stretch * Probe, turn.Linear() * (stretch * Probe), 1e-13);
    // A null linear part has no inverse, and the translation (1, 2, 3) must vanish with it.
    EXPECT_TRUE(Matrix3x4(Matrix3x3(nullptr), {1, 2, 3}).Inverse().IsNull());
}

// What each transform about the centre does to the corner of a unit cube that stands on the centre.
TEST(Matrix3x4, TransformsAboutACentre) {
    // In radians, as the turns about x, y and z take it; the line case gives the same turn as 90
    // with unit 1.
    const double quarter = std::numbers::pi / 2.0;
    using M = Matrix3x4;
    // The corner is given relative to the centre, and starts at (1, 1, 1), so each sign or factor
    // shows in its own coordinate.
    const struct {
        const char* name;
        void (*init)(M&, double);
        GVector3 corner;
    } cases[] = {
        {"about x", [](M& m, double q) { m.InitRotX(Centre, q); }, {1, -1, 1}},
        {"about y", [](M& m, double q) { m.InitRotY(Centre, q); }, {1, 1, -1}},
        {"about z", [](M& m, double q) { m.InitRotZ(Centre, q); }, {-1, 1, 1}},
        {"about an axis", [](M& m, double q) { m.InitRot(Centre, GVector3(0, 0, 3), q, 0); }, {-1, 1, 1}},
        {"about a line", [](M& m, double) { m.InitRot(Centre, Centre + GVector3(0, 0, 3), 90, 1); }, {-1, 1, 1}},
        {"y onto x",
         [](M& m, double) { m.InitRot(Centre, Centre + GVector3(2, 0, 0), Centre + GVector3(0, 5, 0)); },
         {1, -1, 1}},
        {"point mirror", [](M& m, double) { m.InitMirrorPnt(Centre); }, {-1, -1, -1}},
        {"plane mirror",
         [](M& m, double) {
             // The normal is neither of length 1 nor pointing to the positive side: neither may
             // change the mirror.
             m.InitMirrorPlane(Centre, {-2, 0, 0});
         },
         {-1, 1, 1}},
        {"plane of three points",
         [](M& m, double) { m.InitMirrorPlane(Centre, Centre + GVector3(0, 2, 0), Centre + GVector3(0, 1, 1)); },
         {-1, 1, 1}},
        {"axis mirror", [](M& m, double) { m.InitMirrorAxis(Centre, Centre + GVector3(0, 4, 0)); }, {-1, 1, -1}},
        {"scale", [](M& m, double) { m.InitScale(Centre, 2); }, {2, 2, 2}},
        {"scale x y z", [](M& m, double) { m.InitScaleXYZ(Centre, 2, 3, 4); }, {2, 3, 4}},
        {"scale along",
         [](M& m, double) {
             // Only y, along the axis, is stretched; the length 7 must not enter the factor.
             m.InitScaleAxis(Centre, {0, 7, 0}, 3);
         },
         {1, 3, 1}},
        {"scale across",
         [](M& m, double) {
             // The reverse of the case above: x and z are stretched, and y along the normal stays.
             m.InitScalePlane(Centre, {0, 7, 0}, 3);
         },
         {3, 1, 3}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Matrix3x4 m;
        c.init(m, quarter);
        // The centre checks the translation, the corner the linear part.
        ExpectNear(m * Centre, Centre, 1e-13);
        ExpectNear(m * (Centre + GVector3(1, 1, 1)), Centre + c.corner, 1e-13);
    }
}

TEST(Matrix3x4, Alignment) {
    Matrix3x4 m;
    EXPECT_EQ(m.InitAlign({1, 1, 1}, {1, 2, 1}, {0, 1, 1}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}), 0);
    ExpectNear(m * GPointDouble(0, 0, 0), {1, 1, 1}, 1e-13);
    // The motion is a quarter turn about z, x to y and y to -x: (1, 2, 3) turns to (-2, 1, 3), and
    // adding (1, 1, 1) gives (-1, 2, 4).
    ExpectNear(m * GPointDouble(1, 2, 3), {-1, 2, 4}, 1e-13);
    // The segments differ in length, 9 against about 5.83, and only their directions are matched.
    // So the point that lands on Probe lies at the distance of Probe from Centre, not at 9.
    EXPECT_EQ(m.InitAlign(Centre, Probe, {0, 0, 0}, {0, 0, 9}), 0);
    ExpectNear(m * GPointDouble(), Centre, 1e-13);
    ExpectNear(m * GPointDouble(0, 0, (Probe - Centre).Length()), Probe, 1e-13);
}

TEST(Matrix3x4, FailuresGiveTheIdentity) {
    using M = Matrix3x4;
    // Each row lacks a direction, has an angle of 0 or scales by 0. An angle of 0 reports a
    // failure although the identity is then the right rotation.
    int (*const cases[])(M&) = {
        [](M& m) { return m.InitRot(Centre, Centre, 30, 1); },
        [](M& m) { return m.InitRot(Centre, Probe, 0, 1); },
        [](M& m) { return m.InitRot(Centre, GVector3(), 1, 0); },
        [](M& m) { return m.InitRot(Centre, Centre, Probe); },
        [](M& m) { return m.InitScaleAxis(Centre, {}, 2); },
        [](M& m) {
            return m.InitScalePlane(Centre, {0, 0, 1}, 0);
        },
        [](M& m) {
            return m.InitAlign(Centre, Probe, {0, 0, 0}, {1, 1, 1}, {1, 1, 1}, {2, 0, 0});
        },
        [](M& m) {
            return m.InitAlign(Centre, Probe, {1, 1, 1}, {1, 1, 1});
        },
    };
    for (const auto& failing : cases) {
        SCOPED_TRACE(&failing - cases);
        // Starts far from the identity, so a failure that leaves the matrix untouched is caught.
        Matrix3x4 m(Matrix3x3(nullptr), {7, 7, 7});
        EXPECT_EQ(failing(m), 1);
        EXPECT_EQ(m, Matrix3x4());
    }
}

TEST(Matrix3x4, InterpolationAndOrder) {
    const Matrix3x4 moved(Matrix3x3(), {2, 0, 0}), further(Matrix3x3(), {2, 0, 1});
    Matrix3x4 m;
    m.Interpolate(0.5, Matrix3x4(), moved);
    EXPECT_EQ(m, Matrix3x4(Matrix3x3(), {1, 0, 0}));
    m.Interpolate(2.0, Matrix3x4(), moved);
    EXPECT_EQ(m, moved);
    // The linear parts are equal, so the translations decide, here by z alone.
    EXPECT_TRUE(std::less<Matrix3x4>()(moved, further));
    EXPECT_FALSE(std::less<Matrix3x4>()(further, moved) || std::less<Matrix3x4>()(moved, moved));
}

TEST(Matrix3x4, ScalesAreThoseAppliedBeforeTheRotation) {
    Matrix3x4 scaling;
    // The mirrored y comes back as 3, since a column's length has no sign. The rotation stands on
    // the left and so keeps the lengths of the columns.
    scaling.InitScaleXYZ(Centre, 2, -3, 4);
    GPointDouble scales;
    (Matrix3x4(Centre, Probe, 0.7, 0) * scaling).GetScaleXYZ(scales.x, scales.y, scales.z);
    ExpectNear(scales, {2, 3, 4}, 1e-13);
}

}  // namespace
}  // namespace kyl::Math::Algebra
