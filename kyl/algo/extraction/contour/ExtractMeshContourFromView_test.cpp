/*
 * Checks outlines mostly by their area, which can be worked out by hand for simple shapes, and
 * silhouette lines by their number, length and position. ContoursOf runs the extraction and
 * expects success, and AreaOf measures what it returns. Further cases cover very small meshes,
 * triangles turned over, a stop by the user's gauge and degenerate input.
 */
#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/line/MultilineArea.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using std::numbers::pi;
using enum ExtractMeshContourFromView::ExitCode;
using enum ExtractMeshContourFromView::ContourFromViewType;

// The input only refers to its mesh and direction. Temporaries written in the call live until it
// has returned, so they will do.
std::vector<Multiline> ContoursOf(const ExtractMeshContourFromView::Input& input) {
    const auto [output, code] = ExtractMeshContourFromView::Compute(input);
    EXPECT_EQ(code, Success);
    return output.Contours;
}

// Negative parts are taken off, so that a contour which crosses itself can't pass for a larger
// one.
double AreaOf(const Multiline& contour, const GVector3& direction) {
    const auto [area, code] = Analysis::MultilineArea::Compute({contour, direction});
    return area.PositiveArea - area.NegativeArea;
}

// The expected areas follow from the shapes. Along its axis the torus shows a disc of radius 2.5,
// hole included, hence 6.25 pi. From the side it is a rectangle of 4 by 1 with half a disc of
// radius 0.5 at either end. The two cubes overlap in a quarter of a square, so 1 + 1 - 0.25 =
// 1.75.
TEST(ExtractMeshContourFromView, OutlinesHaveTheAreaOfTheShadow) {
    const struct {
        Mesh mesh;
        GVector3 direction;
        double area, tolerance;
    } cases[] = {
        {Shapes::Sphere(4, 3), {1, 2, 3}, 9 * pi, 0.01},
        {Shapes::GriddedCube(4), {0, 0, -1}, 1, 1e-6},
        {Shapes::GriddedCube(4), {1, 1, 1}, std::sqrt(3), 1e-6},
        {Shapes::Sheet(3, 2), {0, 0, 1}, 6, 1e-6},
        {Shapes::Torus(2, 0.5, 64, 32), {0, 0, 1}, 6.25 * pi, 0.01},
        {Shapes::Torus(2, 0.5, 64, 32), {1, 0, 0}, 4 + 0.25 * pi, 0.01},
        {Shapes::Together(Shapes::Cube(), Shapes::Cube(1, {0.5, 0.5, 3})), {0, 0, 1}, 1.75, 1e-6},
    };
    for (const auto& [mesh, direction, area, tolerance] : cases) {
        for (const auto type : {PlanarContour, Contour3D}) {
            const std::vector<Multiline> contours = ContoursOf({mesh, direction, type});
            ASSERT_EQ(contours.size(), 1u) << area;
            // The tolerance is relative: 0.01 allows the polygon around the sphere to miss 9 pi by
            // about 0.28.
            EXPECT_NEAR(AreaOf(contours[0], direction), area, tolerance * area);
        }
    }
}

TEST(ExtractMeshContourFromView, SmallMeshes) {
    for (const GPolyhedron& mesh : {Shapes::Torus(2, 0.5, 64, 32), Shapes::Tube(1, 2, 600, 40)}) {
        for (const auto type : {PlanarContour, Contour3D, SilhouetteLines}) {
            ExpectSameWhenSmall(mesh, [&](const Mesh& part, double) {
                std::vector<GPointDouble> points;
                for (const Multiline& line : ContoursOf({part, GVector3(1, 2, 3), type}))
                    points.insert(points.end(), line.begin(), line.end());
                // Without this, results that are empty at either size would count as the same.
                EXPECT_GT(points.size(), 50u);
                return points;
            });
        }
    }
}

// Many files are like that.
TEST(ExtractMeshContourFromView, OutlinesDontDependOnTheSideThatTrianglesFace) {
    const Mesh open = Shapes::Without(Shapes::GriddedCube(6), [](const GPointDouble& p) { return p.z > 0.7; });
    for (const GVector3& direction : {GVector3(0, 0, 1), GVector3(0, 1, 0), GVector3(1, 2, 3)}) {
        Mesh mesh = open.Clone();
        // The reference is measured before the triangles are inverted, which happens in place. A
        // fresh clone for each direction keeps the inversions from adding up.
        const double area = AreaOf(ContoursOf({mesh, direction}).at(0), direction);
        for (Triangle* t : mesh.Convert().Triangles)
            if (t->TableIndex % 3 == 0) t->Invert(Triangle::InvertPart::Normal);
        const std::vector<Multiline> contours = ContoursOf({mesh, direction});
        ASSERT_EQ(contours.size(), 1u);
        EXPECT_NEAR(AreaOf(contours[0], direction), area, 1e-6);
    }
}

TEST(ExtractMeshContourFromView, SilhouetteLinesFollowTheAngleAndTheLeastCounts) {
    const Mesh sphere = Shapes::Sphere(4), sheet = Shapes::Sheet(2, 2);
    const GVector3 up(0, 0, 2);
    // The normal of a unit sphere rises by its height z, and sin(pi / 6) is 0.5, so the rim lies
    // near z = 0.5. The direction has length 2 to show that its length doesn't matter.
    const std::vector<Multiline> rim = ContoursOf({sphere, up, SilhouetteLines, pi / 6});
    ASSERT_EQ(rim.size(), 1u);
    EXPECT_TRUE(rim[0].IsClosed());
    for (const GPointDouble& p : rim[0]) EXPECT_NEAR(p.z, 0.5, 0.05);
    EXPECT_EQ(ContoursOf({sphere, up, SilhouetteLines, pi / 6, rim[0].GetPointCount() - 1}).size(), 1u);
    EXPECT_TRUE(ContoursOf({sphere, up, SilhouetteLines, pi / 6, rim[0].GetPointCount()}).empty());
    // The edge of a flat sheet is a border, which silhouette lines leave out.
    EXPECT_TRUE(ContoursOf({sheet, up, SilhouetteLines}).empty());
    Mesh asFilesMayHaveIt = sheet.Clone();
    asFilesMayHaveIt.GetTriangle(1).Invert(0);
    EXPECT_TRUE(ContoursOf({asFilesMayHaveIt, up, SilhouetteLines}).empty());

    const Mesh tube = Shapes::Tube(1, 2, 16, 4);
    // The two lines run along the wall through 4 rows, so they have 5 points: 5 keeps them and 6
    // doesn't. The 99 is for closed lines and must not touch these open ones.
    EXPECT_EQ(ContoursOf({tube, {1, 0.1, 0}, SilhouetteLines, 0, 99, 5}).size(), 2u);
    EXPECT_TRUE(ContoursOf({tube, {1, 0.1, 0}, SilhouetteLines, 0, 0, 6}).empty());
}

// Rounding leans the wall of a turned pin to either side.
TEST(ExtractMeshContourFromView, WallsAlongTheViewHaveNoSilhouetteLines) {
    const Matrix3x4 motion = Random().Motion(100.0);
    const Mesh pin(Shapes::Mapped(Shapes::Cylinder(10, 40), [&](const GPointDouble& p) { return motion * p; }));
    const std::vector<Multiline> lines = ContoursOf({pin, motion.Linear() * GVector3::ZDir, SilhouetteLines});
    ASSERT_EQ(lines.size(), 1u);
    // What remains is the rim of the cap that faces the view, a circle of radius 10. The other cap
    // and the wall both count as not turned, so there is no line between them.
    EXPECT_NEAR(lines[0].GetLength(), 20 * pi, 0.2);
}

TEST(ExtractMeshContourFromView, SilhouetteLinesCrossStraight) {
    // The slope along x changes its sign on the lines x = 2 and, within a row of triangles, y = 2.5.
    const Mesh saddle = Shapes::Sheet(4, 5, [](double x, double y) { return std::abs(x - 2) * (y - 2.5); });
    const std::vector<Multiline> lines = ContoursOf({saddle, {1, 0, 0}, SilhouetteLines});
    double longest = 0;
    for (const Multiline& line : lines) longest = std::max(longest, line.GetLength());
    // The height is 0 all along x = 2, so that line is exactly 5 long if the walk goes straight
    // through the crossing.
    EXPECT_GE(longest, 5.0);
}

TEST(ExtractMeshContourFromView, AStopIsNoSuccess) {
    const HandledExceptions handled;
    StoppingGauge gauge;
    const auto [output, code] = ExtractMeshContourFromView::Compute(
        {.Mesh = Shapes::Sphere(2), .ViewDirection = {0, 0, 1}, .ProgressBar = &gauge});
    EXPECT_EQ(code, ExceptionRaised);
}

// A null direction is refused, but an empty mesh is reported first. A mesh without area is no
// error: it succeeds with no outline.
TEST(ExtractMeshContourFromView, HardInput) {
    const GVector3 direction(0.1, 0.2, 1);
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const auto [none, refusal] = ExtractMeshContourFromView::Compute({mesh, {}});
        EXPECT_EQ(refusal, mesh.IsEmpty() ? EmptyMesh : InvalidDirection);
        if (mesh.IsEmpty()) continue;
        const std::vector<Multiline> contours = ContoursOf({mesh, direction});
        ASSERT_EQ(contours.size(), name == "no area" ? 0u : 1u);
        for (const Multiline& contour : contours) EXPECT_GT(AreaOf(contour, direction), 0.0);
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction
