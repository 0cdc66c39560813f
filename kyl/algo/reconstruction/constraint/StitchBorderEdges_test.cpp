#include "kyl/algo/reconstruction/constraint/StitchBorderEdges.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {
namespace {

using namespace Testing;

Mesh Unlinked(Mesh mesh) {
    for (Triangle* const t : mesh.GetTriangles()) std::ranges::fill(t->Neighbor, nullptr);
    return mesh;
}

TEST(StitchBorderEdges, LinksPairsAndReportsCrowdedEdges) {
    Mesh cubes = Unlinked(Shapes::Together(Shapes::Cube(), Shapes::Cube()));  // in one place, with their own vertices
    EXPECT_TRUE(StitchBorderEdges(cubes, nullptr).empty());
    ExpectSolid(cubes, 4);

    Mesh book = Unlinked(Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}},
                                            {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}}));
    const EdgeTriangleMap crowded = StitchBorderEdges(book, nullptr);
    EXPECT_EQ(crowded.size(), 1u);
    EXPECT_EQ(crowded.at(MakeEdgeKey(&book.GetVertex(1), &book.GetVertex(0))).size(), 3u);
    EXPECT_EQ(CountFreeEdges(book), 9u);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal
