/*
 * Lays short polylines on small synthetic meshes by sections and compares lengths, counts and
 * heights with values that follow from the shapes. Laid runs the projection once, in its
 * constructor, and keeps lines, gaps and points for the checks. With Apart the bridges arrive in
 * gaps; with 0 they are merged into lines and gaps stays empty. The last test feeds hard input and
 * checks only how many lines come out.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Line {
namespace {

using namespace Testing;
// Not a unit vector: the projection has to normalise it, or the depths in the plane of a segment
// would be wrong.
constexpr GVector3 Down(0, 0, -2);
constexpr short Apart = GMultiLine::KeepGapLines;

struct Laid {
    GMultiLine::MultiLineTable lines, gaps;
    PointCloud points;

    Laid(const GMultiLine& line, const GPolyhedron& mesh, short options) {
        line.ProjectOnPolyBySections_Private(mesh, Down, lines, options, &gaps, &points.Convert());
    }
};

double LengthOf(const GMultiLine::MultiLineTable& lines) {
    double length = 0.0;
    for (const GMultiLine* line : lines) length += line->GetLength();
    return length;
}

TEST(ProjectOnPolyBySections, BridgesAHoleInAWavySheet) {
    const auto wave = [](double x, double) { return 0.3 * std::sin(x); };
    const GPolyhedron sheet = Shapes::Without(Shapes::Sheet(12, 6, wave), [](const GPointDouble& c) {
        return std::abs(c.x - 6) < 1 && std::abs(c.y - 3) < 2;
    });
    const GMultiLine line{{0.5, 2.2, 2}, {3.3, 3.4, 3}, {11.5, 2.7, 1}};
    const Laid apart(line, sheet, Apart), joined(line, sheet, 0);
    ASSERT_EQ(apart.lines.size(), 2u);
    ASSERT_EQ(apart.gaps.size(), 1u);
    EXPECT_NEAR(std::abs(apart.gaps[0]->GetPoint(0).x - apart.gaps[0]->GetPoint(1).x), 2.0, 1e-9);
    // The hole from x = 5 to 7 lies inside the second segment. Points are recorded only for
    // segment ends without mesh, so there are none.
    EXPECT_EQ(apart.points.GetPointCount(), 0u);
    for (const GMultiLine* part : apart.lines)
        for (const GPointDouble& p : part->GetPoints())
            EXPECT_NEAR(p.z, std::lerp(wave(std::floor(p.x), 0), wave(std::floor(p.x) + 1, 0), std::fmod(p.x, 1.0)),
                        1e-9);
    EXPECT_EQ(joined.lines.size(), 1u);
    EXPECT_NEAR(LengthOf(joined.lines), LengthOf(apart.lines) + LengthOf(apart.gaps), 1e-9);
}

TEST(ProjectOnPolyBySections, KeepsTheNearerSheet) {
    const GPolyhedron sheets = Shapes::Together(Shapes::Sheet(8, 2), Shapes::Moved(Shapes::Sheet(8, 2), {0, 0, 4}));
    const GMultiLine rising{{1, 0.5, 1}, {6, 0.5, 3}};
    const Laid nearer(rising, sheets, Apart), beyond(rising, sheets, Apart | GMultiLine::SelectUpperSide);
    // At x = 3.5 the line is at height 2, midway between the sheets at 0 and 4. The nearest sheet
    // changes there, which leaves 2.5 on each and a bridge of 4.
    ASSERT_EQ(nearer.lines.size(), 2u);
    for (const GMultiLine* part : nearer.lines) EXPECT_NEAR(part->GetLength(), 2.5, 1e-6);
    EXPECT_NEAR(LengthOf(nearer.gaps), 4.0, 1e-6);
    ASSERT_EQ(beyond.lines.size(), 1u);
    for (const GPointDouble& p : beyond.lines[0]->GetPoints()) EXPECT_NEAR(p.z, 0.0, 1e-12);
}

TEST(ProjectOnPolyBySections, FollowsAWallAlongTheDirection) {
    const GPolyhedron step = Shapes::Patch(6, 2, [](double u, double v) {
        return GPointDouble(6 * u - std::clamp(6 * u - 2, 0.0, 2.0), v, std::clamp(6 * u - 2, 0.0, 2.0));
    });
    const Laid laid({{0, 0.3, 5}, {4, 0.3, 7}}, step, Apart);
    EXPECT_EQ(laid.lines.size(), 1u);
    // The length is 2 along the bottom, 2 up the wall and 2 along the top. The wall is part of the
    // section, so no bridge is needed.
    EXPECT_NEAR(LengthOf(laid.lines), 6.0, 1e-9);
    EXPECT_TRUE(laid.gaps.empty());
}

TEST(ProjectOnPolyBySections, BridgesSegmentsBesideTheMeshAndAlongTheDirection) {
    const Laid laid({{1, 0.5, 0}, {5, 0.5, 0}, {5, 0.5, 3}, {7, 0.5, 3}}, Shapes::Sheet(3, 1), Apart);
    EXPECT_NEAR(LengthOf(laid.lines), 2.0, 1e-9);
    // The bridges are 2 from x = 3 to 5, 3 up the vertical segment and 2 beside the sheet. Their
    // five interrupted segment ends fall on three distinct places.
    EXPECT_NEAR(LengthOf(laid.gaps), 7.0, 1e-9);
    EXPECT_EQ(laid.points.GetPointCount(), 3u);
}

TEST(ProjectOnPolyBySections, HardInput) {
    const GPolyhedron sphere = Shapes::Sphere(1, 2.0);
    for (auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        const Laid laid(line.Convert(), sphere, 0);
        // Bridges count as lines here, so even a line beside the sphere gives output; only one of
        // zero length gives none.
        EXPECT_EQ(laid.lines.empty(), !(line.GetLength() != 0.0));
    }
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const GPointDouble origin = name == "map coordinates" ? HardInput::MapOrigin : GPointDouble();
        const Laid laid({origin + GVector3(-9, -8, 3), origin + GVector3(9, 8.4, 3)}, mesh.Convert(), 0);
        EXPECT_EQ(laid.lines.size(), 1u);
    }
}

}  // namespace
}  // namespace kyl::Data::Line
