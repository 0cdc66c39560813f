/*
 * Meshes sampled boxes, cans, plates and strips with polylines as constraints and compares the
 * result with figures known beforehand: volume, area and the length of the lines. LengthAlong
 * measures how much of the lines the mesh really has as edges, and LengthOf how much there is to
 * have, so the two together show whether a line got in whole. What didn't get in must stand in
 * NonInsertedLines. Further tests call the extractor's own steps directly, and the last ones run
 * the meshing on degenerate clouds and lines.
 */
#include "kyl/algo/reconstruction/constraint/MeshWithConstraintLines.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = MeshWithConstraintLines::ExitCode;
using std::numbers::pi;

// Each of the four pairs (a, b) gives one edge along x, one along y and one along z, which makes
// the 12 edges without a duplicate, 240 long in total.
std::vector<Multiline> EdgesOfCube() {  // from -10 to 10
    std::vector<Multiline> edges;
    for (const double a : {-10.0, 10.0})
        for (const double b : {-10.0, 10.0})
            edges.insert(edges.end(),
                         {{{-10, a, b}, {10, a, b}}, {{a, -10, b}, {a, 10, b}}, {{a, b, -10}, {a, b, 10}}});
    return edges;
}

// A polygon of 40 sides, 9 degrees apart. The index wraps at 40, so that the last point equals the
// first exactly; the sine of a computed full turn would miss zero by rounding and leave the line
// open.
Multiline Circle(double radius, double z) {
    std::vector<GPointDouble> points;
    for (int i = 0; i <= 40; ++i)
        points.push_back({radius * std::cos(i % 40 * pi / 20), radius * std::sin(i % 40 * pi / 20), z});
    return Multiline(points);
}

double LengthOf(const std::vector<Multiline>& lines) {
    double length = 0.0;
    for (const Multiline& line : lines) length += line.GetLength();
    return length;
}

// Of the edges that lie on a segment of the lines.
double LengthAlong(const Mesh& mesh, const std::vector<Multiline>& lines) {
    double length = 0.0;
    for (const Multiline& line : lines)
        for (unsigned i = 1; i < line.GetPointCount(); ++i) {
            const GPointDouble &a = line[i - 1], &b = line[i];
            // By the triangle inequality, the way from a to b over p is only as short as the
            // segment when p lies on it. The limit is loose sideways: at the middle of a segment
            // of length 2, an offset h adds about h * h, so that about 3e-5 still passes.
            const auto isOn = [&](const GPointDouble& p) {
                return (p - a).Length() + (b - p).Length() < (b - a).Length() + 1e-9;
            };
            // An edge between two triangles is met once from each, so it counts half each time; a
            // border edge is met once and counts in full. Both ends must lie on the same segment.
            for (const Triangle* const t : mesh.GetTriangles())
                for (int k = 0; k < 3; ++k)
                    if (isOn(t->Corner(k)) && isOn(t->Corner((k + 1) % 3)))
                        length += (t->Corner(k) - t->Corner((k + 1) % 3)).Length() * (t->Neighbor[k] ? 0.5 : 1.0);
        }
    return length;
}

TEST(MeshWithConstraintLines, SolidsGetTheirSharpEdges) {
    Clouds::Points can = VerticesOf(Shapes::Tube(10.0, 20.0, 80, 25));
    // Discs of points on the whole coordinates close the can at both ends. Points near the rim are
    // left out: (6, 8), for example, is at distance 10, on the circle itself.
    for (int x = -10; x <= 10; ++x)
        for (int y = -10; y <= 10; ++y)
            if (std::hypot(x, y) < 9.8) can.insert(can.end(), {GPointDouble(x, y, 0), GPointDouble(x, y, 20)});
    // The cube is centred at the origin, so a point's own position leads outwards. It is oblique
    // to the face, but on the right side: at (10, 3, -4) its product with the face's normal (1, 0,
    // 0) is 10.
    const auto outwards = [](const GPointDouble& p) { return GVector3(p); };
    const struct {
        const char* name;
        PointCloud cloud;
        std::vector<Multiline> lines;
        double volume;
    } cases[] = {
        {"scattered", Clouds::From(SurfacePoints::Box(32000)), EdgesOfCube(), 8000.0},
        {"grid with normals",
         Clouds::WithNormals(Clouds::From(VerticesOf(Shapes::GriddedCube(20, 20.0, {-10, -10, -10}))), outwards),
         EdgesOfCube(), 8000.0},
        {"can", Clouds::From(can), {Circle(10.0, 0.0), Circle(10.0, 20.0)}, 2000.0 * pi},
    };
    for (const auto& [name, cloud, lines, volume] : cases) {
        SCOPED_TRACE(name);
        // A triangle size of 0 stands for three times the distance, here 3.
        const auto [output, code] = MeshWithConstraintLines::Compute({cloud, lines, 1.0, 0.0, true});
        ASSERT_EQ(code, ExitCode::Success);
        ExpectSolid(output.Mesh);
        // The margin also has to cover the can's rims, which are polygons: 40 sides enclose 312.9
        // instead of 314.2, about 0.4 percent less.
        EXPECT_NEAR(output.Mesh.ComputeVolume(), volume, 0.01 * volume);
        EXPECT_NEAR(LengthAlong(output.Mesh, lines), LengthOf(lines), 1e-6);
        EXPECT_TRUE(output.NonInsertedLines.empty());
        // With vertices about 1 apart, a line has about one edge per unit of length and a triangle
        // on either side of it. The cube's 240 thus ask for more than 480.
        EXPECT_GT(double(output.TrianglesAroundLines.size()), 2.0 * LengthOf(lines));
        EXPECT_TRUE(MeshWithConstraintLines::Compute({cloud, lines, 1.0}).Output.Mesh.IsClosed());  // without filling
    }
}

// At the corners of an octagonal bore through a plate, one of the three faces fills more than half a turn.
TEST(MeshWithConstraintLines, ABoreGetsItsEdges) {
    constexpr double Half = 10.0, Bore = 4.0, Top = 3.0;
    // Bore is the distance of the walls from the axis, not that of the corners. Half a wall is 4 *
    // tan(22.5°) = 1.66 wide, and the corners are 4.33 away.
    const double halfWall = Bore * std::tan(pi / 8);
    const auto wallAt = [](int eighth) { return GVector3(std::cos(eighth * pi / 4), std::sin(eighth * pi / 4), 0); };

    Random random(1);
    Clouds::Points points;
    std::vector<GVector3> normals;
    // A wall is 2 * halfWidth by 6, so 60 * halfWidth points make 5 per unit of area. The sign
    // turns the normals of the bore towards its axis, since the solid lies around it.
    const auto scatter = [&](const GVector3& outwards, double distance, double halfWidth, double sign) {
        const GVector3 along = Cross(GVector3::ZDir, outwards);
        for (int i = 0; i < 60 * halfWidth; ++i) {
            const double aside = random.Number(-halfWidth, halfWidth), height = random.Number(-Top, Top);
            points.push_back(GPointDouble(outwards * distance) + along * aside + GVector3::ZDir * height);
            normals.push_back(outwards * sign);
        }
    };
    for (int i = 0; i < 8; ++i) scatter(wallAt(i), Bore, halfWall, -1);
    for (int i = 0; i < 8; i += 2) scatter(wallAt(i), Half, Half, 1);
    // Half of the 4000 go to each face of 20 by 20, which gives the same 5 per unit of area as on
    // the walls.
    for (int i = 0; i < 4000; ++i) {
        const GPointDouble p = random.Point({-Half, -Half, 0}, {Half, Half, 0});
        // Inside the octagon, all three measures are below 4. (3, 2) gives 3.54 at most and is
        // dropped, while (3, 3) gives 4.24 by the diagonal walls and stays.
        if (std::max({std::abs(p.x), std::abs(p.y), (std::abs(p.x) + std::abs(p.y)) / std::sqrt(2.0)}) < Bore) continue;
        const GVector3 up(0, 0, i % 2 ? Top : -Top);
        points.push_back(p + up);
        normals.push_back(up);
    }

    std::vector<Multiline> lines;
    const auto addEdges = [&](const std::vector<GPointDouble>& outline) {
        std::vector<GPointDouble> below, above;
        for (const GPointDouble& p : outline) {
            below.push_back(p - GVector3(0, 0, Top));
            above.push_back(p + GVector3(0, 0, Top));
            lines.push_back({below.back(), above.back()});
        }
        lines.insert(lines.end(), {Polylines::Polygon(below), Polylines::Polygon(above)});
    };
    std::vector<GPointDouble> ring;
    // The corner between walls i and i + 1: from the middle of wall i, half a wall further along
    // it. The first is (4, 1.66).
    for (int i = 0; i < 8; ++i) ring.emplace_back(wallAt(i) * Bore + Cross(GVector3::ZDir, wallAt(i)) * halfWall);
    addEdges(ring);
    addEdges({{-Half, -Half, 0}, {Half, -Half, 0}, {Half, Half, 0}, {-Half, Half, 0}});

    // Normals are matched by the order of the calls, not by position, so points and normals must
    // always be added in pairs.
    const PointCloud cloud = Clouds::WithNormals(
        Clouds::From(points), [&, next = 0u](const GPointDouble&) mutable { return normals[next++]; });
    // The octagon consists of 8 triangles of base 2 * halfWall and height Bore, 53.0 in all. That
    // leaves 6 * (400 - 53.0), about 2082.
    const double volume = 2.0 * Top * (4.0 * Half * Half - 8.0 * Bore * halfWall);
    // Points within half the distance of a line are taken out. At 2.5 that is 1.25 from either
    // side of a bore wall, and only a strip 0.8 wide keeps its points.
    for (const double distance : {1.0, 2.0, 2.5}) {  // the walls are 3.3 wide
        SCOPED_TRACE(distance);
        const auto [output, code] = MeshWithConstraintLines::Compute({cloud, lines, distance, 0.0, true});
        ASSERT_EQ(code, ExitCode::Success);
        ExpectSolid(output.Mesh, 0);
        EXPECT_TRUE(output.NonInsertedLines.empty());
        EXPECT_NEAR(output.Mesh.ComputeVolume(), volume, 0.03 * volume);
    }
}

// Neither by a whole patch, nor by parts of one.
TEST(MeshWithConstraintLines, ANarrowWavyStripIsNotFilledByItsBack) {
    for (const double height : {1.0, 1.5}) {
        SCOPED_TRACE(height);
        const auto at = [&](double x, double y) { return GPointDouble(x, y, height * std::sin(0.5 * x)); };
        const GPolyhedron strip = Shapes::Patch(8, 2, [&](double u, double v) { return at(6.0 * u, 2.0 * v); });
        const PointCloud cloud =
            Clouds::WithNormals(Clouds::From(VerticesOf(strip)), [](const GPointDouble&) { return GVector3::ZDir; });
        std::vector<GPointDouble> middle;
        for (int x = 0; x <= 6; ++x) middle.push_back(at(x, 1.0));
        const auto areaOf = [&](bool isFilled) {
            return MeshWithConstraintLines::Compute({cloud, {Multiline(middle)}, 1.0, 0.0, isFilled})
                .Output.Mesh.ComputeSurface();
        };
        // The strip is open, so its own border looks like a hole to the filling. A patch across it
        // would cover some 6 by 2 once more, far beyond the 5 percent allowed.
        EXPECT_NEAR(areaOf(true), areaOf(false), 0.05 * areaOf(false));
    }
}

TEST(MeshWithConstraintLines, ALineBetweenCloserOnesThanThePointsGetsItsEdges) {
    std::vector<Multiline> lines = EdgesOfCube();
    // The three lines fan out from one point, and neighbours are 0.1 * (x + 7) apart in y. Up to x
    // = 3 that is less than the distance of 1 between points.
    for (const double y : {0.0, 1.5, 3.0}) lines.push_back({{-7, 0, 10}, {8, y, 10}});
    const auto [output, code] =
        MeshWithConstraintLines::Compute({Clouds::From(SurfacePoints::Box(8000)), lines, 1.0, 0.0, true});
    ASSERT_EQ(code, ExitCode::Success);
    ExpectSolid(output.Mesh);
    EXPECT_TRUE(output.NonInsertedLines.empty());
}

TEST(MeshWithConstraintLines, WhatIsNoEdgeIsListed) {
    const auto roof = [](double, double y) { return -0.5 * std::abs(y - 10.3); };
    const PointCloud cloud = Clouds::From(VerticesOf(Shapes::Sheet(20, 20, roof)));
    const Multiline ridge = {{0, 10.3, 0}, {20, 10.3, 0}}, inTheAir = {{5, 5, 6}, {9, 5, 6}},
                    outside = {{90, 0, 0}, {93, 0, 0}};
    // The line of a single point has no segment. It is neither refused, as a line without points
    // would be, nor listed as missing.
    const auto [output, code] = MeshWithConstraintLines::Compute({cloud, {ridge, inTheAir, outside, {{1, 1, 1}}}, 1.0});
    ASSERT_EQ(code, ExitCode::Success);
    ExpectSound(output.Mesh);
    EXPECT_NEAR(LengthAlong(output.Mesh, {ridge}), 20.0, 1e-6);
    // 4 from the line in the air and 3 from the one outside. The length is compared rather than
    // the number, as a line may be listed in several segments.
    EXPECT_NEAR(LengthOf(output.NonInsertedLines), 7.0, 1e-6);
    for (const Multiline& line : output.NonInsertedLines)
        EXPECT_TRUE(line[0].x > 89.0 || std::abs(line[0].z - 6.0) < 1e-9);
}

// Some only become edges when holes are filled, and then lie on the border of a patch.
TEST(MeshWithConstraintLines, NoEdgeIsListedAsMissing) {
    std::vector<Multiline> lines;
    // The lines to y = 12, 16 and 20 leave the box's top, which ends at y = 10, so some segments
    // can't become edges.
    for (int y = 0; y <= 20; y += 4) lines.push_back({{-8, 0, 10}, {8, double(y), 10}});
    const auto output =
        MeshWithConstraintLines::Compute({Clouds::From(SurfacePoints::Box(8000)), lines, 1.0, 0.0, true}).Output;
    // Without a missing segment, the next check would hold for any mesh.
    EXPECT_FALSE(output.NonInsertedLines.empty());
    EXPECT_EQ(LengthAlong(output.Mesh, output.NonInsertedLines), 0.0);
}

TEST(MeshWithConstraintLines, RefusesBadInput) {
    const PointCloud cloud = Clouds::From({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}});
    const Multiline line = {{0, 0, 0}, {2, 0, 0}};
    // Both inputs are empty here; the cloud is checked first and decides the code.
    EXPECT_EQ(MeshWithConstraintLines::Compute({PointCloud(), {}}).ExitCode, ExitCode::EmptyCloud);
    EXPECT_EQ(MeshWithConstraintLines::Compute({cloud, {}}).ExitCode, ExitCode::EmptyMultilines);
    EXPECT_EQ(MeshWithConstraintLines::Compute({cloud, {line, Multiline()}}).ExitCode, ExitCode::EmptyMultilines);
    // All three points lie on the line, so none is left to mesh once those near it are taken out.
    EXPECT_EQ(MeshWithConstraintLines::Compute({cloud, {line}, 1.0}).ExitCode, ExitCode::SelectionFailed);
    EXPECT_EQ(cloud.GetPointCount(), 3u);

    const PointCloud box = Clouds::From(SurfacePoints::Box(8000));
    // Edges at the lines are about 1 long, so no triangle there keeps within 0.02.
    EXPECT_EQ(MeshWithConstraintLines::Compute({box, EdgesOfCube(), 1.0, 0.02}).ExitCode, ExitCode::EmptySurface);
}

TEST(MeshWithConstraintLines, ALineFarFromTheCloudIsListedAsItCame) {
    PointCloud cloud;
    for (const GPointDouble& p : SurfacePoints::Sphere(300)) cloud.AddPoint(p);
    // At a distance of 2, the line of 10,000 would be cut into some 5000 pieces, but it must be
    // listed as one segment.
    const auto [output, code] = MeshWithConstraintLines::Compute({cloud, {{{1e4, 0, 0}, {1e4, 1e4, 0}}}, 2.0});
    EXPECT_EQ(code, ExitCode::Success);
    EXPECT_EQ(output.NonInsertedLines.size(), 1u);
}

TEST(ConstraintLinesExtractor, LinesAreCutAtTheirCorners) {
    const std::pair<Multiline, std::size_t> cases[] = {
        {{{0, 0, 0}}, 0},
        {{{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}, 1},
        {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 1, 0}}, 2},
        {{{0, 0, 0}, {2, 0, 0}, {1, 0, 0}}, 2},
        {Circle(1.0, 0.0), 1},
    };
    // A turn of 90 degrees or a reversal cuts the line, while the circle's turns of 9 degrees
    // don't. The lengths must agree too, so that no part is lost or doubled.
    for (const auto& [line, count] : cases) {
        std::vector<Multiline> pieces;
        Data::Surface::ConstraintLinesExtractor_Internal::ReassembleMulti(line, pieces);
        EXPECT_EQ(pieces.size(), count);
        EXPECT_NEAR(LengthOf(pieces), line.GetLength(), 1e-12);
    }
}

// So that each gets the normal that the caller gave for that line.
TEST(ConstraintLinesExtractor, PiecesKnowTheirStraightLineWhereverOthersMeetIt) {
    Data::Surface::GPolyVolum volume(-9, -9, -9, 9, 9, 9);
    const std::vector<Multiline> lines = {
        {{-1, 0, 0}, {0, 0, 0}, {1, 0, 0}}, {{0, -1, 0}, {0, 0, 0}, {0, 1, 0}}, {{-1, 2, 0}, {1, 2, 0}}};
    std::vector<Data::Surface::ConstraintLinesExtractor_Internal::LinePiece> pieces;
    std::vector<Multiline> nonInserted;
    std::vector<Data::Surface::ConstraintLinesExtractor::TetraEdges> edges;
    ASSERT_TRUE(PrepareExtraction(lines, volume, pieces, nonInserted, edges, 0.5));
    std::vector<std::size_t> numbers;
    for (const auto& piece : pieces) numbers.push_back(piece.Straight);
    // The numbers run on over all lines. The first two are split where they meet at the origin,
    // yet both halves keep their line's number.
    EXPECT_EQ(numbers, (std::vector<std::size_t>{0, 0, 1, 1, 2}));
}

TEST(HardClouds, MeshWithConstraintLines) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The three points lie on the unit circle, as 0.96² + 0.28² = 1 and 0.8² + 0.6² = 1.
        const Multiline line = {c.At(1, 0, 0), c.At(0.96, 0.28, 0), c.At(0.8, 0.6, 0)};
        const auto [output, code] = MeshWithConstraintLines::Compute({cloud, {line}, 0.2 * c.size, 0.0, true});
        if (c.Succeeds(code == ExitCode::Success, {"empty", "one point", "all equal"})) c.ExpectSound(output.Mesh);
    });
}

TEST(HardLines, MeshWithConstraintLines) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        PointCloud cloud;
        // A flat grid of 15 by 15, whose step of 0.3 is also the point distance given below. The
        // division by 15 is one of integers and gives the row: i = 17 is at (-1.4, -1.7).
        for (int i = 0; i < 225; ++i) cloud.AddPoint(c.At(i % 15 * 0.3 - 2.0, i / 15 * 0.3 - 2.0, 0.0));
        const auto [output, code] = MeshWithConstraintLines::Compute({cloud, {line}, 0.3 * c.size, 0.0, true});
        if (!c.Succeeds(code == ExitCode::Success, {"empty"})) return;
        c.ExpectSound(output.Mesh);
        // The full grid would have 14 * 14 * 2 = 392 triangles, so a degenerate line may not cost
        // the greater part of the surface.
        EXPECT_GT(output.Mesh.GetTriangleCount(), 150u);
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
