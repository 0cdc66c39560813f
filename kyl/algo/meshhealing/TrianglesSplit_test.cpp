// The search for crossings, and the cuts along them.
#include "kyl/algo/meshhealing/TrianglesSplit.h"

#include <cmath>
#include <numbers>
#include <random>

#include <gtest/gtest.h>

#include "kyl/algo/meshhealing/CutTriangles_internal.h"
#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using namespace SelfIntersection;
using namespace Testing;
using namespace Testing::Shapes;
using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

// No two triangles share a vertex: triangle i owns the points 3i to 3i + 2. So the edges here are
// borders, and what touches does so by crossing, not by a link.
Mesh RandomTriangles(unsigned count, double size) {
    Random random(count);
    std::uniform_real_distribution<double> unit;
    const auto vector = [&] { return GVector3{unit(random), unit(random), unit(random)}; };
    Arrays arrays;
    for (unsigned i = 0; i < count; ++i) {
        // One random place per triangle keeps its corners close together. Each coordinate of a
        // corner lies between that of the place and size more, so a small size gives few crossings
        // and a large one many.
        const GPointDouble place(vector());
        for (int k = 0; k < 3; ++k) arrays.points.push_back(place + size * vector());
        arrays.triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    return FromArrays(arrays.points, arrays.triangles);
}

// A flat fan of 375 triangles, and 125 that lie on some of these but have no links to them.
Mesh FanWithRepeats() {
    Arrays arrays{{{0, 0, 0}}, {}};
    for (unsigned i = 0; i < 375; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / 375;
        arrays.points.push_back({std::cos(angle), std::sin(angle), 0.0});
        // The remainder closes the fan: for i = 374 the triangle is {0, 375, 1}.
        arrays.triangles.push_back({0, i + 1, (i + 1) % 375 + 1});
    }
    // Every third triangle comes again with the same corners, i = 0, 3, ... 372. That makes 375 +
    // 125 = 500, the number that the test below loops over.
    for (unsigned i = 0; i < 375; i += 3) arrays.triangles.push_back(arrays.triangles[i]);
    return FromArrays(arrays.points, arrays.triangles);
}

// Two cones of 250 slivers each, some of which are turned over.
Mesh CrossingCones() {
    Arrays arrays;
    for (const double aside : {0.0, 0.4}) {
        // The index of this cone's tip, 0 and then 251. Its rim follows directly, from apex + 1 to
        // apex + 250.
        const auto apex = unsigned(arrays.points.size());
        arrays.points.push_back({aside, 0.2 * aside, 1.0});
        for (unsigned i = 0; i < 250; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / 250;
            arrays.points.push_back({aside + std::cos(angle), std::sin(angle), 0.1 * aside});
            arrays.triangles.push_back({apex, apex + 1 + i, apex + 1 + (i + 1) % 250});
            // Turns over i = 7, 57, 107, 157 and 207 of each cone, so that neighbours there run
            // through their common edge the same way.
            if (i % 50 == 7) std::swap(arrays.triangles.back()[1], arrays.triangles.back()[2]);
        }
    }
    return FromArrays(arrays.points, arrays.triangles);
}

// Cutting must not change the area, so each test that cuts through here checks that too, relative
// to the whole. A piece lost or made twice shows up, unless it is smaller than a millionth of the
// mesh.
Mesh Split(const Mesh& mesh, const std::vector<TriangleIntersection>& cuts) {
    const auto [output, code] = TrianglesSplit::Compute({&mesh, &cuts, 1e-6, true});
    EXPECT_EQ(code, TrianglesSplit::ExitCode::Success);
    EXPECT_NEAR(output.Mesh.ComputeSurface(), mesh.ComputeSurface(), 1e-6 * mesh.ComputeSurface());
    return output.Mesh;
}

// Sums the edges that have exactly so many triangles: 1 is a border, 2 an ordinary inner edge, 4 a
// place where two surfaces cross and are both cut.
double LengthOfEdges(const Mesh& mesh, std::size_t triangles) {
    double length = 0.0;
    const auto [output, code] = ExtractEdgeInfo::Compute({&mesh});
    for (const auto& [signature, edge] : output.Edges)
        if (edge.Triangles.size() == triangles)
            length += (edge.FirstVertex->Position - edge.SecondVertex->Position).Length();
    return length;
}

TEST(SelfIntersection, FindsThePairsThatTestingAllFinds) {
    for (const Mesh& mesh : {RandomTriangles(500, 0.25), Mesh(CrumpledFan(500)), FanWithRepeats(), CrossingCones()}) {
        Pairs expected, found;
        // With a < b and both rising, the expected pairs come out sorted. The comparison below
        // thus also demands this order of the search, with the lower index first in each pair.
        for (std::uint32_t a = 0; a < 500; ++a)
            for (std::uint32_t b = a + 1; b < 500; ++b) {
                PotentialIntersection pair = MakeCandidate(mesh.GetTriangle(a), mesh.GetTriangle(b), 1e-6);
                if (TestCandidate(ComputeIntersectionTriTriType::All, pair, 1e-6)) expected.emplace_back(a, b);
            }
        std::vector<IntersectionTriTri> hits;
        IntersectionTriTri::GetIntersections(ComputeIntersectionTriTriType::All, mesh, hits, 1e-6, nullptr);
        for (const IntersectionTriTri& hit : hits) found.emplace_back(hit.First->TableIndex, hit.Second->TableIndex);
        // Guards against a test that passes because neither way finds anything.
        EXPECT_GT(expected.size(), 100u);
        EXPECT_EQ(found, expected);

        std::vector<PotentialIntersection> candidates;
        IntersectionTriTri::GetPotentialIntersections(mesh, candidates, nullptr);
        // The candidates are only a first choice, so there must be more of them than real hits.
        EXPECT_GT(candidates.size(), hits.size());
    }
    EXPECT_EQ(ComputeMinTriangleDimension(Box({3, 2, 4})), 2.0);
}

TEST(ComputeSelfIntersections, GivesTheOutlineOfAnOverlapAndNothingAfterAStop) {
    // Both triangles lie in the plane z = 0, so they overlap in an area and not along one line.
    // Its outline is the hexagon (2, 0), (4, 0), (5, 2), (4, 4), (2, 4), (1, 2).
    const Mesh star =
        FromArrays({{0, 0, 0}, {6, 0, 0}, {3, 6, 0}, {0, 4, 0}, {3, -2, 0}, {6, 4, 0}}, {{0, 1, 2}, {3, 4, 5}});
    const std::vector<TriangleIntersection> sides = ComputeSelfIntersections::Compute({&star}).Output.Intersections;
    ASSERT_EQ(sides.size(), 6u);
    // The ends must be equal to the last bit, not just near, and the remainder joins the sixth
    // side to the first.
    for (std::size_t i = 0; i < 6; ++i) EXPECT_EQ(sides[i].Segments[0].End(), sides[(i + 1) % 6].Segments[0].Origin());

    StoppingGauge gauge;
    EXPECT_EQ(ComputeSelfIntersections::Compute({.Mesh = &star, .TheThermometer = &gauge}).ExitCode,
              ComputeSelfIntersections::ExitCode::Error);
    // Neighbours in a closed surface touch at their common edges and corners, which must not count
    // as crossings.
    const Mesh sphere = Sphere(2);
    EXPECT_EQ(ComputeSelfIntersections::Compute({&sphere}).ExitCode,
              ComputeSelfIntersections::ExitCode::NoIntersectionDetected);
}

TEST(TrianglesSplit, MakesEdgesOfFourTrianglesOfAllCrossings) {
    const Mesh mesh = RandomTriangles(40, 1.0);
    const std::vector<TriangleIntersection> cuts = ComputeSelfIntersections::Compute({&mesh}).Output.Intersections;
    double length = 0.0;
    // Triangles in random positions cross in a single segment, so the first one holds the whole
    // length.
    for (const TriangleIntersection& cut : cuts) length += cut.Segments[0].GetLength();
    ASSERT_GT(cuts.size(), 10u);

    const Mesh split = Split(mesh, cuts);
    // Along a crossing each of the two triangles has a piece on either side, which makes four at
    // that edge. If the pieces did not share their vertices, this length would fall short.
    EXPECT_NEAR(LengthOfEdges(split, 4), length, 1e-5);
    // The cuts may divide the old borders but must not add any, as a crack would.
    EXPECT_NEAR(LengthOfEdges(split, 1), LengthOfEdges(mesh, 1), 1e-5);
}

// The corners of a square lie on a circle: there, a triangulation may choose either diagonal.
TEST(TrianglesSplit, CutsTrianglesThatLieOnEachOtherIntoTheSamePieces) {
    // Turning the figure changes the rounding, and with it which diagonal a triangulation would
    // prefer.
    for (double angle = 0.0; angle < 3.0; angle += 0.3) {
        std::vector<GPointDouble> corners{{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}};
        for (GPointDouble& p : corners)
            p = {std::cos(angle) * p.x - std::sin(angle) * p.y, std::sin(angle) * p.x + std::cos(angle) * p.y, 0.0};
        const Mesh mesh = FromArrays(corners, {{0, 1, 2}, {3, 4, 5}});
        const Mesh split = Split(mesh, ComputeSelfIntersections::Compute({&mesh}).Output.Intersections);
        // Each triangle has area 2 and they share a unit square, so 2 + 2 - 1 = 3 remains once
        // doubles are gone. With different diagonals the pieces would not match, and the sum would
        // stay at 4.
        EXPECT_NEAR(SuppressDoubleTriangles::Compute({&split}).Output.Mesh.ComputeSurface(), 3.0, 1e-6) << angle;
    }
}

TEST(TrianglesSplit, AWholeTownLeavesItsGroundPlansInOneTriangle) {
    constexpr unsigned Streets = 12;
    // The ground reaches to x + y = 29, while the farthest house corner is at 11.6 + 11.4 = 23. So
    // the 144 houses lie wholly inside it.
    Arrays town{{{-1, -1, 0}, {30, -1, 0}, {-1, 30, 0}}, {{0, 1, 2}}};
    for (unsigned house = 0; house < Streets * Streets; ++house) {
        const double x = house % Streets, y = house / Streets;
        const unsigned first = unsigned(town.points.size());
        for (const GVector3& way : {GVector3(0, 0, 0), {0.6, 0, 0}, {0.6, 0.4, 0}, {0, 0.4, 0}})
            town.points.push_back(GPointDouble(x, y, 0) + way);
        town.triangles.push_back({first, first + 1, first + 2});
        town.triangles.push_back({first, first + 2, first + 3});
    }
    const Mesh mesh = FromArrays(town.points, town.triangles);
    const Mesh split = Split(mesh, ComputeSelfIntersections::Compute({&mesh}).Output.Intersections);
    // Only the area of the ground may remain. That needs every house to be cut into the same
    // triangles as the ground beneath it.
    EXPECT_NEAR(SuppressDoubleTriangles::Compute({&split}).Output.Mesh.ComputeSurface(), 0.5 * 31 * 31, 1e-6);
}

// There a vertex may lie on two edges of a triangle.
TEST(TrianglesSplit, LosesNothingWhereCutsPassACornerByAFewTolerances) {
    for (const int cells : {1, 4})
        for (const double y : {-2.5e-6, 1.5e-6, 3e-6})
            for (const double z : {-1.2e-6, 2e-6}) {
                SCOPED_TRACE(testing::Message() << cells << " cells, " << y << ", " << z);
                // The second cube is moved by half its size along x, but by only one to three
                // tolerances of the cut along y and z. So faces and edges nearly coincide without
                // doing so.
                const Mesh mesh = Together(GriddedCube(cells), GriddedCube(cells, 1.0, {0.5, y, z}));
                const Mesh split = Split(mesh, ComputeSelfIntersections::Compute({&mesh}).Output.Intersections);
                // Closed cubes have no border, and a proper cut gives edges of two or four
                // triangles. One or three would mean a lost piece, so the sum must be exactly
                // zero.
                EXPECT_EQ(LengthOfEdges(split, 1) + LengthOfEdges(split, 3), 0.0);
            }
}

TEST(TrianglesSplit, CutsWhereAVertexNearACornerHasTwoPlaces) {
    Mesh mesh = FromArrays(
        {{8, 3, 0}, {20, 3, 0}, {0, 6, 0}, {31, 7, 0}, {7, 4, 0}, {21, 3, 0}, {18, 7, 0}, {26, 2, 0}, {29, 4, 0}},
        {{0, 1, 2}, {3, 4, 5}, {6, 7, 8}});
    // The tolerance is as large as some gaps between corners: (20, 3) and (21, 3) are 1 apart, (8,
    // 3) and (7, 4) about 1.41. Split has a fixed tolerance of 1e-6, so the cut is called
    // directly.
    const auto found = ComputeSelfIntersections::Compute({.Mesh = &mesh, .Tolerance = 1.6}).Output;
    const CutTriangles cut =
        CutTriangles::Compute(mesh.Convert(), found.Intersections, 1.6, CutTriangles::Corners::Share, nullptr);
    EXPECT_TRUE(cut.IsComplete);
    EXPECT_FALSE(cut.Pieces.empty());
}

// A sliver that lies on two others would else be cut into the same pieces as they.
TEST(TrianglesSplit, GivesNoSliverTwice) {
    // Three times the tolerance, so the sliver counts as having a height. Its area is 3e-6 beside
    // 10 for the others, so Split's area check, which allows 1e-5, passes without it.
    const double height = 3e-6;
    const Mesh mesh =
        FromArrays({{0, 0, 0}, {1, height, 0}, {-1, height, 0}, {0, 10, 0}}, {{0, 1, 2}, {1, 0, 3}, {0, 2, 3}});
    const auto [found, code] = ComputeSelfIntersections::Compute({&mesh, 1e-6});
    EXPECT_EQ(Split(mesh, found.Intersections).GetTriangleCount(), 2u);
}

TEST(TrianglesSplit, CutsOneTriangleInEachWayWithoutCrackOrFold) {
    // The second triangle is a neighbour across the edge from (0, 0) to (4, 0). The third lies far
    // off and only serves as the partner that a cut must name.
    Mesh mesh = FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {2, -3, 0}, {9, 9, 9}, {9, 8, 9}, {8, 9, 9}},
                           {{0, 1, 2}, {1, 0, 3}, {4, 5, 6}});
    // The texture coordinates equal x and y of the corners; the first is left as it is made, and
    // the check relies on its being (0, 0). After a cut, any new corner can thus be checked
    // against its own position.
    auto* const uv = new Data::ExtraData::TriangleUVCoords;
    uv->SetCoords(1, {4, 0});
    uv->SetCoords(2, {0, 4});
    mesh.GetTriangle(0).ExtraData.AddExtraData(*uv);
    const struct {
        const char* name;
        SimpleSegment cut;
        // With n new points inside and b points on the outline, corners included, a triangle falls
        // into 2n + b - 2 pieces. From an edge inwards that is 2 + 4 - 2 = 4, so 3 are added.
        // Within the common edge both neighbours become 3, which adds 4.
        std::uint32_t added;
    } cases[] = {
        {"a point inside", {{1, 1, 0}, {1, 1, 0}}, 2},
        {"a point next to a corner", {{5e-7, 5e-7, 0}, {5e-7, 5e-7, 0}}, 0},
        {"a whole edge", {{0, 0, 0}, {4, 0, 0}}, 0},
        {"within an edge that has a neighbour", {{1, 0, 0}, {3, 0, 0}}, 4},
        {"beyond two edges", {{-1, 1, 0}, {5, 1, 0}}, 2},
        {"from an edge inwards", {{0, 1, 0}, {1, 1, 0}}, 3},
        {"inside, passing a corner", {{1, 1, 0}, {3, 0.1, 0}}, 4},
        {"above the plane", {{1, 1, 1}, {2, 1, 1}}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Mesh split = Split(mesh, {{{&mesh.GetTriangle(0), &mesh.GetTriangle(2)}, {c.cut}}});
        EXPECT_EQ(split.GetTriangleCount(), 3 + c.added);
        ExpectSound(split);
        // One for the joined pair and one for the triangle apart, both without holes. A crack or a
        // hole would change the sum.
        EXPECT_EQ(EulerNumber(split), 2);
        for (Triangle* const t : split.GetTriangles())
            if (const auto* const coordinates = Data::Surface::TextureCoordinatesOf(*t))
                for (unsigned short k = 0; k < 3; ++k) {
                    EXPECT_NEAR(coordinates->GetCoords(k).x, t->Corner(k).x, 1e-5);
                    EXPECT_NEAR(coordinates->GetCoords(k).y, t->Corner(k).y, 1e-5);
                }
    }

    const std::vector<TriangleIntersection> none, foreign{{{&mesh.GetTriangle(0), nullptr}, {}}};
    // Without cuts the result shares the data of the input instead of being built anew.
    EXPECT_TRUE(TrianglesSplit::Compute({&mesh, &none}).Output.Mesh.IsShallowCopy(mesh));
    EXPECT_EQ(TrianglesSplit::Compute({&mesh, &foreign}).ExitCode, TrianglesSplit::ExitCode::Error);
}

TEST(TrianglesSplit, CutsWhatMeetsATriangleWithoutAPlaceOrAnArea) {
    const Mesh mesh = FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {1, 1, -1}, {1, 2, -1}, {NAN, NAN, NAN}},
                                 {{0, 1, 2}, {3, 4, 5}, {1, 0, 1}});
    // The cut runs from an edge of the first triangle to a point inside, which divides it into
    // four. What it meets is unfit to be cut, but must not keep the first triangle from being so.
    const auto cutWith = [&](unsigned other) {
        const std::vector<TriangleIntersection> cuts{
            {{&mesh.GetTriangle(0), &mesh.GetTriangle(other)}, {{{1, 0, 0}, {1, 1, 0}}}}};
        return TrianglesSplit::Compute({&mesh, &cuts, 1e-6, true}).Output.Mesh.GetTriangleCount();
    };
    EXPECT_EQ(cutWith(1), 5u);
    EXPECT_EQ(cutWith(2), 5u);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
