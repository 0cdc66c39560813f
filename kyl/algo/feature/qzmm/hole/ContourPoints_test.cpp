// The edge of a hole without a wall: by sectors, by signed distances, and by the borders of a mesh.
#include <gtest/gtest.h>

#include "kyl/algo/feature/qzmm/hole/PolarSections.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Refusals.h"
#include "kyl/testing/Sheet.h"

namespace kyl::Data::Feature::QZMM {
namespace {

using namespace Testing;
using Steps = ProcessingSpecificities;
constexpr GVector3 Up = GVector3::ZDir;

// In the middle of that section, of 360 around z from x on.
GPointDouble InSection(int k, double radius) {
    // The half step puts the point in the middle of its section, where rounding can't push it into
    // the next one. For k = 0 the angle is -179.5 degrees and y is negated, so a radius of 5 gives
    // about (-5, 0.04).
    const double angle = (k + 0.5 - 180.0) * std::numbers::pi / 180.0;
    return {radius * std::cos(angle), -radius * std::sin(angle), 0.0};
}
// The sections are filled in a row from 0, so Arc(180) leaves one gap of half the circle, not many
// small ones.
PointCloud Arc(int sectionCount, double radius = 5.0) {
    PointCloud cloud;
    for (int k = 0; k < sectionCount; ++k) cloud.AddPoint(InSection(k, radius));
    return cloud;
}
// Five points, as the first corner is repeated to close the line. The perimeter is 8 * half, so
// Square(0, 1) matches the default perimeter of 8 in the test of the contours.
Multiline Square(double x, double half) {
    return {{x - half, -half, 0}, {x + half, -half, 0}, {x + half, half, 0}, {x - half, half, 0}, {x - half, -half, 0}};
}

struct ContourPoints : testing::Test {
    InputParameter params;
    OutputInformation output;
    bool warning = false;

    ContourPoints() { params.SetValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA, true); }
    // The sections are built anew from the current params, so a value set in the middle of a test
    // acts on the next call.
    PolarSections Filled(const PointCloud& cloud) const {
        PolarSections sections(params);
        sections.Fill(cloud.Convert(), {}, Up, GVector3::XDir);
        return sections;
    }
};

TEST_F(ContourPoints, ALongStepVouchesForNoSection) {
    EXPECT_TRUE(Filled(Arc(360)).AreWellDistributed(1.0));
    // 180 neighbouring points make 179 steps of one degree. The long step back over the gap
    // doesn't count, so 179 / 360 is reached and 0.5 is not.
    EXPECT_TRUE(Filled(Arc(180)).AreWellDistributed(179.0 / 360.0));
    EXPECT_FALSE(Filled(Arc(180)).AreWellDistributed(0.5));
    // A single point makes no step at all, and is refused even where a share of 0 is asked for.
    EXPECT_FALSE(Filled(Arc(1)).AreWellDistributed(0.0));
    EXPECT_FALSE(Filled({}).AreWellDistributed(0.0));
    // The 15 is the exit code put before the message, not a number of points.
    EXPECT_EQ(RefusalOf([&] {
                  Steps::ArePointsWellLocatedAroundCenter(params, output, Arc(180), {}, Up, {1, 0, 0});
              }),
              "15 points are not well-distributed around the nominal center");
}

TEST_F(ContourPoints, EachRunOfSectionsGivesOnePoint) {
    // These share sections 0 to 2 with a, b and c but lie farther out at 9. If a section kept more
    // than its nearest point, the averages below would come out too large.
    PointCloud cloud = Arc(3, 9.0);  // hidden by the next ones
    const GPointDouble a = InSection(0, 4.0), b = InSection(1, 5.5), c = InSection(2, 8.0);
    for (const GPointDouble& p : {a, b, c}) cloud.AddPoint(p);
    const auto extract = [&](int method, const GFeature* filter = nullptr) {
        const PointCloud points(Filled(cloud).ExtractPoints(method, filter, 0.1));
        EXPECT_EQ(points.GetPointCount(), 1u);
        return points.GetPoint(0);
    };
    ExpectNear(extract(SectionPointMethod::ClosestToOrigin), a, 1e-5);
    ExpectNear(extract(SectionPointMethod::Average), (a + b + c) / 3.0, 1e-5);
    ExpectNear(extract(SectionPointMethod::Default), b, 1e-5);
    // The slot reaches 7 from its centre, so c at radius 8 lies about 1 outside, beyond the 0.1
    // allowed, and drops out of the average. The slot sits at z = 3 and the points at z = 0, so
    // the height must not matter.
    const FSquareSlot slot({0, 0, 3}, Up, GVector3::XDir, 14.0, 14.0);  // points inside pass, however deep
    ExpectNear(extract(SectionPointMethod::Average, &slot), (a + b) / 2.0, 1e-5);
    // The parameter overrules the method passed in: an average is asked for, and the closest point
    // comes back.
    params.SetValue(QZ_COMPUTATION_STRATEGY__FORCE_METHOD_IN_SECTOR, 1);
    ExpectNear(extract(SectionPointMethod::Average), a, 1e-5);

    // The number alone changes nothing: 360 sections still give 36 runs of ten. Once it is forced,
    // 120 runs of three sections give 120 points.
    params.SetValue(QZ_COMPUTATION_STRATEGY__SECTOR_EXTRACTION_NUMBER, 120);
    EXPECT_EQ(PointCloud(Filled(Arc(360)).ExtractPoints(0, nullptr, 0.0)).GetPointCount(), 36u);
    params.SetValue(QZ_COMPUTATION_STRATEGY__FORCE_SECTOR_NUMBER, true);
    EXPECT_EQ(PointCloud(Filled(Arc(360)).ExtractPoints(0, nullptr, 0.0)).GetPointCount(), 120u);
    params.SetValue(QZ_COMPUTATION_STRATEGY__SECTOR_NUMBER, -1);
    EXPECT_THROW(Filled(cloud), E_QZMM_Exception);
}

TEST_F(ContourPoints, AGapWarnsInTheFirstPassAndFailsInTheSecond) {
    const auto extract = [&](int pass, int sectionCount, const GFeature& feature = FCircle({}, Up, 6.0)) {
        // The pass is read from the output, so it must be set before each call.
        output.ExtractionCount = pass;
        return Steps::ExtractClosestPointsFromOrigin(params, output, Arc(sectionCount), feature, Up, warning);
    };
    EXPECT_FALSE(extract(1, 320).IsEmpty());
    EXPECT_TRUE(warning);
    // The same gap of 40 sections that warned in the first pass doesn't in the second, and the
    // flag left over from the first call must be cleared.
    extract(2, 320);
    EXPECT_FALSE(warning);
    // A gap of 90 sections is too much for the second pass.
    EXPECT_THROW(extract(2, 270), E_QZMM_Exception);
    EXPECT_TRUE(extract(1, 170, FSquareSlot({}, Up, GVector3::XDir, 10.0, 10.0)).IsEmpty());  // 17 points
}

TEST_F(ContourPoints, SignedDistancesPickTheInnermostPointOfEachPiece) {
    const Sheet sheet{.Outline = Outlines::Rectangle(12.0, 6.0), .Margin = 1.0, .Spacing = 0.2, .Pose = {}};
    // The nominal slot is 0.5 larger than the hole on each side, so the edge points lie inside its
    // outline and have negative distances.
    const FSquareSlot nominal({}, Up, GVector3::XDir, 13.0, 7.0);
    const PointCloud scan = sheet.Scan();
    const PointCloud edge = Steps::ExtractClosestPointsWithSignedDistance(params, output, scan, nominal);
    EXPECT_EQ(edge.GetPointCount(), 14u);
    // The allowed range is -0.07 to 0.17, so a point one full spacing of 0.2 behind the edge would
    // already fail.
    for (const GPointDouble& p : edge) EXPECT_NEAR(sheet.Outline(p.x, p.y), 0.05, 0.12);

    PointCloud part;
    // Cuts away the quarter with x from 5 and y from 0, and with it the upper half of the right
    // side. As the worst side decides, the other well-covered sides can't make up for it.
    for (const GPointDouble& p : scan)
        if (p.x < 5.0 || p.y < 0.0) part.AddPoint(p);
    EXPECT_EQ(RefusalOf([&] { Steps::ExtractClosestPointsWithSignedDistance(params, output, part, nominal); }),
              "15 points are not well-distributed per segment.");
}

TEST_F(ContourPoints, WithoutClosestPointsTheBorderOfTheMeshServes) {
    params.SetValue(QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD, 1);
    // With no segments along x the signed distances yield no points, which sends the call on to
    // the mesh.
    params.SetValue(QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_X, 0);
    const FCircle nominal({}, Up, 5.0);
    const PointCloud edge = Steps::GetFeatureContourPointsOnUnMeasurableDataUsingClosestPointOrMesh(
        params, output, Sheet{.Margin = 1.5, .Spacing = 0.2, .Pose = {}}.Scan(), FPlane({}, Up), nominal, Up,
        nominal.GetPerimeter(), false, false, warning);
    EXPECT_GT(edge.GetPointCount(), 20u);
    // The border of the mesh runs through points of the sheet, so it lies slightly outside the
    // hole: radii from 4.9 to 5.3 pass.
    for (const GPointDouble& p : edge) EXPECT_NEAR(std::hypot(p.x, p.y), 5.1, 0.2);
}

TEST_F(ContourPoints, TheHolesContourIsChosen) {
    const auto choose = [&](std::vector<Multiline> contours, double perimeter = 8.0, bool analyse = false) {
        return Steps::ProcessContourPointsToExtractPossibleFeaturePoints(params, output, {9, 0, 0}, 2.0, Up, perimeter,
                                                                         contours, true, analyse, warning);
    };
    // The small square lies inside the large one, like a hole in its sheet. Its perimeter of 8 is
    // within 5% of 8.4, so no warning is due; against 9.1 it is 12% off, and one is.
    EXPECT_NEAR(choose({Square(0, 5), Square(0.5, 1)}, 8.4).ComputeMaxDimension(), 2.0, 1e-6);
    EXPECT_FALSE(warning);
    choose({Square(0.5, 1), Square(0, 5)}, 9.1);
    EXPECT_TRUE(warning);
    // Here the position outweighs the perimeter. The first square fits the 8 exactly but lies far
    // from the centre at x = 9; the second, with a perimeter of 24, spans x from 7 to 13 and
    // encloses it.
    EXPECT_NEAR(choose({Square(0, 1), Square(10, 3)}).ComputeMaxDimension(), 6.0, 1e-6);
    EXPECT_EQ(choose({Square(0, 1)}, 8.0, true).GetPointCount(), 10u);  // once each way

    // Along the hole, and back along the border of the patch.
    std::vector<GPointDouble> open;
    // Eleven points at radius 1 and eleven at radius 4 make one open line of 22, of which 12 are
    // to come back.
    for (int k = 0; k < 330; k += 30) open.push_back(InSection(k, 1.0));
    for (int k = 300; k >= 0; k -= 30) open.push_back(InSection(k, 4.0));
    EXPECT_EQ(choose({Multiline(open)}, 8.0, true).GetPointCount(), 12u);

    // A lone contour is still checked when it is analysed: a perimeter of 40 against 8 is refused,
    // as is a contour without points. The 21 is again the exit code.
    EXPECT_EQ(RefusalOf([&] { choose({Square(0, 5)}, 8.0, true); }), "21 impossible to find possible contour points!");
    EXPECT_EQ(RefusalOf([&] { choose({Multiline()}, 8.0, true); }), "21 impossible to find possible contour points!");
    EXPECT_EQ(RefusalOf([&] {
                  // Three squares around the same point, none of which reaches the centre at x =
                  // 9, leave the choice open, and that must be refused rather than guessed.
                  choose({Square(0, 1), Square(0, 2), Square(0, 3)});
              }),
              "21 impossible to determine which contour to use!");
}

}  // namespace
}  // namespace kyl::Data::Feature::QZMM
