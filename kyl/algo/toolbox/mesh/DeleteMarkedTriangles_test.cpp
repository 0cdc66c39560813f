/*
 * Checks what deletion removes, what it must spare and which triangles at holes get marked. Random
 * marks on many meshes are judged by counts taken before and after, while a small sheet has exact
 * numbers for chosen islands. A stop half way must leave a usable mesh.
 */
#include "kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"

#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;

TEST(DeleteMarkedTriangles, PinchesNoVertexAndSparesTheUnmarked) {
    std::vector<HardInput::NamedMesh> meshes = HardInput::Meshes();
    meshes.push_back({"sphere", Shapes::Sphere(3)});
    meshes.push_back({"edges below the accuracy", Shapes::Sphere(2, 1e-5)});
    Random random;
    for (auto& [name, mesh] : meshes) {
        SCOPED_TRACE(name);
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        // Hard input may have pinched vertices and doubled edges from the start, so the results
        // are compared with these counts and not with zero.
        const std::size_t pinched = CountPinchedVertices(mesh), doubled = CountDoubledEdges(mesh);
        const std::uint32_t count = mesh.GetTriangleCount();
        std::vector<unsigned> marked{count};  // also one beyond the mesh, and repetitions
        for (std::uint32_t i = 0; i < count / 2; ++i) marked.push_back(unsigned(random.Index(count)));
        // The selection serves as a witness: only unmarked triangles stay selected, so an
        // unchanged number afterwards shows that none of them was deleted.
        Selection::UnselectTriangles(mesh, marked);
        const std::uint32_t unmarked = mesh.CountSelectedTriangles();

        DeleteMarkedTriangles(marked, mesh);
        ExpectSound(mesh, doubled);
        EXPECT_LE(CountPinchedVertices(mesh), pinched);
        EXPECT_EQ(mesh.CountSelectedTriangles(), unmarked);
        // Some marked triangles have to stay to avoid a pinch, but a fifth must go: of 100
        // triangles with 60 unmarked, at most 92 may be left.
        EXPECT_LE(mesh.GetTriangleCount(), count - (count - unmarked) / 5);
        for (const MeshVertex* const v : mesh.GetVertices()) EXPECT_NE(v->TriUsing, nullptr);
    }
}

TEST(DeleteMarkedTriangles, IslandsOfASheet) {
    const struct {
        const char* what;
        GPointDouble low, high;  // around the centres of the marked triangles
        bool onlyOnFreeBorder;
        std::uint32_t deleted;
    } cases[] = {
        {"inside", {2, 2, 0}, {4, 4, 0}, false, 8},
        {"inside, but only borders are asked for", {2, 2, 0}, {4, 4, 0}, true, 0},
        {"from the border inwards", {0, 2, 0}, {3, 4, 0}, true, 12},
        {"right across", {0, 2, 0}, {6, 3, 0}, false, 12},
        {"one that touches the border in a corner", {2, 0.5, 0}, {3, 1, 0}, false, 0},
        {"all", {0, 0, 0}, {6, 6, 0}, false, 72},
    };
    for (const auto& [what, low, high, onlyOnFreeBorder, deleted] : cases) {
        SCOPED_TRACE(what);
        Mesh sheet(Shapes::Sheet(6, 6));
        Island island;
        for (Triangle* const t : sheet.GetTriangles()) {
            const GPointDouble c = (t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3.0);
            if (c.x > low.x && c.x < high.x && c.y > low.y && c.y < high.y) island.push_back(t);
        }
        ASSERT_FALSE(island.empty());
        // The second copy names triangles that are already listed, so it must be emptied before
        // the first is deleted.
        DeleteMarkedTriangles({island, island}, sheet, onlyOnFreeBorder, nullptr);
        ExpectSound(sheet);
        EXPECT_EQ(sheet.GetTriangleCount(), 72 - deleted);
        std::size_t onBorder = 0;
        for (const MeshVertex* const v : sheet.GetVertices()) onBorder += v->GetAttribFreeEdge();
        // Along borders that don't touch, each vertex starts exactly one free edge. The first case
        // has 24 around the sheet and 8 around the hole, 32 of both; a pinched vertex would count
        // once for two edges.
        EXPECT_EQ(onBorder, CountFreeEdges(sheet));
    }
}

TEST(DeleteMarkedTriangles, AStopLeavesASoundMesh) {
    Mesh sheet(Shapes::Sheet(6, 6));
    std::vector<Island> islands;
    // One island per triangle gives the gauge a step before each deletion, so that the stop falls
    // between two of them.
    for (Triangle* const t : sheet.GetTriangles()) islands.push_back({t});
    StoppingGauge gauge(0.5);
    EXPECT_THROW(DeleteMarkedTriangles(islands, sheet, false, &gauge), Exception::E_Escape);
    EXPECT_LT(sheet.GetTriangleCount(), 72u);
    ExpectSound(sheet);
}

TEST(DeleteMarkedTriangles, MarksLongEdgesOfHoles) {
    Mesh mesh(Shapes::FromArrays({{0, 0, 0}, {3, 0, 0}, {3, 1, 0}, {1, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}));
    const auto holes = Reconstruction::MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
    EXPECT_EQ(MarkLargeTriangleOnHolesBorder(holes, 0.0), (std::vector{0u, 1u}));
    // The free edges of triangle 0 measure 3 and 1, those of triangle 1 measure 2 and about 1.41.
    // The limit itself isn't exceeded, so 2 marks only triangle 0, and 3 marks none. The shared
    // diagonal, about 3.16, is no edge of a hole.
    EXPECT_EQ(MarkLargeTriangleOnHolesBorder(holes, 2.0), std::vector{0u});
    EXPECT_TRUE(MarkLargeTriangleOnHolesBorder(holes, 3.0).empty());
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
