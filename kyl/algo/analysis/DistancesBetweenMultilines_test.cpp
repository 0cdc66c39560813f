/*
 * Checks distances worked out by hand, then compares difficult polylines with themselves.
 */
#include "kyl/algo/analysis/DistancesBetweenMultilines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using enum DistancesBetweenMultilines::ExitCode;

// The first point is 5 from the corner at the origin, by 3 and 4, but just 4 from the x axis
// extended beyond it.
TEST(DistancesBetweenMultilines, MeasuresToSegmentsAndNotToTheirLines) {
    const Multiline target{{0, 0, 0}, {4, 0, 0}, {4, 4, 0}}, line{{-3, 0, 4}, {1, 0, 0}, {3, 2, 0}};
    const auto [output, code] = DistancesBetweenMultilines::Compute({line, target});
    EXPECT_EQ(output.Distances, (std::vector<double>{5, 0, 1}));
    EXPECT_EQ(output.MaximumDistance, 5.0);
    EXPECT_EQ(DistancesBetweenMultilines::Compute({line, Multiline{{0, 0, 0}}}).ExitCode, NotEnoughPoints);
}

// A segment from (4, 0, 0) to (4, 4, 0) would hold the first point and make its distance 0 instead
// of 1. The last point is nearest to the second stretch, 5 by 3 and 4.
TEST(DistancesBetweenMultilines, NoSegmentLeadsAcrossAPointThatIsNotValid) {
    const Multiline target{{0, 0, 0}, {4, 0, 0}, {std::nan(""), 0, 0}, {4, 4, 0}, {0, 4, 0}};
    const auto [output, code] =
        DistancesBetweenMultilines::Compute({Multiline{{4, 1, 0}, {2, 2, 1}, {7, 8, 0}}, target});
    EXPECT_EQ(output.Distances, (std::vector<double>{1, std::sqrt(5.0), 5}));
}

TEST(HardLines, DistancesBetweenMultilines) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const auto [output, code] = DistancesBetweenMultilines::Compute({line, line});
        c.Succeeds(code == Success, {"empty", "one point", "not finite"});
        // Each point lies on the line itself, so only rounding may remain.
        EXPECT_LE(output.MaximumDistance, 1e-5);
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
