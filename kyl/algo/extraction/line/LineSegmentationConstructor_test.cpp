/*
 * Checks two things that the growing of a segment rests on: the verdict on the next cylinder, and
 * statistics that can be added and subtracted again. The first works with a few points on the x
 * axis, the second with two random cubes.
 */
#include "kyl/algo/extraction/line/LineSegmentationConstructor.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Status = CylinderSelectionStatus;

TEST(LineSegmentationConstructor, JudgesTheNextCylinderByDensityAndCentring) {
    const struct {
        const char* Name;
        std::vector<double> Places;  // in the cylinder from 0 to 1, after one of ten points
        Status Expected;
    } cases[] = {
        {"40 %", {0.2, 0.4, 0.6, 0.8}, Status::Accepted},
        {"30 %", {0.2, 0.5, 0.8}, Status::Rejected},
        {"bunched", {0.02, 0.04, 0.06, 0.08, 0.1}, Status::Rejected},
        {"beyond", {1.5}, Status::Empty},
    };
    for (const auto& [name, places, expected] : cases) {
        Clouds::Points points;
        for (const double x : places) points.emplace_back(x, 0, 0);
        LineSegmentationConstructor segment({}, 1.0, 0.1, 1.0, GPointDouble(), GVector3::XDir, {});
        // Sets Direction to the fixed one; without it no cylinder could be picked, and each case
        // would end as Empty.
        segment.UpdateDirection();
        CylinderSelectionWalker walker;
        // Only the number of these points matters, as the density to compare with.
        walker.Points.resize(10);
        LineSegmentationConstructor::ComputeNextCylinderSelection(Clouds::From(points), segment, walker, 1.0, false);
        EXPECT_EQ(walker.Status, expected) << name;
    }
}

TEST(LineSegmentationConstructor, StatisticsAddUpAcrossOrigins) {
    const PointCloud a = Clouds::InCube(20, 1.0, 1), b = Clouds::InCube(30, 2.0, 2);
    // The origins differ on purpose: adding has to bring both sums to a common one before they
    // match those taken at once.
    CylinderSelectionStatistics sum({}, GVector3(1, 2, 3)), ofB({}, GVector3(-4, 0, 7)), atOnce;
    sum.AddPoints(a);
    ofB.AddPoints(b);
    atOnce.AddPoints(a);
    atOnce.AddPoints(b);
    sum += ofB;
    for (int row = 0; row < 3; ++row) ExpectNear(sum.Scatter().Row(row), atOnce.Scatter().Row(row), 1e-10);
    // RemoveExtremities takes cylinders back in this way, so subtracting must undo the adding.
    sum -= ofB;
    ExpectNear(sum.GetCenter(), a.ComputeCentroid(), 1e-6);
}

}  // namespace
}  // namespace kyl::Algo::Extraction
