#include "kyl/data/line/ProjectPointOnClosestMultiline.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Projection {
namespace {

using Closest = ProjectPointOnClosestMultiline;
using Code = Closest::ExitCode;

TEST(ProjectPointOnClosestMultiline, TakesTheFirstOfTheBest) {
    const auto lineAt = [](double y) { return Multiline{{-1, y, 0}, {1, y, 0}}; };
    const std::vector<Multiline> lines{Multiline(), lineAt(3), lineAt(1), lineAt(-1), lineAt(-4)};
    EXPECT_EQ(Closest::Compute({{}, lines}).Output.MultilineIndex, 2);
    Closest::Input ray{.Point = {}, .Multilines = lines, .Direction = GVector3::YDir, .Aperture = 0.1};
    EXPECT_EQ(Closest::Compute(ray).Output.MultilineIndex, 4);
    ray.SignedDirection = true;
    EXPECT_EQ(Closest::Compute(ray).Output.MultilineIndex, 2);

    const std::vector<Graphics::GCompSelClippingPlane*> two(2);
    ray.ClippingPlanes = &two;
    EXPECT_EQ(Closest::Compute(ray).ExitCode, Code::ClippingPlaneCountMismatch);
    EXPECT_EQ(Closest::Compute({{}, {}}).ExitCode, Code::NoMultiline);
    EXPECT_EQ(Closest::Compute({{}, {Multiline()}}).ExitCode, Code::NoProjection);
}

}  // namespace
}  // namespace kyl::Algo::Projection
