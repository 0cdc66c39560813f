#include "kyl/algo/meshhealing/FittedSolids_internal.h"

#include <functional>
#include <string>

#include <gtest/gtest.h>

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
    const GPolyhedron turned = Mapped(Cube(), [](const GPointDouble& p) { return GPointDouble(1.0 - p.y, p.x, p.z); });
    GPolyhedron all;
    for (int z = 0; z < size; ++z)
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                if (!isWanted(x, y, z)) continue;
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

TEST(FittedSolids, AreOthersThanThoseThatCrossOrLieInEachOther) {
    Mesh inverted = Cube(2.0);
    inverted.FlipTriangleRotation(true, false);
    const std::pair<std::string, GPolyhedron> others[] = {
        {"apart", Cube(1.0, {3, 0, 0})},
        {"crossing", Cube(1.0, {0.5, 0.5, 0.5})},
        {"half a face", Cube(1.0, {2, 1, 0})},
        {"within it", Cube()},
        {"the same", Cube(2.0)},
        {"the same, inside out", inverted.Convert()},
    };
    for (const auto& [name, other] : others) {
        SCOPED_TRACE(name);
        EXPECT_FALSE(UniteFittedSolids(Together(Cube(2.0), other), 1e-6, nullptr));
    }
}

}  // namespace kyl::Algo::MeshHealing::Details
