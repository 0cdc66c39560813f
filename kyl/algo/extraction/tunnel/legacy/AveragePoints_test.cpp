/*
 * Checks the older averaging interface on a synthetic round wall and on single points. The first
 * test follows a whole cloud through averaging, cutting into quarter turns and selection, where
 * each section is judged against those before it. The second pins down the tolerance of closeness
 * and shows that a seed can be moved from outside.
 */
#include "kyl/algo/extraction/tunnel/legacy/AveragePoints.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::TunnelExtractor_V1 {
namespace {

using std::numbers::pi;
using Testing::ExpectNear;

AveragePointParameters Parameters(double spacing) {
    AveragePointParameters parameters;
    parameters.DistanceBetweenAveragePoints = spacing;
    parameters.GroupingDistance = 2.0 * spacing;
    return parameters;
}

TEST(LegacyAveragePoints, HoldAWholeCloudInItsSections) {
    // A wall at the radius 2, and a pipe at the radius 1 that only the second quarter turn sees.
    PointCloud cloud;
    // The half degree keeps points off the borders between quarter turns. The wall gets 360 points
    // and the pipe 30, from -60 to -30 degrees.
    for (int degree = -180; degree < 180; ++degree) {
        const double angle = (degree + 0.5) * pi / 180.0;
        cloud.AddPoint({2.0 * std::cos(angle), 7.0, 2.0 * std::sin(angle)});
        if (degree >= -60 && degree < -30) cloud.AddPoint({std::cos(angle), 7.0, std::sin(angle)});
    }
    AveragePointParameters parameters = Parameters(pi / 90.0);
    const AveragePoints all(cloud.Convert(), &parameters, Matrix3x4(), true, false, true);
    ASSERT_TRUE(all.InputPoints);
    EXPECT_EQ(all.InputPoints->GetNumber(), cloud.GetPointCount());
    ExpectNear(all.InputPoints->GetPoint(0), cloud.GetPoint(0), 1e-6);

    std::vector<std::unique_ptr<AveragePoints>> sections;
    for (unsigned i = 0; i < 4; ++i) {
        auto section = all.getAngularSection(pi / 2.0, i, false);
        EXPECT_FALSE(section->InputPoints);
        // Section 1 holds both radii, 1 and 2, and must settle on the wall at 2, with section 0
        // handed over as its predecessor.
        section->selectMostRepresentativePoint(sections);
        ASSERT_TRUE(section->hasSelectedPoint()) << i;
        EXPECT_NEAR(section->getSelectedPoint().x, 2.0, 1e-6) << i;
        EXPECT_NEAR(section->getSelectedPointInEuclideanCoordinates().y, 7.0, 1e-6) << i;
        // Moved in only after its checks, so that a section is not among its own predecessors.
        sections.push_back(std::move(section));
    }
    EXPECT_TRUE(sections[1]->isCloseTo(sections[0]));
    EXPECT_FALSE(sections[1]->isCloseTo(nullptr));
}

TEST(LegacyAveragePoints, AreCloseWithinThreeSpacings) {
    AveragePointParameters parameters = Parameters(0.1);
    // Conversion to polar coordinates is off, so the x given here is already the radius.
    const auto at = [&](double radius) {
        auto points = std::make_unique<AveragePoints>(&parameters, Matrix3x4(), false, false, false);
        points->addPointInGrid({radius, 0.0, 0.0});
        points->computeAveragePointsFromGrid();
        points->gatherAveragePointsInGroup(nullptr, nullptr);
        return points;
    };
    // Three spacings of 0.1 allow 0.3: a gap of 0.29 passes and one of 0.31 doesn't.
    EXPECT_TRUE(at(2.0)->isCloseTo(at(2.29)));
    EXPECT_FALSE(at(2.0)->isCloseTo(at(2.31)));
    const auto moved = at(2.0);
    // Writes through the pointer into the section itself. Left at 2.0, it would be 1.0 away from
    // the other and fail.
    moved->getBestSeed()->x = 3.0;
    EXPECT_TRUE(moved->isCloseTo(at(3.0)));
}

}  // namespace
}  // namespace kyl::Algo::TunnelExtractor_V1
