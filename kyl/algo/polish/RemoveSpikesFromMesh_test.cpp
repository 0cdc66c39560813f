/*
 * Checks that RemoveSpikesFromMesh takes out vertices that stand out of a surface alone or in
 * small groups, and spares shapes that resemble them, such as corners, cones, ears and pegs.
 * Typically a test builds a regular mesh, pushes chosen vertices out by a formula and hands it to
 * Clean, which works on the mesh in place. What is left is then compared with the shape before the
 * push, by volume, surface, heights or vertex count. Noise comes from sines of an index or a
 * place, so runs repeat exactly. Further cases pass empty, damaged or interrupted input and look
 * at the exit code and the mesh left behind.
 */
#include "kyl/algo/polish/RemoveSpikesFromMesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableBits.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using ExitCode = RemoveSpikesFromMesh::ExitCode;
using Type = RemoveSpikesFromMesh::Type;

auto Clean(Mesh& mesh, const RemoveSpikesFromMesh::Input& input) {
    RemoveSpikesFromMesh::InOut inOut{mesh};
    return RemoveSpikesFromMesh::Compute(input, inOut);
}

// The measure is the length of the list of intersections. The bit table has to be passed along but
// isn't read here.
std::size_t CountCrossings(const GPolyhedron& mesh) {
    Collection::QuickTableOfBit isCrossing;
    std::vector<Data::Surface::iS3_IntersectionTriTri> found;
    Data::Surface::iS3_IntersectionTriTri::GetIntersections(mesh, isCrossing, found, nullptr);
    return found.size();
}

// Of radius 1, with fifty vertices pulled out by five edge lengths.
Mesh Hedgehog() {
    GPolyhedron sphere = Shapes::Sphere(4);
    const double stretch = 1.0 + 5.0 * sphere.AverageEdgeLength(true);
    // Scaling about the origin moves a vertex straight outwards. The last index is 7 + 51 * 49 =
    // 2506, so a coarser sphere with fewer vertices would be read out of bounds.
    for (unsigned i = 0; i < 50; ++i) sphere.Vertices[7 + 51 * i]->Position *= stretch;
    Mesh mesh(std::move(sphere));
    // The tree is built after the vertices have moved, so that it knows the spikes where they are
    // now.
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

TEST(RemoveSpikesFromMesh, LeavesOfAHedgehogTheSphere) {
    for (const Type type : {Type::LowSuppression, Type::IntermediateSuppression, Type::HighSuppression}) {
        Mesh mesh = Hedgehog();
        const unsigned before = mesh.GetVertexCount();
        const auto [output, code] = Clean(mesh, {.NumberOfIterations = 3, .PropagationLevel = 2, .Type = type});
        ASSERT_EQ(code, ExitCode::Success);
        ExpectSolid(mesh);
        // A spike that was merely pulled back, or a neighbour smoothed along with it, would lie
        // off the unit sphere by more than this.
        for (const GPointDouble& p : VerticesOf(mesh)) ASSERT_NEAR(GVector3(p).Length(), 1.0, 1e-9);
        // Holds only if the holes are closed without new vertices.
        EXPECT_EQ(output.NumberOfRemovedSpikes, before - mesh.GetVertexCount());
        // Some neighbours may go with the 50 spikes, but fewer than two for each.
        EXPECT_LT(output.NumberOfRemovedSpikes, 150u);
    }
}

// There the vertices of the edge stand out as well, and the spikes passed for a part of it.
TEST(RemoveSpikesFromMesh, TakesSpikesBesideSharpEdgesOut) {
    for (const double height : {1.0, 2.0, 4.0}) {
        Mesh block = Shapes::Mapped(Shapes::GriddedCube(10, 10.0), [height](const GPointDouble& p) {
            // The grid has a spacing of 1, so this picks two points of the upper face, (1, 3) and
            // (1, 7), one cell from the edge at x = 0. The added 0.1 keeps rounding from deciding:
            // 3.1 and 7.1 both leave 3.1, while y = 2 leaves 2.1.
            const bool isSpike = p.z > 9.9 && std::abs(p.x - 1.0) < 0.1 && std::fmod(p.y + 0.1, 4.0) > 3.0;
            return p + GVector3(0, 0, isSpike ? height : 0.0);
        });
        // Makes sure that the spikes are there, as a block without them would pass the test below
        // untouched.
        ASSERT_GT(block.ComputeVolume(), 1001.0);
        Clean(block, {.NumberOfIterations = 3, .Type = Type::LowSuppression});
        // The volume shows both at once: a spike left over would add to it, a bevelled edge would
        // take from it.
        EXPECT_NEAR(block.ComputeVolume(), 1000.0, 1e-6) << height;
    }
}

TEST(RemoveSpikesFromMesh, SparesTheCornersOfMachinedParts) {
    for (const int cells : {1, 4}) {
        Mesh part =
            Shapes::Together(Shapes::GriddedCube(cells), Shapes::Moved(Shapes::Cylinder(1.0, 1.0, 32), {9, 0, 0}));
        EXPECT_EQ(Clean(part, {.NumberOfIterations = 3, .Type = Type::HighSuppression}).Output.NumberOfRemovedSpikes,
                  0u);
    }
    // At z = 1 the factors are 0.3 for x and 0.5 for y, which makes the corners sharper than those
    // of a box.
    const Mesh frustum = Shapes::Mapped(Shapes::Box({3, 2, 1}), [](const GPointDouble& p) {
        return GPointDouble(p.x * (1 - 0.7 * p.z), p.y * (1 - 0.5 * p.z), p.z);
    });
    // The cubes run through each other without being united. The shift is no multiple of the
    // spacing of a third, so no grid points coincide.
    const Mesh crossed = Shapes::Together(Shapes::GriddedCube(3), Shapes::GriddedCube(3, 1.0, {0.3, 0.4, 0.45}));
    // The upper half becomes a cone of height 4 over a circle of radius 1, its apex a single
    // vertex far above its neighbours. The lower half is pressed flat into the base.
    const Mesh cone = Shapes::Mapped(Shapes::Globe(100), [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, p.z > 0.0 ? 4.0 * (1.0 - std::hypot(p.x, p.y)) : 0.0);
    });
    for (const Mesh& coarse : {frustum, Mesh(Shapes::Sphere(1)), crossed, cone}) {
        Mesh part = coarse.Clone();
        EXPECT_EQ(Clean(part, {.NumberOfIterations = 3, .Type = Type::HighSuppression}).Output.NumberOfRemovedSpikes,
                  0u);
    }
}

TEST(RemoveSpikesFromMesh, SparesTheCornerInWhichPartsTouch) {
    for (const Type type : {Type::OnlyNonManifold, Type::HighSuppression}) {
        Mesh mesh(Shapes::GriddedCube(4));
        mesh.AddMesh(Mesh(Shapes::GriddedCube(4, 1.0, {1, 1, 1})), false, nullptr);
        ASSERT_EQ(CountPinchedVertices(mesh), 1u);
        EXPECT_EQ(Clean(mesh, {.Type = type}).ExitCode, ExitCode::Success);
        EXPECT_EQ(CountPinchedVertices(mesh), 0u);
        // Two unit cubes. Deleting the shared corner would also end the pinch, but would cut a
        // piece off each of them.
        EXPECT_NEAR(mesh.ComputeVolume(), 2.0, 1e-9);
    }
}

// Without its vertex of the floor, the wall would hang in the air.
TEST(RemoveSpikesFromMesh, KeepsAWallOnItsFloor) {
    const auto heightAt = [](double x, double y) { return x == 4.0 && y == 4.0 ? 2.5 : 0.0; };
    Mesh mesh(Shapes::Sheet(8, 8, heightAt));
    // The sheet is stood upright in the plane y = 4, its old y serving as height. Its lowest row
    // takes the heights of the floor, so both surfaces have the point (4, 4, 2.5).
    const Mesh wall = Shapes::Mapped(Shapes::Sheet(8, 8), [&](const GPointDouble& p) {
        return GPointDouble(p.x, 4.0, p.y == 0.0 ? heightAt(p.x, 4.0) : p.y);
    });
    mesh.AddMesh(wall, false, nullptr);
    const unsigned before = mesh.GetVertexCount();
    Clean(mesh, {.Type = Type::LowSuppression});
    EXPECT_EQ(mesh.GetVertexCount(), before);
}

TEST(RemoveSpikesFromMesh, TakesSpikesOutWhoseTrianglesAreThereTwice) {
    auto [points, triangles] =
        Shapes::ToArrays(Shapes::Sheet(8, 8, [](double x, double y) { return x == 4.0 && y == 4.0 ? 5.0 : 0.0; }));
    // The count is taken before the loop, since the list grows meanwhile and copies would
    // otherwise be copied again.
    for (std::size_t i = 0, count = triangles.size(); i < count; i += 3) triangles.push_back(triangles[i]);
    Mesh mesh(Shapes::FromArrays(points, triangles));
    Clean(mesh, {.Type = Type::LowSuppression});
    ExpectSound(mesh);
    // The flat sheet measures 8 * 8 = 64. A remaining spike or a second copy of a triangle would
    // make it more.
    EXPECT_NEAR(mesh.ComputeSurface(), 64.0, 1e-9);
}

// Their neighbours lie on sharp edges, as those of the spikes there.
TEST(RemoveSpikesFromMesh, SparesTheCornersOfRaisedLetters) {
    Mesh part = Shapes::Box({20, 20, 10});
    // The bars start from the same place, so the second union joins them into one letter on the
    // plate.
    for (const GVector3& size : {GVector3(4, 1, 3), GVector3(1, 4, 3)}) {
        const Mesh bar = Shapes::Moved(Shapes::Box(size), {3, 3, 9});
        part = Boolean::MeshUnion::Compute({part, bar}).Output.Meshes.at(0).Clone();
    }
    EXPECT_EQ(Clean(part, {.NumberOfIterations = 3, .Type = Type::LowSuppression}).Output.NumberOfRemovedSpikes, 0u);
}

// As files have them, with a vertex beside an edge or on the wrong side of it.
TEST(RemoveSpikesFromMesh, SparesCornersBesideTrianglesWithoutArea) {
    for (const double gap : {1e-12, -1e-12}) {
        auto [points, triangles] = Shapes::ToArrays(Shapes::Cube());
        points.push_back({0.5, 0.5 + gap, 1.0});  // on the diagonal of the upper face
        // The new point has index 8. The three triangles have the outline 4, 7, 6 together and
        // meet in that point, so the surface stays closed while the piece along the diagonal has
        // next to no area.
        triangles[3] = {4, 7, 8};
        triangles.insert(triangles.end(), {{4, 8, 6}, {8, 7, 6}});
        Mesh cube = Shapes::FromArrays(points, triangles);
        EXPECT_EQ(Clean(cube, {.NumberOfIterations = 3, .Type = Type::HighSuppression}).Output.NumberOfRemovedSpikes,
                  0u);
    }
}

TEST(RemoveSpikesFromMesh, SparesTheTipOfAThinEar) {
    // The globe is flattened to a tenth in y and its upper half drawn out threefold, so the tip is
    // narrow but belongs to a smooth shape.
    Mesh ear = Shapes::Mapped(Shapes::Globe(40), [](const GPointDouble& p) {
        return GPointDouble(p.x, 0.1 * p.y, p.z > 0.0 ? 3.0 * p.z : p.z);
    });
    EXPECT_EQ(Clean(ear, {.NumberOfIterations = 3, .Type = Type::HighSuppression}).Output.NumberOfRemovedSpikes, 0u);
}

TEST(RemoveSpikesFromMesh, OutliersGoAloneAndTogetherButNotPegs) {
    using Places = std::set<std::pair<int, int>>;
    // Offsets from the middle of a tile of 8 by 8 cells. Three or fewer neighbouring outliers must
    // go at the lowest level already, four in a square at the highest.
    const Places pair{{0, 0}, {1, 0}}, ridge{{0, 0}, {1, 1}}, corner{{0, 0}, {1, 0}, {0, 1}},
        square{{0, 0}, {1, 0}, {0, 1}, {1, 1}};
    const struct {
        Places together;
        Type type;
    } cases[] = {{pair, Type::LowSuppression},
                 {ridge, Type::LowSuppression},
                 {corner, Type::LowSuppression},
                 {square, Type::HighSuppression}};
    for (const double height : {5.0, -5.0}) {
        for (const auto& [together, type] : cases) {
            Mesh sheet(Shapes::Sheet(32, 32, [&](double x, double y) {
                // For x = 4, 12, 20 and 28 the offset is 0, for x = 5 it is 1. That gives 16
                // groups on the sheet, each well away from the next and from the border.
                const bool isOut = together.contains({int(x) % 8 - 4, int(y) % 8 - 4});
                return 0.03 * std::sin(12.9 * x + 78.2 * y) + (isOut ? height : 0.0);
            }));
            Clean(sheet, {.NumberOfIterations = 3, .Type = type});
            ExpectSound(sheet);
            // The limit lies between the noise of at most 0.03, which may stay, and the outliers
            // at 5.
            for (const GPointDouble& p : VerticesOf(sheet)) EXPECT_LT(std::abs(p.z), 0.1) << together.size();
        }
    }
    // The points 8 to 12 in both directions are raised, 25 in all: too broad a group to count as
    // outliers.
    Mesh pegs(Shapes::Sheet(
        40, 40, [](double x, double y) { return std::max(std::abs(x - 10), std::abs(y - 10)) < 2.5 ? 4.0 : 0.0; }));
    EXPECT_EQ(Clean(pegs, {.NumberOfIterations = 3, .Type = Type::HighSuppression}).Output.NumberOfRemovedSpikes, 0u);
}

TEST(RemoveSpikesFromMesh, PairsGoAlsoFromLongTriangles) {
    Mesh sheet = Shapes::Mapped(Shapes::Sheet(12, 12), [](const GPointDouble& p) {
        // The spikes are chosen by the unstretched x, so they end up at x = 24 and 28, amid cells
        // four times as long as wide.
        return GPointDouble(4.0 * p.x, p.y, p.y == 6.0 && (p.x == 6.0 || p.x == 7.0) ? 5.0 : 0.0);
    });
    Clean(sheet, {.NumberOfIterations = 3, .Type = Type::HighSuppression});
    for (const GPointDouble& p : VerticesOf(sheet)) EXPECT_EQ(p.z, 0.0);
}

TEST(RemoveSpikesFromMesh, ASpikeBesideABorderIsMovedIfAsked) {
    for (const bool moves : {false, true}) {
        // The middle vertex is the only one inside, and all its neighbours lie on the border.
        Mesh mesh(Shapes::Sheet(2, 2, [](double x, double y) { return x == 1.0 && y == 1.0 ? 5.0 : 0.0; }));
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        const auto [output, code] = Clean(mesh, {.Type = Type::LowSuppression, .UpdateIfNotRemovable = moves});
        EXPECT_EQ(output.NumberOfRemovedSpikes, 0u);
        EXPECT_EQ(output.NumberOfUpdatedSpikes, unsigned(moves));
        // Flattened, the sheet measures 2 along its sides; otherwise the height of 5 prevails.
        EXPECT_NEAR(mesh.ComputeMaxDimension(), moves ? 2.0 : 5.0, 1e-12);
        ExpectSound(mesh);
    }
}

// Before a spike is gone, its neighbours may look like spikes, too.
TEST(RemoveSpikesFromMesh, TheSeamOfATextureStaysBesideSpikes) {
    constexpr double Seam = 6.0, Shift = 100.0, Cells = 12.0;
    GPolyhedron plain = Shapes::Patch(int(Cells), int(Cells), [=](double u, double v) {
        const double i = std::round(Cells * u), j = std::round(Cells * v);
        // Spikes stand at j = 2, 6 and 10 in the column right beside the seam, hence the three
        // expected below.
        const bool isSpike = i == Seam + 1.0 && std::fmod(j, 4.0) == 2.0;
        return GPointDouble(i + 0.3 * std::sin(12.9 * i + 78.2 * j), j + 0.3 * std::sin(39.3 * i + 11.1 * j),
                            isSpike ? 3.0 : 0.0);
    });
    Mesh mesh(std::move(plain));
    DrapeTexture(mesh);
    for (Triangle* const t : mesh.GetTriangles()) {
        // Rounding undoes the jitter of at most 0.3 and gives back the column. Triangles reaching
        // beyond column 6 get shifted coordinates, so corners on that column have different ones
        // on either side.
        const double end = std::round(std::max({t->Corner(0).x, t->Corner(1).x, t->Corner(2).x}));
        for (unsigned short k = 0; k < 3 && end > Seam; ++k)
            Data::Surface::TextureCoordinatesOf(*t)->SetCoords(k, {t->Corner(k).x + Shift, t->Corner(k).y});
    }
    EXPECT_EQ(
        Clean(mesh, {.NumberOfIterations = 2, .Type = Type::IntermediateSuppression}).Output.NumberOfRemovedSpikes, 3u);
    for (Triangle* const t : mesh.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k) {
            // Undoes the shift where there is one. A coordinate blended across the seam would
            // match neither side.
            const double x = Data::Surface::TextureCoordinatesOf(*t)->GetCoords(k).x;
            EXPECT_NEAR(x > Shift / 2.0 ? x - Shift : x, t->Corner(k).x, 1e-4);
        }
}

TEST(RemoveSpikesFromMesh, RefusesOrStopsWithASoundMesh) {
    // One hedgehog serves all the calls below: those before the last must leave its spikes in
    // place, or the interrupted run would have nothing to do.
    Mesh empty, mesh = Hedgehog();
    const auto codeOf = [](const auto& result) {
        const auto& [output, code] = result;
        EXPECT_EQ(output.NumberOfRemovedSpikes, 0u);
        return code;
    };
    // Both reasons to refuse apply here, and the empty mesh comes first.
    EXPECT_EQ(codeOf(Clean(empty, {.NumberOfIterations = 0})), ExitCode::EmptyMesh);
    EXPECT_EQ(codeOf(Clean(mesh, {.NumberOfIterations = 0})), ExitCode::NoIteration);
    EXPECT_EQ(codeOf(Clean(mesh, {.Type = Type::OnlyNonManifold})), ExitCode::Success);
    const HandledExceptions handled;
    StoppingGauge gauge(0.5);
    // A run broken off midway reports no removals, yet the mesh must still be closed.
    EXPECT_EQ(codeOf(Clean(mesh, {.Type = Type::LowSuppression, .ProgressBar = &gauge})), ExitCode::UnexpectedError);
    ExpectSolid(mesh);
}

TEST(RemoveSpikesFromMesh, LeavesHardMeshesSound) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // The values go by position and so depend on the order of the members of Input.
        const auto [output, code] = Clean(mesh, {3, 5, Type::HighSuppression, true});
        if (c.Succeeds(code == ExitCode::Success, {"empty"})) {
            EXPECT_FALSE(mesh.IsEmpty());
        }
    });
}

TEST(RemoveSpikesFromMesh, FindsSpikesAmongTurnedTriangles) {  // as files have them
    Mesh ball = Shapes::Sphere(4);
    for (std::uint32_t i = 0; i < ball.GetVertexCount(); i += 50) ball.GetVertex(i).Position *= 1.3;
    // Turned triangles have normals opposed to those of their neighbours, so the search can't rely
    // on a common orientation.
    for (Triangle* const t : ball.GetTriangles())
        if (t->TableIndex % 9 == 0) t->Invert(0);
    RemoveSpikesFromMesh::InOut inOut{ball};
    const auto result = RemoveSpikesFromMesh::Compute(
        {.NumberOfIterations = 3, .Type = RemoveSpikesFromMesh::Type::LowSuppression}, inOut);
    EXPECT_GE(result.Output.NumberOfRemovedSpikes, 45u);
    // The spikes stood out by 0.3, so the bound excludes them but allows for slight changes of the
    // sphere.
    EXPECT_LT(DistanceBetween(ball, Shapes::Sphere(4)), 0.05);
}

TEST(RemoveSpikesFromMesh, UntanglesNoisyScans) {
    Mesh ball = Shapes::Sphere(4);
    const double edge = ball.Convert().AverageEdgeLength(true);
    for (std::uint32_t i = 0; i < ball.GetVertexCount(); ++i) {
        // Every twentieth vertex may move by more than an edge's length and so tangle its
        // surroundings; the others merely tremble.
        const double reach = (i % 20 == 0 ? 1.5 : 0.3) * edge;
        ball.GetVertex(i).Position += reach * GVector3(std::sin(12.9 * i), std::sin(78.2 * i), std::sin(39.3 * i));
    }
    const std::size_t before = CountCrossings(ball.Convert());
    Clean(ball, {.NumberOfIterations = 3, .Type = Type::LowSuppression});
    // An integer division: with fewer than 5 crossings at the start the bound would be 0 and could
    // not be met.
    EXPECT_LT(CountCrossings(ball.Convert()), before / 5);
}

}  // namespace
}  // namespace kyl::Algo::Polish
