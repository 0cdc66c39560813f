/*
 * Cuts simple shapes whose sections have known lengths, so that the expected values follow from
 * circles and straight lines. The tests enter at different levels: Along::Compute answers a whole
 * request with an exit code, ComputeSection gives one polyline for each plane that finds any, and
 * SectionsAlongCurve and PlanarSection are driven step by step. A torus around its own centre line
 * recurs, since a plane across that line meets the tube twice, which shows whether a filter drops
 * the far side.
 */
#include "kyl/algo/section/SectionsAlongCurve.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/section/MeshSectionAlongMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Section {
namespace {

using namespace Testing;
using std::numbers::pi;
using Along = MeshSectionAlongMultiline;

TEST(MeshSectionAlongMultiline, CutsATorusAlongItsCentreLine) {
    const Mesh torus(Shapes::Torus(2, 0.5, 64, 40));
    const Multiline centre = Polylines::Circle(2.0);
    const std::vector distances{0.0, 1.0, 5.0, centre.GetLength()};
    for (const std::optional<double> limit : {std::optional<double>(), std::optional(1.0)}) {
        const auto [output, code] = Along::Compute({torus, centre, distances, limit, 0, 0, true, limit.has_value()});
        ASSERT_EQ(output.Sections.size(), 4u);
        for (const auto& section : output.Sections) {
            // The far cut is 3.5 to 4.5 away from the plane's point, so a limit of 1 leaves the
            // near one, whose points are 0.5 away. Each is a circle of 2 * pi * 0.5 = pi.
            ASSERT_EQ(section.size(), limit ? 1u : 2u);
            EXPECT_TRUE(section[0].IsClosed());
            EXPECT_NEAR(section[0].GetLength(), pi, 0.02);
        }
        ASSERT_EQ(output.CurvePieces.size(), limit ? 3u : 0u);
        if (!limit) continue;
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(output.CurvePieces[i].GetLength(), distances[i + 1] - distances[i], 1e-9);
        // An arc length of 1 on a radius of 2 is an angle of 0.5.
        ExpectNear(output.PlaneOrigins[1], {2 * std::cos(0.5), 2 * std::sin(0.5), 0}, 0.01);
        // The origin (2, 0, 0) plus the unit tangent (0, 1, 0).
        ExpectNear(output.PlaneNormals[0][1], {2, 1, 0}, 1e-9);
    }

    EXPECT_EQ(Along::Compute({torus, centre, {}}).ExitCode, Along::ExitCode::InvalidDistances);
    // No limit is an empty optional; 0 is refused here, although KeepClosePoints takes it as
    // unlimited.
    EXPECT_EQ(Along::Compute({torus, centre, {1.0}, 0.0}).ExitCode, Along::ExitCode::InvalidLimit);
    EXPECT_EQ(Along::Compute({torus, centre, {2.0, 1.0}}).ExitCode, Along::ExitCode::SectionFailed);
    // The circle is only about 12.57 long.
    EXPECT_EQ(Along::Compute({torus, centre, {20.0}}).ExitCode, Along::ExitCode::SectionFailed);
    const HandledExceptions handled;
    StoppingGauge gauge(0.3);
    EXPECT_EQ(Along::Compute({torus, centre, distances, {}, 0, 0, false, false, &gauge}).ExitCode,
              Along::ExitCode::UnexpectedError);
}

// In a watch that is measured in metres, the absolute accuracy is as long as a cog's tooth.
TEST(MeshSectionAlongMultiline, CutsSmallPartsAsLargeOnes) {
    // A power of two scales the coordinates without rounding, so a difference in the results comes
    // from lengths that don't scale along, such as tolerances.
    constexpr double scale = 0x1p-13;
    Mesh torus(Shapes::Torus(2, 0.5, 64, 40)), small = torus.Clone();
    Multiline centre = Polylines::Circle(2.0), smallCentre = centre.Clone();
    small.Transform(Math::Utility::EnlargedBy(scale));
    smallCentre.Transform(Math::Utility::EnlargedBy(scale));
    for (const double limit : {10.0, 1.0}) {
        const auto large = Along::Compute({torus, centre, {1.0}, limit}).Output.Sections[0];
        const auto sections = Along::Compute({small, smallCentre, {scale}, limit * scale}).Output.Sections[0];
        ASSERT_EQ(sections.size(), large.size());
        for (std::size_t i = 0; i < large.size(); ++i)
            EXPECT_NEAR(sections[i].GetLength() / scale, large[i].GetLength(), 1e-3);
    }
}

TEST(ComputeSection, StartsAtTheDistanceAndLeavesOutEmptyPlanes) {
    GPolyhedron tube = Shapes::Tube(1.0, 7.0);
    const GMultiLine axis{{0, 0, 0}, {0, 0, 4}, {0, 0, 10}};
    // The step is (10 - 2.5) / 3, so planes stand at 2.5, 5, 7.5 and 10, and the last two miss the
    // tube. The index filter drops nothing: all three vertices are within two of each other.
    const auto lines = ComputeSection(&tube, axis, 4, 0.0, 2.5, nullptr, SectionStart::AtDistance, nullptr, false);
    ASSERT_TRUE(lines);
    ASSERT_EQ(lines->size(), 2u);
    EXPECT_NEAR((*lines)[0]->GetPoint(0).z, 2.5, 1e-9);
    EXPECT_NEAR((*lines)[1]->GetPoint(0).z, 5.0, 1e-9);
}

TEST(ComputeSection, LeavesOutTheFarSideOfATorusByIndexOrByDiameter) {
    GPolyhedron torus = Shapes::Torus(2, 0.5, 64, 40);
    const Multiline arc =
        Polylines::Curve(20, [](double t) { return GPointDouble(2 * std::cos(t), 2 * std::sin(t), 0); });
    const Multiline ring = Polylines::Circle(2.0);
    const double diameter = 1.0;
    // This mode ignores the start of 9. The ring keeps points between 0.25 and 0.75 from the
    // plane's point: the wall at 0.5, not the far side.
    const auto byDiameter =
        ComputeSection(&torus, arc.Convert(), 5, 0, 9, &diameter, SectionStart::AtCurveStart, nullptr, true);
    const auto byIndex =
        ComputeSection(&torus, ring.Convert(), 1, 0, 3, nullptr, SectionStart::AtDistance, nullptr, false);
    ASSERT_EQ(byDiameter->size(), 5u);
    ASSERT_EQ(byIndex->size(), 1u);
    // A filter joins what it keeps into one polyline, so a far side left in would show in the
    // length, not in the count.
    for (const auto* lines : {byDiameter.get(), byIndex.get()})
        for (const GMultiLine* line : *lines) EXPECT_NEAR(line->GetLength(), pi, 0.02);
}

TEST(SectionsAlongCurve, MeasuresFromAboveAndFromTheStartIndex) {
    SectionsAlongCurve sections({{0, 0, 0}, {1, 0, 0}, {5, 0, 3}, {9, 0, 6}}, 1);
    SectionsAlongCurve::Distances distances;
    for (const double distance : {0.5, 8.0, 9.0}) distances.New(distance);
    // From vertex 1 the curve is 8 long as seen from above: 8.0 is its very end, and 9.0 fails but
    // leaves the two planes before it.
    EXPECT_EQ(sections.ComputePlanes(distances, {.Projected2D = true}), ComputeSectionError::DistanceBeyondCurve);
    ASSERT_EQ(sections.Planes.size(), 2u);
    ExpectNear(sections.GetPlane(0).Point, {1.5, 0, 0.375}, 1e-9);
    ExpectNear(sections.GetPlane(0).Normal, {0.8, 0, 0.6}, 1e-9);
    ExpectNear(sections.GetPlane(1).Point, {9, 0, 6}, 1e-9);

    // In space 10 remain, so 9.0 fits. The new planes are appended, hence index 2 for the first:
    // 0.5 is a tenth of a segment of 5.
    EXPECT_EQ(sections.ComputePlanes(distances, {.VerticalPlanes = true}), ComputeSectionError::SectionOk);
    ExpectNear(sections.GetPlane(2).Point, {1.4, 0, 0.3}, 1e-9);
    ExpectNear(sections.GetPlane(2).Normal, {1, 0, 0}, 1e-9);
}

TEST(MeshSectionAlongMultiline, HardInput) {
    const HandledExceptions handled;
    const Mesh sphere(Shapes::Sphere(1, 2.0));
    for (auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        const auto [output, code] = Along::Compute({sphere, line, {0.0, line.GetLength() / 2}, {}, 0, 0, true, true});
        // One entry for each distance, or none at all after a failure.
        EXPECT_EQ(output.Sections.size(), code == Along::ExitCode::Success ? 2u : 0u);
    }
    for (auto& [name, mesh] : HardInput::Meshes())
        EXPECT_EQ(Along::Compute({mesh, {{0, 0, 0}, {1, 1, 1}}, {0.3, 1.0}}).ExitCode,
                  name == "empty" ? Along::ExitCode::EmptyMesh : Along::ExitCode::Success)
            << name;
    EXPECT_EQ(handled.Count(), 0);
}

TEST(PlanarSection, CutsAcrossTheCurveOrUpright) {
    const GPolyhedron ball = Shapes::Sphere(4, 2.0);
    const GMultiLine ramp{{-3, 0, -4}, {3, 0, 4}};
    PlanarSection plane;
    ASSERT_EQ(plane.ComputePlane(ramp, 6.0, 0, false), ComputeSectionError::SectionOk);
    // The ramp is 10 long. This failure must leave the point found at 6.0, which is checked next.
    EXPECT_NE(plane.ComputePlane(ramp, 11.0, 0, false), ComputeSectionError::SectionOk);
    ExpectNear(plane.Point, {0.6, 0, 0.8}, 1e-9);

    // The tilted plane is 0.6 * 0.6 + 0.8 * 0.8 = 1 from the centre. Set upright about the same
    // point after the first pass, it is 0.6 away, and its circle is larger.
    for (const double offCenter : {1.0, 0.6}) {
        const auto lines = plane.ComputeSection(ball, {}, nullptr);
        ASSERT_TRUE(lines);
        ASSERT_EQ(lines->size(), 1u);
        EXPECT_TRUE((*lines)[0]->IsClosed());
        EXPECT_NEAR((*lines)[0]->GetLength(), 2 * pi * std::sqrt(4 - offCenter * offCenter), 0.03);
        plane.SetVertical();
    }
}

}  // namespace
}  // namespace kyl::Algo::Section
