/*
 * Checks that solids put together from grid cells heal to the surface of their union. Voxels sets
 * boxes side by side, each with walls of its own, so that neighbours have their common wall twice;
 * MergeDoubleVertices joins equal corners before HealMesh runs. The wanted volumes, areas and
 * Euler numbers follow from counting cells. The second test spoils one block in several ways and
 * wants its void kept, and the last one calls UniteFittedSolids directly with pairs that it must
 * decline.
 */
#include "kyl/algo/meshhealing/FittedSolids_internal.h"

#include <algorithm>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealMesh.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {

using namespace Testing;
using namespace Testing::Shapes;

namespace {

enum class Made { OfCubes, OfCubesWithTurnedDiagonals, OfRows };

// The wanted cells of a grid. Diagonals turn from layer to layer, and a row of cells along x may be one box.
GPolyhedron Voxels(int size, Made how, const std::function<bool(int x, int y, int z)>& isWanted) {
    // A quarter turn about the middle of the unit square: (0, 0) goes to (1, 0), and (1, 0) to (1,
    // 1). The cube fills the same place and its triangles still face outwards, but the diagonals
    // of its top and bottom run the other way.
    const GPolyhedron turned = Mapped(Cube(), [](const GPointDouble& p) { return GPointDouble(1.0 - p.y, p.x, p.z); });
    GPolyhedron all;
    for (int z = 0; z < size; ++z)
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                if (!isWanted(x, y, z)) continue;
                // Taken before x moves on: a row from 0 to 2 ends with x = 2, so its box is 2 + 1
                // - 0 = 3 long, and the loop goes on behind it.
                const GVector3 place(x, y, z);
                while (how == Made::OfRows && x + 1 < size && isWanted(x + 1, y, z)) ++x;
                const bool isTurned = how == Made::OfCubesWithTurnedDiagonals && z % 2 == 1;
                const GPolyhedron box = Moved(isTurned ? turned : Box({x + 1 - place.x, 1, 1}), place);
                all = all.Triangles.empty() ? box : Together(all, box);
            }
    return all;
}

}  // namespace

TEST(FittedSolids, VoxelsBecomeTheirUnion) {
    struct Case {
        std::string Name;
        std::function<bool(int x, int y, int z)> IsWanted;
        double Volume;
        int EulerNumber;
    };
    // Of 64 cells, every second one gives 32 separate cubes with 2 each, so 64. An enclosed void
    // adds a second surface, so 4. The frame has 4 + 2 + 4 = 10 cells, and its two pillars form a
    // ring with the plates, so 0. In the last case three cells are missing: one is open to the
    // outside, two are voids, so 2 + 2 + 2 = 6.
    const Case cases[] = {
        {"touching in edges", [](int x, int y, int z) { return (x + y + z) % 2 == 0; }, 32.0, 64},
        {"a block with a void", [](int x, int y, int z) { return x != 2 || y != 2 || z != 1; }, 63.0, 4},
        {"a frame whose pillars touch",
         [](int x, int y, int z) { return x < 2 && y < 2 && z < 3 && (z != 1 || x == y); }, 10.0, 0},
        {"voids that touch each other and the outside in edges",
         [](int x, int y, int z) { return !(y == 2 && ((x == 1 && z == 2) || (x != 1 && x < 3 && z == 1))); }, 61.0, 6},
    };
    const auto turn = [](const GPointDouble& p) {  // by an angle whose sine is 0.6, twice
        const GPointDouble q(0.8 * p.x - 0.6 * p.y, 0.6 * p.x + 0.8 * p.y, p.z);
        // Rounding to float moves corners slightly off their common planes, so that walls match
        // only within a tolerance.
        return GPointDouble(float(q.x), float(0.8 * q.y - 0.6 * q.z), float(0.6 * q.y + 0.8 * q.z));
    };
    for (const Case& c : cases)
        for (const Made how : {Made::OfCubes, Made::OfCubesWithTurnedDiagonals, Made::OfRows}) {
            SCOPED_TRACE(c.Name + ", " + std::to_string(int(how)));
            const GPolyhedron voxels = Voxels(4, how, c.IsWanted);
            const Mesh loose = how == Made::OfCubes ? GPolyhedron(voxels) : Mapped(voxels, turn);
            const Mesh mesh = MeshRepair::Details::MergeDoubleVertices::Compute({&loose, 1e-12}).Output.Mesh;
            const auto [healed, exitCode] = Experimental::HealMesh::Compute({&mesh, 1e-5});
            ASSERT_EQ(exitCode, Experimental::HealMesh::ExitCode::Success);
            EXPECT_EQ(healed.FailedPartCount, 0u);
            ExpectSolid(healed.Mesh, c.EulerNumber);
            EXPECT_NEAR(healed.Mesh.ComputeVolume(), c.Volume, 1e-4);
            EXPECT_FALSE(healed.Mesh.Convert().HasSelfIntersection(nullptr, nullptr));
        }
}

TEST(FittedSolids, KeepTheirVoidWhateverElseIsWrong) {
    const GPolyhedron block = Voxels(4, Made::OfCubes, [](int x, int y, int z) { return x != 2 || y != 2 || z != 1; });
    const auto changed = [&](const std::function<void(Arrays&)>& change) {
        Arrays arrays = ToArrays(block);
        change(arrays);
        return FromArrays(arrays.points, arrays.triangles);
    };
    // Cells come with x fastest, then y, then z, so 21 = 1 + 4 + 16 is the cell (1, 1, 1). The
    // missing cell (2, 2, 1) would come later and doesn't shift it.
    constexpr std::size_t Inner = 12 * 21;  // the first triangle of a cube with others all around
    struct Case {
        std::string Name;
        GPolyhedron Solids;
        // 6 * 16 = 96 squares outside and 6 around the void.
        double Area = 102.0, Volume = 63.0;
        std::size_t Open = 0;
    };
    // The cube that crosses the block sticks out by half: that adds 0.5 to the volume, and four
    // sides of 0.5 each, so 2, to the area.
    const Case cases[] = {
        {"loose, and a trace apart", changed([](Arrays& solids) {
             std::vector<GPointDouble> points;
             for (Corners& t : solids.triangles)
                 for (unsigned& v : t) {
                     // The largest shift is 4 * 2e-7 = 8e-7 along y, well below the 1e-5 that
                     // healing gets as its tolerance.
                     points.push_back(solids.points[v] + GVector3(1e-7, -2e-7, 1e-7) * double(points.size() % 5));
                     v = unsigned(points.size() - 1);
                 }
             solids.points = points;
         })},
        {"a cube inside out", changed([](Arrays& solids) {
             for (std::size_t t = Inner; t < Inner + 12; ++t) std::swap(solids.triangles[t][1], solids.triangles[t][2]);
         })},
        {"a triangle turned",
         changed([](Arrays& solids) { std::swap(solids.triangles[Inner][1], solids.triangles[Inner][2]); })},
        {"a triangle lost within",
         changed([](Arrays& solids) { solids.triangles.erase(solids.triangles.begin() + Inner); })},
        {"two squares lost at an edge",
         Without(block,
                 [](const GPointDouble& p) {
                     // The squares at x = 0 and z = 0 of the cell at the origin. They have one
                     // edge in common, so the gap has 2 * 4 - 2 = 6 open edges.
                     return std::max({p.x, p.y, p.z}) < 1 && p.x * p.z == 0.0;
                 }),
         100.0, 0.0, 6},
        {"a cube there twice", Together(block, Cube(1.0, {1.0, 1.0, 1.0}))},
        {"another that crosses them", Together(block, Cube(1.0, {3.5, 1.5, 1.5})), 104.0, 63.5},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.Name);
        const Mesh loose = GPolyhedron(c.Solids);
        // Much finer than the shifts above, so that corners moved apart are still apart when
        // healing starts.
        const Mesh mesh = MeshRepair::Details::MergeDoubleVertices::Compute({&loose, 1e-18}).Output.Mesh;
        const auto healed = Experimental::HealMesh::Compute({&mesh, 1e-5}).Output;
        EXPECT_EQ(healed.FailedPartCount, 0u);
        EXPECT_EQ(FaultyEdges(healed.Mesh).Free, c.Open);
        EXPECT_EQ(FaultyEdges(healed.Mesh).NonManifold, 0u);
        EXPECT_NEAR(healed.Mesh.ComputeSurface(), c.Area, 1e-4);
        EXPECT_NEAR(healed.Mesh.ComputeVolume(), c.Volume, 1e-4);
    }
}

TEST(FittedSolids, AreOthersThanThoseThatCrossOrLieInEachOther) {
    Mesh inverted = Cube(2.0);
    inverted.FlipTriangleRotation(true, false);
    // Each is put together with a cube of side 2. "Half a face" covers half of the width and
    // height of its wall at x = 2 and has just one corner in common with it, (2, 2, 0).
    const std::pair<std::string, GPolyhedron> others[] = {
        {"apart", Cube(1.0, {3, 0, 0})},
        {"crossing", Cube(1.0, {0.5, 0.5, 0.5})},
        {"half a face", Cube(1.0, {2, 1, 0})},
        {"within it", Cube()},
        {"the same, inside out", inverted.Convert()},
    };
    for (const auto& [name, other] : others) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(UniteFittedSolids(Together(Cube(2.0), other), 1e-6, nullptr));
    }
}

}  // namespace kyl::Algo::MeshHealing::Details
