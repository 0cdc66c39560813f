/*
 * Simulated scan lines with known slots show which end points are found, and hard clouds show the
 * exit codes and that the end points are finite. A stripe is opened in the cloud before its points
 * are added.
 */
#include "kyl/algo/extraction/ExtractStripesEndPoints.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/SimulatedScanner.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using ExitCode = ExtractStripesEndPoints::ExitCode;

TEST(ExtractStripesEndPoints, FindsTheRimsOfTwoSlotsAndNoSpike) {
    SimulatedScanner scanner{.IsGap = [](double x, double) { return (x > 5 && x < 8) || (x > 12 && x < 15); }};
    PointCloud cloud;
    for (Scanner::StripeData& stripe : scanner.Pass({}, GVector3::XDir, 80, GVector3::YDir, 3)) {
        // A spike of 5 is far over the threshold of 1.0, yet it must give no rim.
        stripe.GetPoints()[9].z += 5.0;
        cloud.NewStripe(nullptr, cloud.IsEmpty() ? nullptr : &stripe.Direction, nullptr);  // the first has no scanner
        cloud.Convert().AddStripe(stripe);
    }
    const auto [output, code] = ExtractStripesEndPoints::Compute({cloud, 1.0});
    EXPECT_EQ(code, ExitCode::Success);
    ASSERT_EQ(output.EndPoints.GetPointCount(), 12u);
    const double rims[] = {5, 8, 12, 15};
    for (std::size_t i = 0; i < 12; ++i) {
        // Three stripes with four rims each: i = 6 is the rim at 12 of the second stripe, at y =
        // 0.25.
        const double x = rims[i % 4], y = 0.25 * double(i / 4);
        ExpectNear(output.EndPoints.GetPoint(i), {x, y, SimulatedScanner::Waves(x, y)}, 1e-5);
    }
    // With a threshold of 0 even the slots are no breaks, so there are no inner ends.
    const auto [none, codeOfNone] = ExtractStripesEndPoints::Compute({cloud, 0.0});
    EXPECT_TRUE(codeOfNone == ExitCode::Success && none.EndPoints.IsEmpty());
}

TEST(ExtractStripesEndPoints, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto codeFor = [&](double threshold) {
            const auto [output, code] = ExtractStripesEndPoints::Compute({cloud, threshold});
            EXPECT_EQ(FinitePointsOf(output.EndPoints.Convert()).size(), output.EndPoints.GetPointCount());
            return code;
        };
        // The threshold is checked before the cloud, so empty clouds give this code too.
        EXPECT_EQ(codeFor(-0.001), ExitCode::InvalidThreshold);
        EXPECT_EQ(codeFor(1.0), cloud.IsEmpty() ? ExitCode::EmptyCloud : ExitCode::NoStripe);
        cloud.NewStripe(nullptr, &GVector3::ZDir, nullptr);  // the first one covers the points so far
        EXPECT_EQ(codeFor(0.2 * c.size), cloud.IsEmpty() ? ExitCode::EmptyCloud : ExitCode::Success);
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
