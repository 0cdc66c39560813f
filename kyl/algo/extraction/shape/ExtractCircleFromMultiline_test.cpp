/*
 * Checks the arc search on a polyline that goes from a straight run into an arc of known center
 * and radius. Seeds are taken from the line's own vertices, so each case controls which windows of
 * nine can be tried. The last test feeds in the shared hard lines, where circle and exit code must
 * still agree.
 */
#include "kyl/algo/extraction/shape/ExtractCircleFromMultiline.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Code = ExtractCircleFromMultiline::ExitCode;

// Vertices 0 to 19 run straight to (3, 0, 1), and 20 to 39 go on around the z axis.
Multiline Hook() {
    // The straight run is tangent to the arc, and both have steps of about 0.3, so neither a kink
    // nor a change of spacing marks where the arc starts.
    std::vector<GPointDouble> points;
    for (int i = -20; i < 0; ++i) points.emplace_back(3.0, 0.3 * i, 1.0);
    for (int i = 0; i < 20; ++i) points.emplace_back(3.0 * std::cos(0.1 * i), 3.0 * std::sin(0.1 * i), 1.0);
    return Multiline(points);
}

TEST(ExtractCircleFromMultiline, FindsTheArcFromItsVeryStart) {
    const Multiline hook = Hook();
    // Around 22 the window must move on to middle 24, the first whose nine vertices, 20 to 28, are
    // all on the arc. Around 37 it must move back to 35, or it would pass the end.
    for (const unsigned vertex : {22u, 30u, 37u}) {
        const auto [output, code] = ExtractCircleFromMultiline::Compute({hook, hook[vertex]});
        ASSERT_EQ(code, Code::Success) << vertex;
        ExpectNear(output.Circle.Center, {0, 0, 1}, 1e-4);
        EXPECT_NEAR(output.Circle.Radius, 3.0, 1e-4);
        EXPECT_NEAR(std::abs(output.Circle.Normal.z), 1.0, 1e-8);
    }
}

TEST(ExtractCircleFromMultiline, Refusals) {
    const Multiline hook = Hook();
    EXPECT_EQ(ExtractCircleFromMultiline::Compute({Multiline(), {}}).ExitCode, Code::NotEnoughPoints);
    EXPECT_EQ(ExtractCircleFromMultiline::Compute({hook, {NAN, 0, 0}}).ExitCode, Code::InvalidSeedPoint);
    // From vertex 0 the middle gets no further than 3, and a window needs 4.
    EXPECT_EQ(ExtractCircleFromMultiline::Compute({hook, hook[0]}).ExitCode, Code::NotEnoughPoints);
    // Windows fit here, but they end at vertex 15 at the latest, still on the straight run.
    EXPECT_EQ(ExtractCircleFromMultiline::Compute({hook, hook[8]}).ExitCode, Code::CircleNotFound);
}

TEST(ExtractCircleFromMultiline, HardInput) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const auto [output, code] = ExtractCircleFromMultiline::Compute({line, c.At(-0.5, 0.2, 0.0)});
        EXPECT_EQ(output.Circle.IsInitialized(), code == Code::Success);
        EXPECT_TRUE(IsFinite(output.Circle.Center));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
