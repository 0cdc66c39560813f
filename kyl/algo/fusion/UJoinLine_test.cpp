/*
 * Checks the junction curve and the strip built on it against values worked out by hand, and
 * against properties that must hold for awkward input too. The curve tests read the control
 * points, which settle the shape, and samples taken from it. The bridge tests set up small
 * triangles, run a strip from one edge to another and judge its soundness, orientation, area and
 * meeting with the far edge. Where no bridge is possible, they expect an empty mesh.
 */
#include "kyl/algo/fusion/UJoinLine.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/fusion/UJoinBridge.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Fusion {
namespace {

using namespace Testing;
using std::numbers::pi;
constexpr GVector3 X = GVector3::XDir, Y = GVector3::YDir, Z = GVector3::ZDir;

GPointDouble ControlPoint(const UJoinLine& join, int i) {
    GPointDouble p;
    EXPECT_EQ(join.GetControlPoint(i, p), 0);
    return p;
}

TEST(UJoinLine, ControlPoints) {
    // For a right angle over a chord of 10 the radius is 10 / sqrt 2 = 7.07. The length is
    // estimated as pi * 7.07 - 10 = 12.21, and for the loop as 2.5 * pi * 7.07 - 10 = 45.54. A
    // quarter of each, 3.05 and 11.38, is the lead to the second control point.
    const double quarter = (pi / std::numbers::sqrt2 - 1) * 2.5, loop = (2.5 * pi / std::numbers::sqrt2 - 1) * 2.5;
    // The loop turns by 1.5 pi, which is pi / 2 beyond a half turn and stretches its reach by
    // 1.38. Division by sqrt 2 shares that between -x and y.
    const double out = 1.366 * loop * (1 + 0.3 * std::sqrt(pi / 2)) / std::numbers::sqrt2;
    const struct {
        GVector3 t0, t1;
        double factor;
        GPointDouble second, middle;
    } cases[] = {
        {X, -X, 1.0, {2.5, 0, 0}, {5, 0, 0}},
        {-X, X, 1.0, {-2.5 * pi, 0, 0}, {5, 0, 0}},
        {Y, Z, 1.0, {0, quarter, 0}, {5, 0.683 * quarter, 0.683 * quarter}},
        {Y, Z, 3.0, {0, quarter, 0}, {5, 1.366 * quarter, 1.366 * quarter}},
        {-X, Y, 2.0, {-loop, 0, 0}, {5 - out, out, 0}},
    };
    // Between Y and Z, factor 3 only doubles the bulge, from 0.683 to 1.366, and leaves the leads
    // alone: neither direction points away from the other end, so there is no loop to open.
    for (const auto& c : cases) {
        const UJoinLine join({}, {10, 0, 0}, c.t0, c.t1, c.factor);
        ExpectNear(ControlPoint(join, 1), c.second, 0.01);
        ExpectNear(ControlPoint(join, 2), c.middle, 0.01);
    }
}

TEST(UJoinLine, SamplesAndCopies) {
    const UJoinLine join({}, {10, 0, 0}, Y, Y, 1.0);
    EXPECT_EQ(join.GetJunctionLine(1).GetPointCount(), 10u);
    EXPECT_EQ(join.GetJunctionLine(100.0), Multiline({{0, 0, 0}, {10, 0, 0}}));
    EXPECT_TRUE(join.GetJunctionLine(0.0).IsEmpty());
    const Multiline fine = join.GetJunctionLine(0.1);
    // The mean segment may not exceed the step of 0.1, and the lower bound of 0.099 also fails a
    // sample much finer than asked.
    EXPECT_NEAR(fine.GetLength() / (fine.GetPointCount() - 1), 0.0995, 0.0005);
    std::vector<GPointDouble> points(7);
    join.GetJunctionLine(points.data(), 7);
    EXPECT_EQ(Multiline(points), join.GetJunctionLine(7));

    UJoinLine copy = join;
    // Of the five points, index 4 is a fixed end and 5 is past the last. Only the middle one
    // moves, and the original must not follow.
    EXPECT_EQ(copy.SetControlPoint(4, {}), 2);
    EXPECT_EQ(copy.SetControlPoint(5, {}), 1);
    EXPECT_EQ(copy.SetControlPoint(2, {}), 0);
    EXPECT_NE(ControlPoint(copy, 2), ControlPoint(join, 2));
}

TEST(UJoinLine, ContinuesPolylines) {
    // Eight points, because GetDir fits a circle at a line's last end only from seven on, and
    // below that takes the last segment.
    const auto arc = [](double from) {
        return Polylines::Curve(8, [=](double t) { return GPointDouble(10 * cos(from + t), 10 * sin(from + t), 0); });
    };
    GVector3 normal;
    const UJoinLine round(arc(-1), arc(1), 1, 0, 1, &normal, 1.0);
    ExpectNear((ControlPoint(round, 1) - ControlPoint(round, 0)).Normalized(), Y, 1e-4);
    EXPECT_NEAR(std::abs(normal.z), 1.0, 1e-9);
    for (const GPointDouble& p : round.GetJunctionLine(20)) EXPECT_NEAR(GVector3(p).Length(), 10.0, 0.1);

    // Everything lies on one line, so no plane can be found and flattening must change nothing.
    // The chord is 4 and its quarter 1, which puts the fourth control point at 5 - 1 = 4.
    const UJoinLine upright({{0, 0, 0}, {0, 0, 1}}, {{0, 0, 5}, {0, 0, 6}}, 1, 0, 1, nullptr, 1.0);
    ExpectNear(ControlPoint(upright, 3), {0, 0, 4});
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        const Multiline junction = UJoinLine(line, arc(0), 0, 1, 1, nullptr, 1.0).GetJunctionLine(5);
        EXPECT_EQ(junction.GetPointCount(), line.GetPointCount() < 2 ? 0u : 5u);
    }
}

TEST(UJoinLine, GoesOnAlongAMeasuredArcInAnyUnit) {
    for (const double unit : {1.0, 0.001}) {
        std::vector<GPointDouble> arc;  // up to the point on the x axis, and a little off
        for (int i = -7; i <= 0; ++i) {
            // The radius alternates, so the last segment alone leans about 0.057 from Y, more than
            // the tolerance of 0.01: only the fitted circle passes. The smaller unit shows that
            // the fit doesn't depend on size.
            const double radius = i % 2 ? 10.01 : 9.99;
            arc.push_back(GPointDouble(radius * cos(i / 7.0), radius * sin(i / 7.0), 0) * unit);
        }
        const Multiline ahead{{0, 30 * unit, 0}, {0, 31 * unit, 0}};
        const UJoinLine join(Multiline(arc), ahead, 1, 0, 0, nullptr, 1.0);
        ExpectNear((ControlPoint(join, 1) - ControlPoint(join, 0)).Normalized(), Y, 0.01);
    }
}

TEST(UJoinBridge, LeadsFromEdgeToEdge) {
    const struct {
        const char* name;
        std::vector<GPointDouble> far;  // the first edge is the one to reach
        double flatArea = 0.0;
        bool staysBetweenItsSides = true;
    } cases[] = {
        {"flat", {{5, 1, 0}, {5, 0, 0}, {6, 0.5, 0}}, 5.0},
        {"short", {{0.1, 1, 0}, {0.1, 0, 0}, {1, 0.5, 0}}, 0.1},
        {"widening", {{5, 2, 0}, {5, -1, 0}, {6, 0.5, 0}}, 10.0, false},
        {"twisted", {{5, 0.5, 0.5}, {5, 0.5, -0.5}, {6, 0.5, 0}}, 0.0, false},
        {"U-turn", {{0, 1, 6}, {0, 0, 6}, {-1, 0.5, 6}}},
    };
    GPolyhedron near = Shapes::FromArrays({{0, 0, 0}, {0, 1, 0}, {-1, 0.5, 0}}, {{0, 1, 2}});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPolyhedron far = Shapes::FromArrays(c.far, {{0, 1, 2}});
        const UJoinBridge bridge({0, 0.5, 0}, 0.5 * (c.far[0] + c.far[1]), *near.Triangles[0], *far.Triangles[0], 0, 0,
                                 0, nullptr, 1.0);
        const Mesh strip = UJoinBridge(bridge).GetJunctionMesh(0, 0.0);
        ExpectSound(strip);
        EXPECT_EQ(EulerNumber(strip), 1);
        // Even over a gap of 0.1 there are three sections, which make two quads of two triangles.
        EXPECT_GE(strip.GetTriangleCount(), 4u);
        ExpectNear(strip.GetVertex(strip.GetVertexCount() - 2).Position, c.far[1], 1e-9);
        ExpectNear(strip.GetVertex(strip.GetVertexCount() - 1).Position, c.far[0], 1e-9);
        for (const GPointDouble& p : VerticesOf(strip))
            EXPECT_TRUE(!c.staysBetweenItsSides || std::abs(std::abs(p.y - 0.5) - 0.5) < 1e-9);
        if (c.flatArea == 0.0) continue;
        // The widening strip grows from width 1 to 3 over a length of 5, so its area is 2 * 5 =
        // 10.
        EXPECT_NEAR(strip.ComputeSurface(), c.flatArea, 1e-9);
        ExpectNear(strip.GetTriangle(0).GetNormal(1), Z);
        // One radian of extra twist lifts the middle out of the plane z = 0, while the far corners
        // must stay where they are.
        const Mesh twisted = bridge.GetJunctionMesh(0, 1.0);
        EXPECT_GT(twisted.ComputeBoundingBox().GetDiagonal().z, 0.5);
        EXPECT_LT(FarthestFrom(twisted, {c.far[0], c.far[1]}), 1e-9);
    }
}

TEST(UJoinBridge, ReachesAnEdgeThatLiesAslant) {
    GPolyhedron near = Shapes::FromArrays({{0, 0, 0}, {0, 1, 0}, {-1, 0.5, 0}}, {{0, 1, 2}});
    GPolyhedron far = Shapes::FromArrays({{1, 0.7, 0}, {4, 0.3, 0}, {4, 1, 0}}, {{0, 1, 2}});
    for (const int planar : {0, 1}) {
        const Mesh strip =
            UJoinBridge({0, 0.5, 0}, {3.7, 0.34, 0}, *near.Triangles[0], *far.Triangles[0], 0, 0, planar, nullptr, 1.0)
                .GetJunctionMesh(0, 0.0);
        ExpectSound(strip);
        EXPECT_EQ(EulerNumber(strip), 1);
        // Each far corner must occur exactly once: EndAt may drop points before it, but may
        // neither leave it out nor repeat it. The line ends 0.3 from one corner and 2.72 from the
        // other, so the sides widen very unevenly.
        for (const GPointDouble& end : {GPointDouble(1, 0.7, 0), {4, 0.3, 0}})
            EXPECT_EQ(std::ranges::count(VerticesOf(strip), end), 1) << planar;
    }
}

TEST(UJoinBridge, IsEmptyWithoutTwoBorderEdges) {
    GPolyhedron sheet = Shapes::Sheet(1, 1), cube = Shapes::Cube(1.0, {5, 0, 0});
    Triangle &open = *sheet.Triangles[0], &closed = *cube.Triangles[0];
    // A closed cube has no border to extract, so the average edge stays 0. In the second case
    // there is a border, but the point (7, 8, 9) lies on no edge of the triangle.
    EXPECT_TRUE(UJoinBridge(open.Corner(0), closed.Corner(0), open, closed, 0, 0, 0, nullptr, 1)
                    .GetJunctionMesh(0, 0)
                    .IsEmpty());
    EXPECT_TRUE(
        UJoinBridge(open.Corner(0), {7, 8, 9}, open, open, 0, 0, 0, nullptr, 1).GetJunctionMesh(0, 0).IsEmpty());
}

}  // namespace
}  // namespace kyl::Algo::Fusion
