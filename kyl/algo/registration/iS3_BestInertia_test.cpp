/*
 * Moves a copy of a cloud away by a known pose and asks the search for the way back. The reference
 * gets its normal table first, as no point counts without it. Success is judged by the number of
 * points that fit, and by whether the pose found undoes the known one. A second test counts the
 * fit of the same shape at two scales.
 */
#include "kyl/algo/registration/iS3_BestInertia.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Approximation {
namespace {

using Testing::ExpectNear;

// Two sheets at a right angle, of 8 x 4 and 8 x 2, a little askew in their box. No turn takes them onto themselves.
PointCloud Bracket() {
    PointCloud cloud;
    for (int i = 0; i <= 80; ++i) {
        for (int j = 0; j <= 40; ++j) cloud.AddPoint({0.1 * i, 0.1 * j, 0.01 * i});
        for (int k = 1; k <= 20; ++k) cloud.AddPoint({0.1 * i, 0.01 * k, 0.1 * k});
    }
    return cloud;
}

TEST(BestInertia, FindsTheTurnAndTheShiftThatLayACloudOnAnother) {
    PointCloud reference = Bracket();
    // The bracket has 81 x 41 + 81 x 20 = 4941 points, and four fifths of them are 3952 in whole
    // numbers. The search ends early only above this count, hence the strict comparison below.
    const int enough = int(reference.GetPointCount()) * 4 / 5;
    reference.Convert().NormalTableCreate(0.5, nullptr, 0);
    const struct {
        const char* what;
        GVector3 axis;
        double degrees;
    } cases[] = {{"only shifted", GVector3::ZDir, 0},
                 {"half a turn", GVector3::XDir, 180},
                 {"a quarter turn", GVector3::ZDir, 90},
                 {"a quarter turn back", GVector3::YDir, -90}};
    for (const auto& [what, axis, degrees] : cases) {
        SCOPED_TRACE(what);
        Matrix3x4 off;
        off.InitRot({}, axis, degrees, 1);
        off.t = {30, -20, 10};
        PointCloud moving = Bracket();
        moving.Transform(off);
        EXPECT_EQ(iS3_BestInertia::FittingNumberAlign(reference.Convert(), moving.Convert()), 0u);

        int found = 0;
        const Matrix3x4 back =
            iS3_BestInertia::FindBestAxisPose(reference.Convert(), moving.Convert(), enough, found, nullptr);
        EXPECT_GT(found, enough);
        // Three points off one line fix a rigid pose, so a wrong turn that happens to fit many
        // points fails here.
        for (const GPointDouble& p : {GPointDouble(0, 0, 0), GPointDouble(8, 4, 0), GPointDouble(8, 0, 2)}) {
            ExpectNear(back * (off * p), p, 0.2);
        }
        ExpectNear(moving.GetPoint(100), off * reference.GetPoint(100), 1e-6);
    }
}

TEST(BestInertia, CountsAlikeInMetresAndMillimetres) {
    for (const double unit : {1.0, 1000.0}) {
        Matrix3x4 scale;
        scale.InitScale({}, unit);
        PointCloud reference = Bracket(), moving = Bracket();
        reference.Transform(scale);
        moving.Transform(scale);
        // Half a step of the grid, against a tolerance of about 0.8 units: both grow with the
        // scale.
        moving.Translate(GVector3(0.0, 0.05, 0.05) * unit);
        reference.Convert().NormalTableCreate(0.5 * unit, nullptr, 0);
        EXPECT_GT(iS3_BestInertia::FittingNumberAlign(reference.Convert(), moving.Convert()), 4000u) << unit;
    }
}

}  // namespace
}  // namespace kyl::Algo::Approximation
