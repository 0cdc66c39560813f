/*
 * Traces iso-lines of a curved field on a flat plate and holds them against circles whose radii
 * and lengths are known beforehand. One test lets GradientLines find the lines of three values on
 * the whole mesh, the other hands GradientLinesAtValue a table of values and a choice of
 * triangles. Both leave the comparison to ExpectArc.
 */
#include "kyl/algo/section/GradientLines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/algo/section/GradientLinesAtValue.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Section {
namespace {

using std::numbers::pi;

// A caller's own field, which isn't linear along the edges: the squared distance from the z axis.
struct SquareRadius : InterfaceForGradLines {
    double LowestY = -HUGE_VAL;  // below, it has no value

    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override {
        const GPointDouble& p = vertex.Position;
        return p.y < LowestY ? Undefined : p.x * p.x + p.y * p.y;
    }
};

// From -2 to 2 both ways, in cells of 0.1.
GPolyhedron Plate() {
    return Testing::Shapes::Patch(40, 40, [](double u, double v) { return GPointDouble(4 * u - 2, 4 * v - 2, 0); });
}

// The angle is compared exactly, so a full circle must be passed as the very expression 2 * pi.
void ExpectArc(const GMultiLine& line, double squareRadius, double angle) {
    EXPECT_EQ(line.IsClosed(), angle == 2 * pi);
    EXPECT_NEAR(line.GetLength(), angle * std::sqrt(squareRadius), 0.01);
    // Linear interpolation along a cell side of 0.1 would be off by up to 0.1² / 4 = 0.0025 in the
    // squared radius, so this bound needs crossings refined with the field's own values.
    for (const GPointDouble& p : line.GetPoints()) EXPECT_NEAR(p.x * p.x + p.y * p.y, squareRadius, 1e-4);
}

TEST(GradientLines, TracesACurvedFieldAndEndsWhereItHasNoValue) {
    const GPolyhedron plate = Plate();
    SquareRadius field;
    for (const double angle : {2 * pi, pi}) {
        // The limit lies between the vertex rows at -0.1 and 0: the row at 0 keeps its values in
        // spite of rounding, and the circles become half circles that end there.
        if (angle == pi) field.LowestY = -0.01;
        // The reference has the value 1, so the values are 1, 2 and 3; the largest radius, 1.73,
        // still fits on the plate.
        const auto lines = GradientLines(plate, field, MeshVertex(GPointDouble(1, 0, 0)), 3, 1.0, 0, 0,
                                         ChainingMode::NoChaining, 0.0, nullptr, 0.0, 0.0, nullptr);
        ASSERT_TRUE(lines);
        ASSERT_EQ(lines->size(), 3u);
        for (unsigned k = 0; k < 3; ++k) ExpectArc(*(*lines)[k], 1.0 + k, angle);
    }
}

TEST(GradientLinesAtValue, KeepsToTheGivenTriangles) {
    const GPolyhedron plate = Plate();
    const SquareRadius field;
    std::vector<double> values;
    // The table is read by TableIndex, so it is filled in the order of the mesh's vertices.
    for (const MeshVertex* const v : plate.Vertices) values.push_back(field.Value(*v, nullptr));
    std::vector<const Triangle*> quadrant;
    for (const Triangle* const t : plate.Triangles) {
        const auto isInside = [t](int k) { return t->Corner(k).x > -0.01 && t->Corner(k).y > -0.01; };
        if (isInside(0) && isInside(1) && isInside(2)) quadrant.push_back(t);
    }

    std::vector<GMultiLine*> lines;
    ASSERT_EQ(GradientLinesAtValue(field, values.data(), 2.3, 0, 0, ChainingMode::NoChaining, 0.0, quadrant, lines,
                                   1e-5, 0.0, ClosedPieces(plate)),
              1);
    // The polylines belong to the caller, so this one is taken over at once.
    const std::unique_ptr<GMultiLine> line(lines[0]);
    ExpectArc(*line, 2.3, pi / 2);
    EXPECT_TRUE(quadrant.empty());
}

}  // namespace
}  // namespace kyl::Algo::Section
