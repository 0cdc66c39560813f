/*
 * Compares cleaned lines with results worked out by hand, then runs the shared hard input, with a
 * MinLength of 0.1 throughout.
 */
#include "kyl/algo/deformation/MultilineRemoveSmallSegment.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using enum MultilineRemoveSmallSegment::ExitCode;

MultilineRemoveSmallSegment::ExitCode Clean(Multiline& line, double deviation = 0.01) {
    MultilineRemoveSmallSegment::InOut inOut{line};
    return MultilineRemoveSmallSegment::Compute({.MaxDeviation = deviation, .MinLength = 0.1}, inOut);
}

TEST(MultilineRemoveSmallSegment, TakesCrowdedVerticesThatChangeNothing) {
    const Multiline step{{0, 0, 0}, {1, 0, 0}, {1, 0.05, 0}, {2, 0.05, 0}}, three{{0, 0, 0}, {0.01, 0, 0}, {1, 0, 0}};
    const Multiline speck = Polylines::Rectangle(0.001, 0.001);
    // The second ring loses its starting point, 0.05 from its neighbour, and begins one vertex
    // later. The step stays: it is just 0.05 long, but leaving it out would shift the line by
    // about 0.05, more than the 0.01 allowed. All points of the speck are needless, so it is kept
    // whole.
    const std::pair<Multiline, Multiline> cases[] = {
        {{{0, 0, 0}, {0.04, 0, 0}, {0.08, 0, 0}, {0.12, 0, 0}, {0.13, 0, 0}}, {{0, 0, 0}, {0.12, 0, 0}, {0.13, 0, 0}}},
        {Polylines::Polygon({{0.05, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 0}}),
         Polylines::Polygon({{1, 0, 0}, {0, 1, 0}, {0, 0, 0}})},
        {step, step},
        {three, three},
        {speck, speck},
    };
    for (const auto& [before, after] : cases) {
        Multiline line = before.Clone();
        // The same line is cleaned next, so a refusal that changed it would show.
        EXPECT_EQ(Clean(line, 1e-6), InvalidThreshold);
        EXPECT_EQ(Clean(line), Success);
        EXPECT_EQ(line, after);
    }
}

TEST(MultilineRemoveSmallSegment, HardInput) {
    for (auto& [name, line] : HardInput::Lines()) {
        const Multiline before = line.Clone();
        EXPECT_EQ(Clean(line), before.GetPointCount() < 3 ? NotEnoughPoints : Success) << name;
        // Distances to points that aren't finite would prove nothing.
        if (name == "not finite") continue;
        for (const GPointDouble& p : before) EXPECT_LE(Polylines::DistanceTo(line, p), 0.1) << name;
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
