/*
 * Checks what must hold for radial lines wherever exactly their points fall: they start at the
 * pole, lie on the surface, and have equal chords in each ring. A bell-shaped surface shows the
 * shared step adapting to the bend, and a sheet shows the walk along straight stretches, also
 * without a minimum. Then come arguments that must give nothing. On the hard meshes such a refusal
 * is accepted, and only lines that do come out are measured.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

double Step(const GMultiLine& line, unsigned ring) { return (line.GetPoint(ring) - line.GetPoint(ring - 1)).Length(); }

TEST(QuadRadial, LinesOnADomeStartAtThePoleAndShareTheirSteps) {
    GPolyhedron dome = Shapes::Patch(40, 40, [](double u, double v) {
        const double x = 8.0 * u - 4.0, y = 8.0 * v - 4.0;
        return GPointDouble(x, y, 2.0 * std::exp(-x * x - 0.5 * y * y));
    });
    for (const double x : {0.0, 0.03}) {  // through a vertex, and through a triangle
        // Its y is that of the axis, 0.06 for x = 0.03, so the first plane runs along x, and its
        // line can be told by its last y.
        const GPointDouble towards(5.0, 2.0 * x, 0.0);
        const auto lines =
            dome.QuadRadialMesh_Private({x, 2.0 * x, 9}, {x, 2.0 * x, 0}, &towards, 12, 0.1, 1.0, nullptr);
        ASSERT_TRUE(lines);
        ASSERT_EQ(lines->size(), 12u);
        std::vector<double> steps;
        int onFirstPlane = 0;
        for (const GMultiLine* const line : *lines) {
            const auto points = line->GetPoints();
            EXPECT_LT(std::hypot(points[0].x - x, points[0].y - 2.0 * x), 1e-5);
            // A line stops when less than a step is left. The border is at least 4 from the middle
            // and a step at most 1, so 3 is reached; 2.9 leaves some room.
            EXPECT_GT(std::hypot(points.back().x, points.back().y), 2.9);
            EXPECT_LT(FarthestFrom(dome, points), 1e-5);
            onFirstPlane += points.back().x > 0.0 && std::abs(points.back().y - towards.y) < 1e-4;
            for (unsigned ring = 1; ring < points.size(); ++ring) {
                // The first line to reach a ring sets its step, and the others must match it.
                // Lines towards the corners of the patch may have more rings.
                if (steps.size() < ring) steps.push_back(Step(*line, ring));
                EXPECT_NEAR(Step(*line, ring), steps[ring - 1], 1e-9);
            }
        }
        EXPECT_EQ(onFirstPlane, 1);
        EXPECT_LT(steps.front(), 0.6);  // where it bends
        EXPECT_NEAR(steps.back(), 1.0, 1e-9);
    }
}

TEST(QuadRadial, StepsOnLongSegmentsGoForwardsAndEndWithoutAMinimum) {
    GPolyhedron sheet = Shapes::Sheet(4, 4);
    for (const double minimum : {0.0, 0.1}) {
        const auto lines =
            sheet.QuadRadialMesh_Private({2.2, 2.1, 1}, {2.2, 2.1, 0}, nullptr, 5, minimum, 0.2, nullptr);
        ASSERT_EQ(lines->size(), 5u);
        for (const GMultiLine* const line : *lines) {
            const auto points = line->GetPoints();
            const auto fromPole = [&](const GPointDouble& p) { return (p - points[0]).Length(); };
            EXPECT_TRUE(std::ranges::is_sorted(points, {}, fromPole));
            EXPECT_GT(fromPole(points.back()), 1.59);
        }
    }
}

TEST(QuadRadial, RefusesUnfitArguments) {
    GPolyhedron sheet = Shapes::Sheet(4, 4);
    const GPointDouble above(2, 2, 1), below(2, 2, -1);
    EXPECT_FALSE(sheet.QuadRadialMesh_Private(above, above, nullptr, 4, 0.1, 1.0, nullptr));
    EXPECT_FALSE(sheet.QuadRadialMesh_Private(above, below, nullptr, 2, 0.1, 1.0, nullptr));
    EXPECT_FALSE(sheet.QuadRadialMesh_Private(above, below, nullptr, 4, 1.0, 0.1, nullptr));
    // The minimum is raised to the accuracy before it is compared, so a maximum of zero is already
    // below it.
    EXPECT_FALSE(sheet.QuadRadialMesh_Private(above, below, nullptr, 4, 0.0, 0.0, nullptr));
    EXPECT_FALSE(sheet.QuadRadialMesh_Private({9, 9, 1}, {9, 9, 0}, nullptr, 4, 0.1, 1.0, nullptr));
}

TEST(QuadRadial, StaysOnHardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto lines = mesh.Convert().QuadRadialMesh_Private(c.At(0.11, 0.07, 2), c.At(0.11, 0.07, 0), nullptr, 6,
                                                                 0.02 * c.size, 0.2 * c.size, nullptr);
        if (!lines) return;
        for (const GMultiLine* const line : *lines) EXPECT_LT(FarthestFrom(mesh, line->GetPoints()), 1e-4 * c.size);
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
