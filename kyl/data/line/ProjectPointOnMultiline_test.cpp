#include "kyl/data/line/ProjectPointOnMultiline.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/data/line/Multiline.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Projection {
namespace {

using Code = ProjectPointOnMultiline::ExitCode;

constexpr GVector3 Up(0, 0, 1);

// A corner near z = 0, and a bar above it that crosses it when seen from above.
const Multiline Corner{{0, 0, 0}, {4, 0, 0}, {4, 4, 0}}, Crossed{{0, 0, 0}, {4, 0, 0}, {4, 4, 9}, {2, -4, 9}};

TEST(ProjectPointOnMultiline, Cases) {
    Graphics::GCompSelClippingPlane right;  // hides x above 2
    right.AddPlane(GPointDouble(2, 0, 0), GVector3::XDir);
    const GPointDouble origin, p(1, 1, 0), beyond(5, 5, 0), over(3, 0, 5), eye(0, 0, -1), oblique(1, 0, -2);

    const struct {
        const char* Name;
        ProjectPointOnMultiline::Input Input;
        Code Expected;
        GPointDouble Point;
        double SquaredDistance;
        int Segment;
    } cases[] = {
        {"closest", {p, Corner}, Code::Success, {1, 0, 0}, 1, 0},
        {"a corner belongs to the next segment", {{5, -1, 0}, Corner}, Code::Success, {4, 0, 0}, 2, 1},
        {"the end", {beyond, Corner}, Code::Success, {4, 4, 0}, 2, 2},
        {"hidden", {{3, 1, 0}, Corner, {}, {}, {}, {}, {}, &right}, Code::NoProjection, {}, 0, 0},
        {"along a ray", {over, Crossed, Up * 2}, Code::Success, {3, 0, 9}, 0, 2},
        {"in front only", {{3, 0, 10}, Crossed, Up, true}, Code::NoProjection, {}, 0, 0},
        {"beside the ray", {{1, -1, 5}, Corner, Up}, Code::Success, {1, 0, 0}, 1, 0},
        {"must meet", {{1, -1, 5}, Corner, Up, false, true}, Code::NoProjection, {}, 0, 0},
        {"in the aperture", {{1, -1, 5}, Corner, Up, false, false, {}, 2.0}, Code::Success, {1, 0, 0}, 25, 0},
        {"out of it", {{1, -1, 5}, Corner, Up, false, false, {}, 0.5}, Code::NoProjection, {}, 0, 0},
        {"up to the plane", {{3, 0, 5}, Corner, Up, {}, {}, {}, {}, &right}, Code::Success, {2, 0, 0}, 1, 0},
        {"in perspective", {eye, Corner, GVector3(3, 0, 1), {}, {}, Up}, Code::Success, {3, 0, 0}, 0, 0},
        {"across the view", {eye, Corner, GVector3::XDir, {}, {}, Up}, Code::NoProjection, {}, 0, 0},
        {"behind the eye", {{0, 0, 1}, Corner, Up, {}, {}, Up}, Code::NoProjection, {}, 0, 0},
        {"no point", {p, {}, GVector3()}, Code::EmptyMultiline, {}, 0, 0},
        {"no direction", {p, Corner, GVector3()}, Code::NullDirection, {}, 0, 0},
        {"no aperture", {p, Corner, Up, false, false, {}, 0.0}, Code::InvalidAperture, {}, 0, 0},
        {"no screen", {p, Corner, Up, false, false, GVector3()}, Code::NullScreenNormal, {}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        const auto [output, code] = ProjectPointOnMultiline::Compute(c.Input);
        EXPECT_EQ(code, c.Expected);
        EXPECT_LT((output.ProjectedPoint - c.Point).Length(), 1e-9);
        EXPECT_NEAR(output.SquaredDistance, c.SquaredDistance, 1e-9);
        EXPECT_EQ(output.SegmentIndex, c.Segment);
    }
    const Multiline single{p};
    EXPECT_EQ(ProjectPointOnMultiline::Compute({origin, single}).Output.SquaredDistance, 2.0);
}

// Small steps along a segment can't come closer than what was found, neither in space nor on the screen.
TEST(ProjectPointOnMultiline, NoSampleIsCloser) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> any(-1.0, 1.0);
    const auto anyPoint = [&] { return GPointDouble{any(random), any(random), any(random)}; };
    for (int run = 0; run < 100; ++run) {
        Multiline line;
        for (int i = 0; i < 5; ++i) line.InsertBack(anyPoint(), 0.0);
        if (run % 2) line.Close();
        const GPointDouble eye(0, 0, -3);
        const GVector3 ray{any(random), any(random), 3};
        const auto closest = ProjectPointOnMultiline::Compute({eye, line}).Output;
        const auto parallel = ProjectPointOnMultiline::Compute({eye, line, ray}).Output;
        const auto perspective = ProjectPointOnMultiline::Compute({eye, line, ray, false, false, Up}).Output;
        for (unsigned i = 1; i < line.GetPointCount(); ++i) {
            for (double t = 0.0; t <= 1.0; t += 0.01) {
                const GVector3 v = line[i - 1] + t * (line[i] - line[i - 1]) - eye;
                ASSERT_GE(v.SquareLength(), closest.SquaredDistance - 1e-9);
                ASSERT_GE(Cross(v, ray.Normalized()).SquareLength(), parallel.SquaredDistance - 1e-9);
                ASSERT_GE((v / v.z - ray / ray.z).SquareLength(), perspective.SquaredDistance - 1e-9);
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Projection
