#include "kyl/algo/approximation/FitRectangleOnMultiline.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;
using Code = FitRectangleOnMultiline::ExitCode;

TEST(FitRectangleOnMultiline, FindsATurnedRectangle) {
    const Matrix3x4 pose = Random().Motion(10.0);
    const Multiline corners = Polylines::Rectangle(6.0, 2.0, {-3, -1, 0});
    Multiline contour;
    for (unsigned side = 0; side < 4; ++side)
        for (int i = 0; i < 10; ++i)
            contour.InsertBack(pose * (corners[side] + (corners[side + 1] - corners[side]) * (i / 10.0)), 0.0);

    const auto [output, code] = FitRectangleOnMultiline::Compute({&contour});
    ASSERT_EQ(code, Code::Success);
    const auto& slot = output.Rectangle;
    ExpectNear(slot.Center, pose * GPointDouble(), 1e-3);
    EXPECT_NEAR(std::abs(Dot(slot.Normal, pose * GVector3::ZDir)), 1.0, 1e-6);
    EXPECT_NEAR(std::max(slot.Length, slot.Width), 6.0, 1e-3);
    EXPECT_NEAR(std::min(slot.Length, slot.Width), 2.0, 1e-3);
    EXPECT_NEAR(std::abs(Dot(slot.XDir, pose * GVector3::XDir)), slot.Length > slot.Width ? 1.0 : 0.0, 1e-3);
}

TEST(FitRectangleOnMultiline, StandsHardInput) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const auto [output, code] = FitRectangleOnMultiline::Compute({&line});
        EXPECT_EQ(code == Code::EmptyLine, c.Is({"empty"}));
        EXPECT_NE(code, Code::UnexpectedError);
        EXPECT_TRUE(IsFinite(output.Rectangle.Center) &&
                    std::isfinite(output.Rectangle.Length * output.Rectangle.Width));
    });
}

}  // namespace
}  // namespace kyl::Algo::Approximation
