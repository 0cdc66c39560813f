/*
 * Checks the rough alignment on a bent, lopsided patch whose true motion is known. Points drawn
 * from the patch are moved away, the fit has to bring them back, and corners of the patch show how
 * well it did. Two more tests give it a polyline, which it must refuse, and a series of hard
 * clouds, where a reported success has to be a proper motion.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;
using Code = MatrixFit::InertiaResult;

// No turn takes it onto itself.
GPointDouble Shell(double u, double v) {
    return {10.0 * u, (3.0 + 3.0 * u) * v, 2.5 * u * u + 1.5 * std::sin(3.0 * v + u)};
}

// Another seed gives other points of the same patch, so the two sides of a fit share the shape but
// not the points.
PointCloud ShellCloud(int count, unsigned seed) {
    Random random(seed);
    PointCloud cloud;
    for (int i = 0; i < count; ++i) {
        const GPointDouble at = random.Point(0.0, 1.0);
        cloud.AddPoint(Shell(at.x, at.y));
    }
    return cloud;
}

TEST(BestFitInertia, FindsARoughWayBackFromAnyPose) {
    Random random(2);
    Matrix3x4 quarterTurn;
    quarterTurn.InitRot({30, 5, 0}, GVector3::ZDir, 90.0, 1);
    const PointCloud cloud = ShellCloud(2'000, 1);
    const GPolyhedron mesh = Shapes::Patch(8, 8, Shell);
    for (const auto& [reference, off] : {std::pair<const Data::GComp*, Matrix3x4>{&cloud.Convert(), quarterTurn},
                                         {&cloud.Convert(), random.Motion(50.0)},
                                         {&cloud.Convert(), random.Motion(50.0)},
                                         {&mesh, random.Motion(50.0)}}) {
        PointCloud moving = ShellCloud(1'000, 2);
        moving.Transform(off);
        const GPointDouble first = moving.GetPoint(0);
        Matrix3x4 back;
        ASSERT_EQ(MatrixFit::BestFitInertia(back, *reference, moving.Convert(), nullptr), Code::Done);
        // A perfect fit would undo off exactly. One unit is allowed, on a patch ten units long, as
        // the fit is only a rough start.
        for (const GPointDouble& p : {Shell(0, 0), Shell(1, 0), Shell(1, 1)}) ExpectNear(back * (off * p), p, 1.0);
        // The fit thins, turns and tabulates working clouds of its own; neither input may show a
        // trace of that.
        ExpectNear(moving.GetPoint(0), first, 0.0);
        EXPECT_FALSE(cloud.Convert().NormalTableGet());
    }
}

TEST(BestFitInertia, WritesNothingForAPolyline) {
    // A random matrix, so that any write to it would be noticed.
    const Matrix3x4 before = Random().Motion();
    Matrix3x4 matrix = before;
    EXPECT_EQ(MatrixFit::BestFitInertia(matrix, ShellCloud(50, 1).Convert(), Polylines::Circle().Convert(), nullptr),
              Code::InvalidInput);
    EXPECT_EQ(matrix, before);
}

TEST(BestFitInertia, StandsHardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        Matrix3x4 matrix;
        const short code = MatrixFit::BestFitInertia(matrix, cloud.Convert(), cloud.Convert(), nullptr);
        if (c.Succeeds(code == Code::Done, {"empty", "not finite"})) {
            // A turn without mirroring or scaling has determinant 1.
            EXPECT_NEAR(matrix.Determinant(), 1.0, 1e-9);
            EXPECT_TRUE(IsFinite(matrix.t));
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Approximation
