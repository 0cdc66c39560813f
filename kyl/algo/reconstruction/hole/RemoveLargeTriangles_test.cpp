/*
 * Checks the three removals by counting the triangles that go from small shapes with known side
 * lengths. CountRemoved runs an algorithm on a copy of the mesh and also checks the exit code, the
 * progress, the soundness of the result and that no pinched vertex is left. Apply works on the
 * given mesh itself, and the last test uses it to run all three algorithms on a set of hard
 * meshes.
 */
#include "kyl/algo/reconstruction/hole/RemoveLargeTriangles.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/toolbox/mesh/MeshEdges.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using Absolute = RemoveLargeTrianglesFromMesh;
using Local = RemoveLocallyLargeTrianglesFromMesh;
using OnBorder = RemoveLargeTrianglesOnHoleBorder;

template <class Algorithm>
auto Apply(Mesh& mesh, const typename Algorithm::Input& input) {
    typename Algorithm::InOut inOut{&mesh};
    return Algorithm::Compute(input, inOut);
}

template <class Algorithm>
std::uint32_t CountRemoved(Mesh mesh, typename Algorithm::Input input) {
    const std::uint32_t before = mesh.GetTriangleCount();
    Thermometer gauge;
    input.ProgressBar = &gauge;
    EXPECT_EQ(Apply<Algorithm>(mesh, input), Algorithm::ExitCode::Success);
    // The gauge must be full also where nothing was removed, or where no round was run at all.
    EXPECT_EQ(gauge.GetPosition(), 1.0);
    ExpectSound(mesh);
    EXPECT_EQ(CountPinchedVertices(mesh), 0u);
    return before - mesh.GetTriangleCount();
}

// Of 6 by 4 cells that are 1 by 3, but for a column that is 4 wide: its diagonals are 5 long.
Mesh WithWideColumn() {
    // Points from x = 3 on move by 3, so the column that began at 2 now ends at 6. Its 4 cells
    // hold 8 of the 48 triangles, with sides of 3, 4 and 5.
    return Shapes::Mapped(Shapes::Sheet(6, 4), [](const GPointDouble& p) {
        return GPointDouble(p.x > 2.5 ? p.x + 3.0 : p.x, 3.0 * p.y, 0.0);
    });
}

Mesh WithSpike() {  // six long triangles in the middle
    // The lifted vertex is inside the sheet, so the long triangles touch no border. The flat ones
    // measure at most the root of 2, which is below the limit of 2 in the tests.
    return Shapes::Sheet(6, 6, [](double x, double y) { return x == 3.0 && y == 3.0 ? 10.0 : 0.0; });
}

TEST(RemoveLargeTrianglesFromMesh, RemovesWhatIsTooLongAndAllowed) {
    EXPECT_EQ(CountRemoved<Absolute>(WithWideColumn(), {5.0}), 0u);
    EXPECT_EQ(CountRemoved<Absolute>(WithWideColumn(), {-4.9, true}), 8u);
    EXPECT_EQ(CountRemoved<Absolute>(WithWideColumn(), {0.0}), 48u);
    EXPECT_EQ(CountRemoved<Absolute>(WithSpike(), {2.0}), 6u);
    EXPECT_EQ(CountRemoved<Absolute>(WithSpike(), {.MaximalAllowedLength = 2.0, .RemoveOnBorderOnly = true}), 0u);
    Mesh mesh = WithSpike();
    mesh.UnselectAllTriangles();
    EXPECT_EQ(CountRemoved<Absolute>(mesh, {.MaximalAllowedLength = 2.0, .SelectedOnly = true}), 0u);
}

TEST(RemoveLargeTrianglesFromMesh, KeepsSidesAsLongAsAllowed) {
    // The limit is itself a measured length here, a rounded root whose square may come out below
    // the stored one. Twenty sizes try different roundings.
    for (int i = 1; i <= 20; ++i) {
        const Mesh ball = Shapes::Sphere(2, 0.1 * i);
        EXPECT_EQ(CountRemoved<Absolute>(ball, {MeshToolbox::ComputeMaxEdgeLengthInMesh(ball)}), 0u) << i;
    }
}

TEST(RemoveLargeTrianglesFromMesh, MeasuresAnewAfterAnEdit) {
    Mesh mesh = Shapes::Sheet(6, 6);
    EXPECT_EQ(CountRemoved<Absolute>(mesh, {2.0}), 0u);
    {
        const Data::Surface::MeshEdit edit(mesh.Convert());
        // 24 is the middle one of the 7 by 7 vertices, and lifting it gives six long triangles as
        // in WithSpike.
        mesh.GetVertex(24).Position.z = 10.0;
    }
    EXPECT_EQ(CountRemoved<Absolute>(mesh, {2.0}), 6u);
}

TEST(RemoveLargeTrianglesFromMesh, ATriangleThatHadToWaitGoesAfterItsNeighbours) {
    Random random;
    for (int trial = 0; trial < 10; ++trial) {
        const Mesh mesh = Shapes::Sheet(15, 15, [&](double, double) { return random.Vector(0.0, 2.0).z; });
        CountRemoved<Absolute>(mesh, {1.7});
        for (const Triangle* const t : mesh.Convert().Triangles) {
            if (std::ranges::count(t->Neighbor, nullptr) < 2) continue;  // with two free edges it can always go
            for (int k = 0; k < 3; ++k) EXPECT_LE((t->Corner(k) - t->Corner((k + 1) % 3)).Length(), 1.7) << trial;
        }
    }
}

TEST(RemoveLargeTrianglesFromMesh, TakesNeighboursThatAreTurnedAgainstEachOther) {  // as files have them
    Mesh mesh = WithSpike();
    // Every third triangle is turned over, so it runs along a common side in the same direction as
    // its neighbour. Of 72 triangles the same six must still go.
    for (Triangle* const t : mesh.Convert().Triangles)
        if (t->TableIndex % 3 == 0) t->Invert(0);
    EXPECT_EQ(Apply<Absolute>(mesh, {2.0}), Absolute::ExitCode::Success);
    EXPECT_EQ(mesh.GetTriangleCount(), 66u);
}

TEST(RemoveLocallyLargeTrianglesFromMesh, ComparesWithTheOthersAround) {
    EXPECT_EQ(CountRemoved<Local>(WithWideColumn(), {1.5}), 8u);  // 5 against the root of 10
    // 1.6 times the root of 10 is about 5.06, just above 5, while 1.5 times it is 4.74.
    EXPECT_EQ(CountRemoved<Local>(WithWideColumn(), {1.6}), 0u);
    EXPECT_EQ(CountRemoved<Local>(Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}), {0.5}), 0u);
    Mesh mesh = WithSpike();
    EXPECT_EQ(Apply<Local>(mesh, {0.0}), Local::ExitCode::InvalidRatio);
}

TEST(RemoveLargeTrianglesOnHoleBorder, EatsOneRowEachRound) {
    EXPECT_EQ(CountRemoved<OnBorder>(WithWideColumn(), {3.5, 9, false}), 0u);
    EXPECT_EQ(CountRemoved<OnBorder>(WithWideColumn(), {4.0, 9, true}), 0u);
    // The free edges above 3.5 are the two ends of the wide column, with one triangle each. Once
    // these are gone, their diagonals of 5 are free, and the second round takes the triangles
    // behind them.
    for (const unsigned rounds : {0u, 1u, 2u})
        EXPECT_EQ(CountRemoved<OnBorder>(WithWideColumn(), {3.5, rounds, true}), 2 * rounds);

    // The box is one cell of the wide column, so the hole has two sides of 4 and can grow while
    // the external border is left alone.
    const auto isInHole = [](const GPointDouble& p) { return p.x > 2.0 && p.x < 6.0 && p.y > 3.0 && p.y < 6.0; };
    const Mesh tall = Shapes::Without(WithWideColumn().Convert(), isInHole);
    EXPECT_GE(CountRemoved<OnBorder>(tall, {3.5, 1, false}), 1u);
    Mesh mesh = WithSpike();
    EXPECT_EQ(Apply<OnBorder>(mesh, {0.0}), OnBorder::ExitCode::InvalidMaximalAllowedLength);
}

TEST(HardMeshes, RemoveLargeTriangles) {
    // The lengths follow the size of each case; the ratio needs no such scale.
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        c.Succeeds(Apply<Absolute>(mesh, {0.5 * c.size}) == Absolute::ExitCode::Success, {"empty"});
    });
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        c.Succeeds(Apply<Local>(mesh, {1.2}) == Local::ExitCode::Success, {"empty"});
    });
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        c.Succeeds(Apply<OnBorder>(mesh, {0.1 * c.size, 3, true}) == OnBorder::ExitCode::Success, {"empty"});
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
