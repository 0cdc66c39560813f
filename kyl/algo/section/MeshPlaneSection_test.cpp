/*
 * Cuts shapes whose sections can be worked out by hand, and checks the number, length, direction
 * and closedness of the polylines as well as the exit codes. Cut serves where Success is expected,
 * and the tests of failures call Compute themselves. A single plane takes another path through a
 * mesh with an octree than through one without, so BothRoads hands over the same shape in both
 * states, and both must pass the same checks. The last test needs no mesh: it checks which heights
 * GradientIsoValues picks from a range, a count and a step.
 */
#include "kyl/algo/section/MeshPlaneSection.h"

#include <gtest/gtest.h>

#include <limits>
#include <numbers>

#include "kyl/algo/section/GradientLines.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Section {
namespace {

using namespace Testing;
using ExitCode = MeshPlaneSection::ExitCode;
using Lines = std::vector<Multiline>;
constexpr GVector3 Up = GVector3::ZDir;

// A wrong exit code is recorded but doesn't stop the test, so callers assert the number of lines
// before they index them.
Lines Cut(const MeshPlaneSection::Input& input) {
    auto [output, code] = MeshPlaneSection::Compute(input);
    EXPECT_EQ(code, ExitCode::Success);
    return output.Multilines;
}

// The mesh as it is, and with its search octree.
std::vector<Mesh> BothRoads(GPolyhedron shape) {
    // Index 0 stays without a tree and index 1 gets one. Comparisons of the two roads rely on this
    // order.
    std::vector<Mesh> meshes{Mesh(std::move(shape))};
    meshes.push_back(meshes[0].Clone());
    meshes[1].CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return meshes;
}

TEST(MeshPlaneSection, CutsASphereIntoCirclesInOrderOnAnyNumberOfThreads) {
    const Mesh sphere(Shapes::Sphere(5));
    // The length 2 of the normal must not stretch the distance: 19 planes, 0.1 apart, run from
    // -0.9 to 0.9 through a ball of radius 1.
    const auto [lines, again] = OnOneAndEightThreads([&] { return Cut({sphere, 2 * Up, {0, 0, -0.9}, 19, 0.1}); });
    ASSERT_EQ(lines.size(), 19u);
    ASSERT_EQ(again.size(), 19u);
    for (int k = 0; k < 19; ++k) {
        const double z = -0.9 + 0.1 * k;
        EXPECT_TRUE(lines[k].IsClosed());
        // The circle at height z has the radius sqrt(1 - z * z), 0.6 at z = 0.8. Flat facets make
        // the polyline a little shorter, hence the half percent.
        EXPECT_NEAR(lines[k].GetLength() / (2 * std::numbers::pi * std::sqrt(1 - z * z)), 1.0, 0.005);
        for (const GPointDouble& p : lines[k]) ASSERT_NEAR(p.z, z, 1e-5);
        // At (1, 0) outwards x up is x x z = -y: the circle runs clockwise seen from above, which
        // makes its signed area negative.
        EXPECT_LT(Polylines::AreaFromAbove(lines[k]), 0.0);  // along outwards x up
        // Compared exactly: the number of threads may change neither the starting point nor the
        // rounding.
        EXPECT_EQ(lines[k].Convert().GetPoints(), again[k].Convert().GetPoints());
    }
    GVector3 normal;
    GPointDouble point;
    // Given as 2 * Up, the normal has to come back with length 1.
    lines[3].GetAverageNormal(normal, point);
    ExpectNear(normal, Up);
}

TEST(MeshPlaneSection, SmallPartsAreCutAsLargeOnes) {
    for (const bool hasTree : {false, true}) {
        ExpectSameWhenSmall(Shapes::Sphere(5), [=](Mesh ball, double unit) {
            if (hasTree) ball.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
            const GVector3 normal(0.1, 0.2, 1.0);
            // The point shrinks with the ball, so that the plane meets it at the same relative
            // place. The normal is a direction and stays.
            const GPointDouble place = GPointDouble(0.1, 0.2, 0.3) * unit;
            const auto [output, code] = MeshPlaneSection::Compute(
                {.Mesh = ball, .Normal = normal, .PointOnTheFirstPlane = place, .NumberOfParallelPlanes = 1});
            // With at, a lost polyline throws instead of reading past the end of an empty vector.
            return output.Multilines.at(0).Convert().GetPoints();
        });
    }
}

TEST(MeshPlaneSection, GivesTheSameLineWithAndWithoutOctree) {
    const auto meshes = BothRoads(Shapes::Sphere(3));
    for (const GVector3& normal : {Up, GVector3(1, 2, 3)}) {
        const Lines plain = Cut({meshes[0], normal, {}, 1}), fast = Cut({meshes[1], normal, {}, 1});
        ASSERT_EQ(plain.size(), 1u);
        ASSERT_EQ(fast.size(), 1u);
        // Exact equality asks both roads for the same first point and direction, not just for the
        // same curve.
        EXPECT_EQ(plain[0].Convert().GetPoints(), fast[0].Convert().GetPoints());
    }
}

TEST(MeshPlaneSection, LeavesOutTrianglesThatReachInfinity) {
    const GPointDouble lost(10, 0, 4), infinite(std::numeric_limits<double>::infinity(), 0, 4);
    // Moves one vertex of the upper rim to infinity, which spoils the triangles around it and
    // leaves the others as they were.
    const auto place = [&](const GPointDouble& p) { return p.IsEqual(lost) ? infinite : p; };
    for (const Mesh& drum : BothRoads(Shapes::Mapped(Shapes::Cylinder(10, 4, 500, 1), place))) {
        // The plane lies at z = 2 - 0.1 * x, from 1 to 3 across the drum, so it crosses the wall
        // alone and meets neither lid.
        const Lines lines = Cut({drum, GVector3(0.1, 0, 1), {0, 0, 2}, 1});
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_FALSE(lines[0].IsClosed());
        // The tilt lengthens the ring by about 0.16, and each of the 500 wall strips that is lost
        // takes about 0.13 away. The tolerance covers both.
        EXPECT_NEAR(lines[0].GetLength(), 20 * std::numbers::pi, 0.3);
    }
}

TEST(MeshPlaneSection, RowsOfVerticesAndFacesInThePlaneGiveOneSquare) {
    // Three perpendicular unit vectors: the turn keeps all lengths, but rounding leaves the
    // vertices of a row slightly off their common plane.
    const GVector3 x = GVector3(1, 2, 2) / 3, y = GVector3(2, 1, -2) / 3, z = Cross(x, y);
    const GPointDouble origin(-7, 3, -5);
    const auto turned = [&](const GPointDouble& p) { return origin + p.x * x + p.y * y + p.z * z; };
    for (const Mesh& cube : BothRoads(Shapes::Mapped(Shapes::GriddedCube(5), turned))) {
        // Begins at the third row of vertices. AllPlanes must also find the two rows before it,
        // which gives six planes from 0 to 1.
        Lines lines = Cut({cube, z, origin + 0.4 * z, MeshPlaneSection::AllPlanes, 0.2});
        for (int k = 0; k <= 5; ++k)
            for (const Multiline& line : Cut({cube, z, origin + 0.2 * k * z, 1})) lines.push_back(line);
        // Six lines from the family and six from the single planes. A face in the plane that gave
        // its triangles too would add more.
        ASSERT_EQ(lines.size(), 12u);
        for (const Multiline& line : lines) {
            EXPECT_TRUE(line.IsClosed());
            // Four sides of five grid edges make 20 points, and the first is repeated at the end.
            EXPECT_EQ(line.GetPointCount(), 21u);
            EXPECT_NEAR(line.GetLength(), 4.0, 1e-9);
        }
    }
}

// There the corners of a face lie off its plane by more than the accuracy.
TEST(MeshPlaneSection, AFaceFromAFileOfFloatsGivesItsRimFarFromTheOrigin) {
    const GVector3 x = GVector3(1, 2, 2) / 3, y = GVector3(2, 1, -2) / 3, z = Cross(x, y);
    // The way through floats rounds each coordinate. Between 128 and 256 floats are 1.5e-5 apart,
    // so a vertex there moves by up to 0.8e-5 along each axis.
    const auto inFile = [&](const GPointDouble& p) {
        return GPointDouble(GPointSimple(GPointDouble(-250, 160, 90) + p.x * x + p.y * y + p.z * z));
    };
    for (const Mesh& cube : BothRoads(Shapes::Mapped(Shapes::GriddedCube(5, 50.0), inFile))) {
        // The single plane holds the top face. The six that follow, 10 apart, begin in the bottom
        // face and end in the top one: seven lines in all.
        Lines lines = Cut({cube, z, inFile({20, 10, 50}), 1});
        for (const Multiline& line : Cut({cube, z, inFile({20, 10, 0}), 6, 10.0})) lines.push_back(line);
        ASSERT_EQ(lines.size(), 7u);
        for (const Multiline& line : lines) {
            EXPECT_TRUE(line.IsClosed());
            EXPECT_NEAR(line.GetLength(), 200.0, 1e-3);
        }
    }
}

// The tread of the upper step lies in the plane, and below it the whole solid begins.
TEST(MeshPlaneSection, OfASolidAllLinesAreClosed) {
    std::vector<GPointDouble> points;
    for (const double y : {0.0, 1.0})
        for (const auto& [x, z] : {std::pair(0, 0), {2, 0}, {2, 1}, {1, 1}, {1, 2}, {0, 2}})
            points.emplace_back(x, y, z);
    std::vector<Shapes::Corners> triangles{{0, 1, 2}, {0, 2, 3}, {0, 3, 5}, {3, 4, 5}};
    // The far side is the near one, 6 points on, with two corners swapped so that it faces
    // outwards too. The bound is a fixed 4 because the vector grows in the loop.
    for (std::size_t i = 0; i < 4; ++i)
        triangles.push_back({triangles[i][0] + 6, triangles[i][2] + 6, triangles[i][1] + 6});
    for (unsigned i = 0, j = 1; i < 6; ++i, j = (i + 1) % 6) {
        triangles.push_back({j, i, i + 6});
        triangles.push_back({j, i + 6, j + 6});
    }
    for (const Mesh& stairs : BothRoads(Shapes::FromArrays(points, triangles))) {
        ASSERT_TRUE(stairs.IsClosed());
        // At z = 1 the outline of the 2 by 1 block below has length 6; the foot of the upper step
        // would give 4.
        for (const auto& [z, length] : {std::pair(0.0, 6.0), {1.0, 6.0}, {2.0, 4.0}}) {
            const Lines lines = Cut({stairs, Up, {0, 0, z}, 1});
            ASSERT_EQ(lines.size(), 1u) << z;
            EXPECT_TRUE(lines[0].IsClosed());
            EXPECT_NEAR(lines[0].GetLength(), length, 1e-9);
        }
    }
}

TEST(MeshPlaneSection, RidgesOfSolidsAreCutAndTheFeetOfTowersArent) {
    const GPolyhedron house =
        Shapes::FromArrays({{0, 0, 0}, {10, 0, 0}, {10, 6, 0}, {0, 6, 0}, {0, 3, 4}, {10, 3, 4}},
                           {{0, 2, 1}, {0, 3, 2}, {0, 1, 5}, {0, 5, 4}, {1, 2, 5}, {2, 3, 4}, {2, 4, 5}, {3, 0, 4}});
    // A square tower of 2 by 2 on a block of 6 by 6, with as many squares between.
    const GPolyhedron tower = Shapes::Mapped(Shapes::Cylinder(1, 3, 4, 3), [](const GPointDouble& p) {
        // Four sectors of radius 1 make a square of side sqrt(2), so the factors give sides of 2
        // and 6. Vertex rows 1 and 2 both go to height 3, and the ring between them becomes the
        // flat step.
        const double side = p.z > 1.5 ? std::numbers::sqrt2 : 3.0 * std::numbers::sqrt2;
        const double heights[] = {0.0, 3.0, 3.0, 8.0};
        return GPointDouble(side * p.x, side * p.y, heights[std::lround(p.z)]);
    });
    const struct {
        const GPolyhedron& Solid;
        double Height, Length;
    } cases[] = {{house, 4.0, 10.0}, {house, 2.0, 26.0}, {house, 0.0, 32.0}, {tower, 0.0, 24.0},
                 {tower, 3.0, 24.0}, {tower, 5.0, 8.0},  {tower, 8.0, 8.0}};
    // The roof narrows from 6 to 3 at height 2, which gives 2 * (10 + 3) = 26. At height 4 the
    // ridge counts once, as 10 and not 20.
    for (const auto& [solid, height, length] : cases) {
        SCOPED_TRACE(height);
        for (const Mesh& mesh : BothRoads(GPolyhedron(solid))) {
            const Lines lines = Cut({mesh, Up, {0, 0, height}, 1});
            ASSERT_EQ(lines.size(), 1u);
            EXPECT_NEAR(lines[0].GetLength(), length, 1e-9);
        }
    }
}

TEST(MeshPlaneSection, ARidgeOnThePlaneIsTracedOnceAndLeavesTheRingBesideItClosed) {
    // A hill of 3 by 3 vertices whose rim is on the plane, and a ridge that leaves the rim.
    const auto height = [](double x, double y) {
        // The top is 1 at (5, 3), and its eight neighbours are at 0. The ridge from (1, 3) joins
        // them at (4, 3), where the tracing could turn off the ring.
        const double ring = std::max(std::abs(x - 5), std::abs(y - 3));
        return ring <= 1 ? 1 - ring : y == 3 && x >= 1 && x < 4 ? 0.0 : -1.0;
    };
    const Lines lines = Cut({Mesh(Shapes::Sheet(8, 6, height)), Up, {}, 1});
    ASSERT_FALSE(lines.empty());
    EXPECT_TRUE(lines[0].IsClosed());
    // Both points are inside ridge edges, away from shared ends, so a count of 2 would mean an
    // edge traced twice.
    for (const GPointDouble& onRidge : {GPointDouble(1.5, 3, 0), GPointDouble(2.5, 3, 0)})
        EXPECT_EQ(std::ranges::count_if(lines, [&](auto& l) { return Polylines::DistanceTo(l, onRidge) < 1e-9; }), 1);
}

TEST(MeshPlaneSection, ChainsAndDropsOpenLines) {
    // Leaves strips of length 3 and 5 with a gap of 2 between them.
    const Mesh strips(Shapes::Without(Shapes::Sheet(10, 2), [](const GPointDouble& c) { return c.x > 3 && c.x < 5; }));
    const auto lengths = [&](ChainingMode mode, unsigned minPoints = 0) {
        std::vector<long> result;
        for (const Multiline& line : Cut({strips, GVector3::YDir, {0, 0.5, 0}, 1, 0.0, 0.0, minPoints, mode}))
            result.push_back(std::lround(line.GetLength()));
        std::ranges::sort(result);
        return result;
    };
    EXPECT_EQ(lengths(ChainingMode::NoChaining), (std::vector<long>{3, 5}));
    // The plane crosses uprights and diagonals: 4 + 3 = 7 points on the short strip, 6 + 5 = 11 on
    // the long one. A minimum of 8 drops the first.
    EXPECT_EQ(lengths(ChainingMode::NoChaining, 8), (std::vector<long>{5}));
    // The largest minimum has to drop everything; taken for a signed number it would be -1 and
    // drop nothing.
    EXPECT_EQ(lengths(ChainingMode::NoChaining, 0xFFFFFFFF), (std::vector<long>{}));
    EXPECT_EQ(lengths(ChainingMode::OpenedLine), (std::vector<long>{10}));
    // The bridge over the gap is a line of its own here, while OpenedLine joins it in: 3 + 2 + 5 =
    // 10.
    EXPECT_EQ(lengths(ChainingMode::SeparateMultiline), (std::vector<long>{2, 3, 5}));
}

TEST(MeshPlaneSection, TellsWhyThereIsNothing) {
    const auto codeOf = [](const MeshPlaneSection::Input& input) { return MeshPlaneSection::Compute(input).ExitCode; };
    for (const Mesh& cube : BothRoads(Shapes::Cube())) {
        EXPECT_EQ(codeOf({cube, {}, {}}), ExitCode::InvalidNormal);
        EXPECT_EQ(codeOf({cube, Up, {}, 0}), ExitCode::InvalidNumberOfPlanes);
        EXPECT_EQ(codeOf({cube, Up, {}, 2, -1.0}), ExitCode::InvalidDistance);
        EXPECT_EQ(codeOf({.Mesh = cube, .Normal = Up, .PointOnTheFirstPlane = {}, .AbsoluteAccuracy = 0.0}),
                  ExitCode::InvalidAccuracy);
        // Below the cube, above it, and a height that compares false with everything: none may
        // pass for a hit.
        for (const double z : {-0.5, 1.5, std::nan("")})
            EXPECT_EQ(codeOf({cube, Up, {0, 0, z}, 1}), ExitCode::NoSection);
    }
    // The sheet lies in the plane itself, yet there is no section, as it has no extent along the
    // normal.
    for (const Mesh& flat : BothRoads(Shapes::Sheet(2, 2))) EXPECT_EQ(codeOf({flat, Up, {}, 1}), ExitCode::NoSection);

    const HandledExceptions handled;
    // The stop must come back as an exit code. The 90 planes, from 0 to 0.89, all meet the ball.
    StoppingGauge gauge(0.6);  // in the tracing
    EXPECT_EQ(OnThreads(1,
                        [&] {
                            return codeOf({Mesh(Shapes::Sphere(2)), Up, {}, 90, 0.01, 0, 0, {}, 1e-5, &gauge});
                        }),
              ExitCode::UnexpectedError);
}

TEST(MeshPlaneSection, HardInput) {
    const GVector3 normal = GVector3(3, 2, 1).Normalized();
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const auto [output, code] = MeshPlaneSection::Compute({mesh, normal, {}, MeshPlaneSection::AllPlanes, 0.13});
        // A mesh without area isn't an empty one: it succeeds, with no polylines.
        ASSERT_EQ(code, name == "empty" ? ExitCode::EmptyMesh : ExitCode::Success);
        EXPECT_EQ(output.Multilines.empty(), name == "empty" || name == "no area");
        for (const Multiline& line : output.Multilines) {
            if (name == "thin box") {
                EXPECT_TRUE(line.IsClosed());
            }
            // The planes pass through the origin, so heights are multiples of 0.13. The remainder
            // is taken to the nearest multiple: just below 0.26 it is near 0, where fmod would
            // give almost 0.13.
            for (const GPointDouble& p : line) ASSERT_NEAR(std::remainder(Dot(normal, GVector3(p)), 0.13), 0.0, 1e-5);
        }
    }
}

TEST(GradientIsoValues, AreThoseAskedForWithinTheRange) {
    // A count of -1 asks for all values in the range. Otherwise the family starts at 0 and is
    // clipped: five values 0 to 4 leave 3 and 4 between 3 and 9. A step of -1 runs downwards, 0,
    // -1, -2. In the row with step 0.1, 0.3 still counts although 3 * 0.1 is slightly more in
    // doubles. The last row would have 1e12 values and stops at the limit.
    const struct {
        double min, max;
        int count;
        double step, first;
        int expected;
    } cases[] = {{-2.5, 3.7, -1, 1, -2, 6},
                 {-2.5, 3.7, 2, 1, 0, 2},
                 {3, 9, 5, 1, 3, 2},
                 {3.5, 9, 5, 1, 4, 1},
                 {3, 9, 3, 1, 0, 0},
                 {-1, 1, 7, 0, 0, 1},
                 {-2.5, 3, 9, -1, 0, 3},
                 {0, 0.3, -1, 0.1, 0, 4},
                 {0.5, 2, 1, 0, 0, 0},
                 {-3, -1, 4, 1, 0, 0},
                 {0, 1e9, -1, 1e-3, 0, 100'000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // No value in the range may come as an empty result, which then counts as zero values from
        // 0.
        const IsoValues iso = GradientIsoValues(c.min, c.max, 0.0, c.count, c.step, 0.0, 0.0).value_or(IsoValues{});
        EXPECT_EQ(iso.Count, c.expected);
        EXPECT_NEAR(iso.First, c.first, 1e-12);
    }
}

}  // namespace
}  // namespace kyl::Algo::Section
