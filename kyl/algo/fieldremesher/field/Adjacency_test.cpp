/*
 * Checks the neighbour graphs of meshes and clouds, and the choice of a common side for the
 * normals of a cloud. The graph of a cloud needs a BVH over the same points first, and moves the
 * points that it drops, so it gets a copy of them. Expected rows and normals follow from how each
 * test places its points.
 */
#include "kyl/algo/fieldremesher/field/Adjacency_internal.h"
#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"
#include "kyl/algo/fieldremesher/field/NormalSides_internal.h"
#include "kyl/testing/FloatMeshes.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

VectorXu Row(const AdjacencyMatrix& adjacency, std::uint32_t v) {
    VectorXu ids;
    for (const Link& link : adjacency[v]) ids.push_back(link.id);
    return ids;
}

TEST(Adjacency, RingsOfAMeshRunInTheOrderOfTheFan) {
    const MatrixXu F(3, {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1});
    const AdjacencyMatrix adjacency = build_mesh_adjacency(F, build_directed_edges(F, MatrixXf(6)));
    EXPECT_EQ(Row(adjacency, 0), (VectorXu{2, 1, 4, 3}));
    // Vertex 1 lies on the border: its two triangles give 4 and 0, and the open end of the fan
    // adds 2.
    EXPECT_EQ(Row(adjacency, 1), (VectorXu{4, 0, 2}));
    EXPECT_EQ(Row(adjacency, 5), VectorXu());
}

TEST(Adjacency, OfACloudIsMutualAndDropsSmallPieces) {
    // A wall with two faces, then a group of exactly a hundredth of the points, then a smaller one.
    Random random;
    std::vector<GPointDouble> points;
    // Even points lie at z = 0, odd ones at -0.5, which is closer than the next column. Only the
    // opposite normals given below keep the two faces apart.
    for (int i = 0; i < 981; ++i) points.emplace_back(i / 2 % 22 + random.Number(0, 0.3), i / 44, i % 2 * -0.5);
    for (int i = 0; i < 19; ++i) points.emplace_back(i < 10 ? 100 : 200, i, 0);
    InputMatrices cloud = From(points);
    for (int i = 1; i < 981; i += 2) cloud.N[i] = -Up;

    const auto bvh = build_bvh(cloud.F, cloud.V, cloud.N, cloud.BoundingBox, nullptr);
    MatrixXf V = cloud.V;
    const AdjacencyMatrix adjacency = build_cloud_adjacency(V, cloud.N, *bvh, 6, Infinity);
    for (std::uint32_t i = 0; i < 1000; ++i) {
        const VectorXu row = Row(adjacency, i);
        EXPECT_EQ(row.empty(), i >= 991) << i;
        EXPECT_EQ(V[i], i >= 991 ? PlaceOfDroppedPoints : cloud.V[i]);
        EXPECT_TRUE(std::ranges::is_sorted(row));
        for (const std::uint32_t j : row) {
            EXPECT_EQ(cloud.N[i], cloud.N[j]);
            // Exactly one: the link exists both ways, and neither search adds it twice.
            EXPECT_EQ(std::ranges::count(Row(adjacency, j), i), 1);
        }
    }
}

TEST(NormalSides, FaceOutwardsOrFollowThoseThatAreKnown) {
    InputMatrices cloud = From(SurfacePoints::Torus(3000));
    MatrixXf outwards;
    for (const Vector3f& p : cloud.V) outwards.push_back((p - 10.0f * tangential(p, Up).normalized()).normalized());
    for (const bool oneIsKnown : {false, true}) {
        Random random;
        Flags hasSide(3000);
        // Point 7 always starts inwards. When its side is known, all the others have to follow it
        // inwards; otherwise all must turn outwards.
        for (std::size_t i = 0; i < 3000; ++i) cloud.N[i] = random.Index(2) && i != 7 ? outwards[i] : -outwards[i];
        hasSide[7] = oneIsKnown;
        unify_normal_sides(cloud.V, cloud.N, hasSide);
        for (std::size_t i = 0; i < 3000; ++i) ASSERT_EQ(cloud.N[i], oneIsKnown ? -outwards[i] : outwards[i]);
    }
}

TEST(NormalSides, StraysMayLieBeyondAllMeasure) {
    MatrixXf V{{2e16f, 0, 0}, {-2e16f, 0, 0}}, N{Up, Up};
    for (int i = 0; i < 2500; ++i) {
        // Floats near 2e16 are 2^31 apart, so from a stray this whole patch seems to lie at one
        // distance.
        V.push_back({0.001f * float(i % 50), 0.001f * float(i / 50), 0});
        N.push_back(i % 3 ? Up : -Up);
    }
    unify_normal_sides(V, N, Flags(V.size()));
    EXPECT_EQ(std::ranges::count(N, Up), std::ssize(N));
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
