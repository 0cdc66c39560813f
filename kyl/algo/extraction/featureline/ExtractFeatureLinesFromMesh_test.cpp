/*
 * Whole runs of Compute are judged on shapes whose crests are known from a formula, and the later
 * stages are judged on curvature tables filled in by hand. The hand-made tables go straight to
 * FindFeatureCrossings and TraceFeatureLines, so the estimate of the curvatures plays no part in
 * those tests. Lines are mostly compared by the share of the known curve that they cover, by
 * length or by count, because a real run may also find faint lines elsewhere. The tables are
 * indexed by the TableIndex of the vertices, as the algorithm expects.
 */
#include "kyl/algo/extraction/featureline/ExtractFeatureLinesFromMesh.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "kyl/algo/extraction/featureline/FeatureLines_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace FeatureLines;
using ExitCode = ExtractFeatureLinesFromMesh::ExitCode;
using Lines = std::vector<Multiline>;

// Sixty edges make one wave, so an edge is about 0.105 long and the strip of 66 edges about 6.9,
// which holds both the crest at 1.57 and the trough at 4.71. The turn is in radians, about 23
// degrees.
constexpr double Edge = 2 * M_PI / 60, Turn = 0.4;

// z = 0.2 sin x over a strip that is turned against the waves, with the crest at pi / 2 and the trough at 3 pi / 2.
Mesh Waves() {
    return Shapes::Patch(66, 16, [](double u, double v) {
        // Position on the strip before the turn: along starts at 0, across is centred on 0. The
        // height depends on x after the turn, so the rows of vertices run at a slant to the crest.
        const double along = 66 * Edge * u, across = 16 * Edge * (v - 0.5);
        const double x = along * std::cos(Turn) - across * std::sin(Turn);
        return GPointDouble(x, along * std::sin(Turn) + across * std::cos(Turn), 0.2 * std::sin(x));
    });
}

// The share of the wave's line at x, as far as it is on the strip, that has a line within an edge's length.
double Coverage(const Lines& lines, double x) {
    int covered = 0;
    for (int i = 0; i < 100; ++i) {
        // For a fixed x the strip's middle lies at y = x tan(Turn), and going across by d moves y
        // by d / cos(Turn). Dividing by 99 puts the first and last of the 100 samples right on the
        // two borders.
        const GPointDouble p(x, x * std::tan(Turn) + (i / 99.0 - 0.5) * 16 * Edge / std::cos(Turn), 0.2 * std::sin(x));
        covered += std::ranges::any_of(lines, [&](const Multiline& l) { return Polylines::DistanceTo(l, p) < Edge; });
    }
    return covered / 100.0;
}

TEST(ExtractFeatureLinesFromMesh, FollowsCrestsAndTroughs) {
    // At 0 nothing is smoothed, at 0.5 the copy is smoothed three times, and at 1 the derivatives
    // get 50 passes on top of that.
    for (const double intensity : {0.0, 0.5, 1.0}) {
        SCOPED_TRACE(intensity);
        const double wanted = intensity == 0.0 ? 0.95 : 0.75;  // smoothing bends the strip along its fixed borders
        Mesh mesh = Waves();
        const auto [lines, code] = ExtractFeatureLinesFromMesh::Compute({mesh, intensity});
        ASSERT_EQ(code, ExitCode::Success);
        EXPECT_GE(Coverage(lines.RidgeLines, M_PI / 2), wanted);
        EXPECT_GE(Coverage(lines.ValleyLines, 3 * M_PI / 2), wanted);
        EXPECT_EQ(Coverage(lines.ValleyLines, M_PI / 2), 0.0);
        // An edge of this length sags below the sine by at most 0.2 * Edge * Edge / 8, about
        // 0.0003, so the tolerance allows for points inside edges but for little else.
        for (const Multiline& line : lines.RidgeLines)  // on the mesh itself, not on the smoothed one
            for (const GPointDouble& p : line) EXPECT_NEAR(p.z, 0.2 * std::sin(p.x), 1e-3);

        mesh.FlipTriangleRotation(false, false);  // the normals of the first call are stale now
        const auto [flipped, flippedCode] = ExtractFeatureLinesFromMesh::Compute({mesh, intensity});
        // With the normals on the other side, convex and concave change places: the crest must now
        // come out as a valley and the trough as a ridge.
        EXPECT_GE(Coverage(flipped.ValleyLines, M_PI / 2), wanted);
        EXPECT_GE(Coverage(flipped.RidgeLines, 3 * M_PI / 2), wanted);
    }
}

TEST(ExtractFeatureLinesFromMesh, ClosesTheRimOfACrater) {
    Mesh mesh = Shapes::Sheet(40, 40, [](double x, double y) {
        // The height peaks at a distance of 12 from a centre that lies off the grid's vertices, so
        // the rim is a circle about 75.4 long that crosses the edges irregularly.
        return 2 * std::exp(-std::pow((std::hypot(x - 20.2, y - 19.9) - 12) / 4, 2));
    });
    const auto [lines, code] = ExtractFeatureLinesFromMesh::Compute({mesh});
    ASSERT_FALSE(lines.RidgeLines.empty());
    // Other ridges may be found beside the rim, so the longest one is taken.
    const Multiline rim = std::ranges::max(lines.RidgeLines, {}, &Multiline::GetLength);
    EXPECT_TRUE(rim.IsClosed());
    EXPECT_NEAR(rim.GetLength(), 2 * M_PI * 12, 1.0);
}

TEST(ExtractFeatureLinesFromMesh, LeavesTrianglesThatAreTurnedOverAsTheyAre) {
    Mesh mesh = Waves();
    // Compute turns triangles alike in a mesh of its own. The lines must come out as if nothing
    // were turned over, while the caller's mesh keeps its corners.
    for (const int t : {300, 301, 900}) mesh.Convert().Triangles[t]->Invert(0);
    const std::vector<GPointDouble> corners = CornersOf(mesh);
    const auto [lines, code] = ExtractFeatureLinesFromMesh::Compute({mesh});
    EXPECT_GE(Coverage(lines.RidgeLines, M_PI / 2), 0.95);
    EXPECT_EQ(CornersOf(mesh), corners);
}

TEST(ExtractFeatureLinesFromMesh, AsksForNoSelection) {
    Mesh mesh = Waves();
    // The intensity of 0.5 leads through the smoothed copy, the step that depends on a selection.
    const auto lengthOfRidges = [&] {
        double length = 0.0;
        for (const Multiline& line : ExtractFeatureLinesFromMesh::Compute({mesh, 0.5}).Output.RidgeLines)
            length += line.GetLength();
        return length;
    };
    const double length = lengthOfRidges();
    mesh.UnselectAllVertices();
    mesh.UnselectAllTriangles();
    // Exact equality also requires that the first call leaves nothing behind that changes the
    // second.
    EXPECT_EQ(lengthOfRidges(), length);
}

TEST(ExtractFeatureLinesFromMesh, AsksForNoUnit) {
    ExpectSameInAnyUnit(Waves().Convert(), [](Mesh part, double) {
        // An intensity of 0.2 gives 2 * 3 * 0.2 = 1.2, cut down to one smoothing of the copy, so
        // that step is compared between units as well.
        const auto [lines, code] = ExtractFeatureLinesFromMesh::Compute({part, 0.2});
        EXPECT_FALSE(lines.RidgeLines.empty());
        std::vector<GPointDouble> points;
        for (const Multiline& line : lines.RidgeLines) points.insert(points.end(), line.begin(), line.end());
        return points;
    });
}

TEST(ExtractFeatureLinesFromMesh, FindsNothingOnAPlaneAndTellsWhatIsWrong) {
    Mesh plane = Shapes::Sheet(8, 8);
    const auto [lines, code] = ExtractFeatureLinesFromMesh::Compute({plane});
    EXPECT_EQ(code, ExitCode::Success);
    EXPECT_TRUE(lines.RidgeLines.empty() && lines.ValleyLines.empty());

    const auto codeOf = [](Mesh mesh, double intensity, Thermometer* gauge = nullptr) {
        const auto [output, result] = ExtractFeatureLinesFromMesh::Compute({mesh, intensity, gauge});
        return result;
    };
    // NaN fails both comparisons of the range test, which is negated as a whole and therefore
    // rejects it too.
    for (const double bad : {-0.001, 1.001, std::nan("")})
        EXPECT_EQ(codeOf(plane, bad), ExitCode::InvalidSmoothingIntensity);

    Shapes::Arrays withStray = Shapes::ToArrays(Shapes::Sphere(1));
    // The stray vertex lies within the sphere's bounding box, so the clean-up of unused vertices
    // keeps it.
    withStray.points.emplace_back(0, 0, 0);
    EXPECT_EQ(codeOf(Shapes::FromArrays(withStray.points, withStray.triangles), 0.5), ExitCode::Success);
    // At 0.5 there are no passes over the derivatives and the stray vertex does no harm. At 0.51
    // there is one, (1.02 - 1) * 50, and it refuses a vertex without a triangle.
    EXPECT_EQ(codeOf(Shapes::FromArrays(withStray.points, withStray.triangles), 0.51), ExitCode::StepFailed);

    const HandledExceptions handled;
    StoppingGauge gauge;
    EXPECT_EQ(codeOf(plane, 0.0, &gauge), ExitCode::StepFailed);
}

// A ridge from y = 2.1 across a flat sheet, by curvatures that are made up; the columns given are without curvature.
Lines TraceBrokenRidge(const std::set<int>& flatColumns, double slope = 0.0) {
    const GPolyhedron mesh = Shapes::Sheet(30, 6);
    Curvatures curvatures(mesh.Vertices.size());
    for (const MeshVertex* const v : mesh.Vertices) {
        VertexCurvatureInfo& record = curvatures[v->TableIndex];
        // Directions alternate with the index, and the extremality changes its sign along with
        // them. Their product stays the same, so the ridge may not depend on which way a direction
        // points.
        const double way = v->TableIndex % 2 ? 1.0 : -1.0;
        record.Kappa1 = flatColumns.contains(int(v->Position.x)) ? 0.0 : 1.0;
        record.Direction1 = way * GVector3(-slope, 1, 0).Normalized();
        // This is linear in the position, so interpolation along an edge finds the zero at y = 2.1
        // + slope * x exactly.
        record.Cubic1 = (2.1 + slope * v->Position.x - v->Position.y) * way;
        // With the norm equal to y, the value that a point of the line receives must be its own y.
        record.CubicNorm = v->Position.y;
        record.Normal = GVector3::ZDir;
    }
    return TraceFeatureLines(mesh, curvatures, Kind::Ridge, FindFeatureCrossings(mesh, curvatures, Kind::Ridge));
}

TEST(FeatureLineTracing, RunsThroughTheZerosFromBorderToBorder) {
    // The line climbs from y = 2.1 to 4.2 over the 30 columns and so changes rows twice.
    const Lines lines = TraceBrokenRidge({}, 0.07);
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NEAR(lines[0].GetLength(), 30 * std::hypot(1.0, 0.07), 1e-3);
    for (const auto* const v : lines[0].Convert().GetVertices()) {
        EXPECT_NEAR(v->Position.y, 2.1 + 0.07 * v->Position.x, 1e-5);
        EXPECT_NEAR(v->Colour.GetValueFloat(), v->Position.y, 1e-5);
    }
}

TEST(FeatureLineTracing, ClosesShortGapsOnly) {
    // A flat column takes away the crossings of every edge that touches it. Columns 10 to 13 leave
    // a gap from x = 9 to 14, within reach of a bridge of five vertices; columns 10 to 17 leave
    // one from 9 to 18, which is not.
    const struct {
        const char* name;
        std::set<int> flatColumns;
        std::size_t lines;
    } cases[] = {{"around one vertex", {10}, 1},
                 {"by a bridge", {10, 11, 12, 13}, 1},
                 {"several", {5, 10, 11, 12, 20}, 1},
                 {"too far", {10, 11, 12, 13, 14, 15, 16, 17}, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Lines lines = TraceBrokenRidge(c.flatColumns);
        ASSERT_EQ(lines.size(), c.lines);
        if (c.lines == 1) {
            // Repairs lead through vertices, for example at y = 2 instead of 2.1, which makes the
            // line slightly longer than 30.
            EXPECT_NEAR(lines[0].GetLength(), 30.0, 0.4);
        }
    }
}

TEST(FeatureLineTracing, LetsThreeLinesMeetInAJunction) {
    // A triangle and its three neighbours; the curvature grows from each vertex towards the middle.
    const GPolyhedron mesh = Shapes::FromArrays({{2, 0, 0}, {-1, 2, 0}, {-1, -2, 0}, {2, 4, 0}, {-4, 0, 0}, {2, -4, 0}},
                                                {{1, 0, 3}, {0, 1, 2}, {2, 1, 4}, {0, 2, 5}});
    Curvatures curvatures(mesh.Vertices.size());
    for (const MeshVertex* const v : mesh.Vertices) {
        curvatures[v->TableIndex].Kappa1 = v->TableIndex < 3 ? 1.0 : 0.0;
        curvatures[v->TableIndex].Cubic1 = 1.0;
        // Each growth points to the origin, so the ways of any two inner vertices oppose each
        // other and all three inner edges are crossed. The outer vertices have no curvature, so no
        // other edge is.
        curvatures[v->TableIndex].Direction1 = -GVector3(v->Position).Normalized();
    }
    const Lines lines =
        TraceFeatureLines(mesh, curvatures, Kind::Ridge, FindFeatureCrossings(mesh, curvatures, Kind::Ridge));
    ASSERT_EQ(lines.size(), 3u);
    // The crossings are the midpoints (0.5, 1), (-1, 0) and (0.5, -1), whose mean is the origin.
    // The line traced from an outer triangle ends there; those traced from the junction start
    // there.
    for (const Multiline& line : lines)
        EXPECT_TRUE(line.GetFirstPoint().IsEqual({}) || line.GetLastPoint().IsEqual({}));
}

TEST(ExtractFeatureLinesFromMesh, CopesWithHardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // At 0.6 both the mesh copy and the derivatives are smoothed; at 0 neither is.
        for (const double intensity : {0.0, 0.6}) {
            const auto [output, code] = ExtractFeatureLinesFromMesh::Compute({mesh, intensity});
            if (!c.Succeeds(code == ExitCode::Success, {"empty"})) continue;
            for (const Lines* const lines : {&output.RidgeLines, &output.ValleyLines})
                for (const Multiline& line : *lines) EXPECT_TRUE(line.GetPointCount() > 1 && IsFinite(line.Convert()));
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
