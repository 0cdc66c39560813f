/*
 * Checks the fitted line on a rod whose axis, middle and length are known, then the exit codes on
 * clouds that are hard to fit.
 */
#include "kyl/algo/approximation/ApproxLineFromCloud.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;
using enum ApproxLineFromCloud::ExitCode;

TEST(ApproxLineFromCloud, FindsTheAxisOfARodInMapCoordinates) {
    // The axis has length 1, and across is at right angles to it: 0.25 / 3 - 0.25 / 3 = 0. Points
    // on both sides in pairs keep the centroid at the origin of the map.
    const GVector3 axis = GVector3(1, 2, 2) / 3.0, across(0.25, 0, -0.125);
    PointCloud cloud;
    for (int i = -9; i <= 9; ++i)
        for (const double side : {-1.0, 1.0}) cloud.AddPoint(HardInput::MapOrigin + i * axis + side * across);

    const auto [output, code] = ApproxLineFromCloud::Compute({cloud});
    ASSERT_EQ(code, Success);
    ExpectNear(output.Line.Center, HardInput::MapOrigin, 1e-5);
    EXPECT_NEAR(std::abs(Dot(output.Line.Normal, axis)), 1.0, 1e-10);
    // The box is longest in z: 18 * 2/3 along the axis and 2 * 0.125 across it.
    EXPECT_NEAR(output.Line.Length, 12.25, 1e-5);
}

TEST(ApproxLineFromCloud, HardInput) {
    for (const auto& [name, cloud] : HardInput::Clouds()) {
        SCOPED_TRACE(name);
        const bool isFinite = Clouds::PointsOf(cloud, [](const GPointDouble& p) { return !p.IsValid(); }).empty();
        const auto [output, code] = ApproxLineFromCloud::Compute({cloud});
        // The count comes first, as in Run, so a lone point that isn't finite is still too few.
        EXPECT_EQ(code, cloud.GetPointCount() < 2 ? NotEnoughPoints : isFinite ? Success : UnexpectedError);
        if (code != Success || name == "exact grid" || name == "on a plane") continue;
        EXPECT_NEAR(output.Line.Normal.Length(), name == "all equal" ? 0.0 : 1.0, 1e-12);
    }
}

}  // namespace
}  // namespace kyl::Algo::Approximation
