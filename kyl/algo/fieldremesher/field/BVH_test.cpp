/*
 * Builds a tree over several clouds and a torus and holds it against brute force. DepthBelow walks
 * a tree from the root, checking that boxes nest and noting which primitives the leaves hold. The
 * same tree then answers queries, whose results must equal those of a plain scan over all
 * centroids. A second test pins the disk radius, and the boxes that follow from it, on clouds
 * small enough to work out by hand.
 */
#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/testing/FloatMeshes.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

// Checks the boxes on the way, and counts how often each primitive is met.
int DepthBelow(const BVH& bvh, std::uint32_t index, VectorXu& met) {
    const BVHNode& node = bvh.nodes[index];
    if (node.isLeaf()) {
        for (const std::uint32_t p : bvh.primitives(node)) {
            ++met[p];
            // A centroid is rounded when it is computed and may fall just outside its box, so this
            // allows about 1e-6 of distance. Corners are copied, not computed, and must lie inside
            // exactly.
            EXPECT_LT(node.squaredDistanceTo(bvh.centroid(p)), 1e-12f);
            if (bvh.F.empty()) continue;
            for (const std::uint32_t corner : bvh.F.col(p)) EXPECT_EQ(node.squaredDistanceTo(bvh.V[corner]), 0.0f);
        }
        return 0;
    }
    int depth = 0;
    for (const std::uint32_t child : {index + 1, node.startOrRight}) {
        // Squared distances can't be negative, so the sum is 0 only if both corners of the child's
        // box lie in the parent's, and then the whole child does.
        EXPECT_EQ(node.squaredDistanceTo(bvh.nodes[child].boxMin) + node.squaredDistanceTo(bvh.nodes[child].boxMax),
                  0.0f);
        depth = std::max(depth, 1 + DepthBelow(bvh, child, met));
    }
    return depth;
}

std::vector<std::pair<const char*, InputMatrices>> Inputs() {
    Random random;
    std::vector<GPointDouble> line, piles, everCloser;
    // The piles put 400 points on three places, so that no plane can part the points of one pile.
    // The last cloud scales its points from about 1e16 down to 1e-16, which tempts a builder into
    // splitting off a few points at a time and so tries the depth limit.
    for (int i = 0; i < 400; ++i) {
        line.emplace_back(i * 0.01, 0, 0);
        piles.emplace_back(i % 3, i % 3, 0);
        everCloser.push_back(GPointDouble() + random.Direction() * std::pow(0.83, i - 200));
    }
    return {{"scattered", From(random.Points(3000))},
            {"on a line", From(line)},
            {"piles", From(piles)},
            {"ever closer", From(everCloser)},
            {"torus", From(Shapes::Torus())}};
}

TEST(BVH, QueriesAgreeWithLookingAtAll) {
    Random random(2);
    for (auto& [name, input] : Inputs()) {
        SCOPED_TRACE(name);
        // Random normals give the angle limit something to reject in a cloud. On a mesh they all
        // agree, so that the limit rejects nothing.
        for (Vector3f& n : input.N) n = input.F.empty() ? ToFloat(random.Direction()) : Up;
        const auto bvh = build_bvh(input.F, input.V, input.N, input.BoundingBox, nullptr);
        VectorXu met(bvh->indices.size());
        EXPECT_LE(DepthBelow(*bvh, 0, met), BVH::MaxDepth);
        // Exactly once each: a primitive that is lost or held by two leaves would show here.
        EXPECT_EQ(met, VectorXu(met.size(), 1));
        EXPECT_EQ(bvh->subtree_sah_cost(0).second, bvh->nodes.size());

        for (int trial = 0; trial < 40; ++trial) {
            // Three trials in four start at a centroid, so that a distance of exactly 0 occurs
            // with and without includeSelf.
            const Vector3f p =
                trial % 4 ? bvh->centroid(std::uint32_t(random.Index(met.size()))) : ToFloat(random.Vector());
            const bool includeSelf = trial % 2;
            const float reach = trial % 3 ? 2.0f : 0.1f;
            VectorXf all, facingUp, distances;
            for (std::uint32_t i = 0; i < met.size(); ++i) {
                const float distance = (bvh->centroid(i) - p).squaredNorm();
                if (distance >= reach * reach || (distance == 0.0f && !includeSelf)) continue;
                all.push_back(distance);
                // 0.5 is the cosine of the 60 degrees passed to k_nearest_query below.
                if (!input.F.empty() || input.N[i].z > 0.5f) facingUp.push_back(distance);
            }

            float radius = reach;
            EXPECT_EQ(bvh->nearest_query(p, radius, includeSelf) < 0, all.empty());
            EXPECT_EQ(radius, all.empty() ? reach : std::sqrt(std::ranges::min(all)));

            BVH::Neighbours found;
            // The radius is set anew because nearest_query may have shrunk it.
            bvh->k_nearest_query(p, Up, 7, radius = reach, found, 60.0f, includeSelf);
            // Only distances are compared, since among equally distant primitives either may be
            // kept.
            for (const auto& [distance, primitive] : found) distances.push_back(distance);
            std::ranges::sort(distances);
            std::ranges::sort(facingUp);
            facingUp.resize(std::min<std::size_t>(7, facingUp.size()));
            EXPECT_EQ(distances, facingUp);
        }
    }
}

TEST(BVH, DiskRadius) {
    // Two points 2 apart give 3 * 2 = 6. Fifty points on one place have no other place to measure
    // to, which gives 0.
    for (const auto& [points, radius] : {std::pair{std::vector<GPointDouble>{{0, 0, 0}, {0, 2, 0}}, 6.0f},
                                         {std::vector<GPointDouble>(50), 0.0f},
                                         {{}, 0.0f}}) {
        const InputMatrices cloud = From(points);
        const auto bvh = build_bvh(cloud.F, cloud.V, cloud.N, cloud.BoundingBox, nullptr);
        EXPECT_EQ(bvh->diskRadius, radius);
        EXPECT_EQ(bvh->nodes.size(), points.empty() ? 0u : 1u);
        for (const BVHNode& node : bvh->nodes) EXPECT_EQ(node.boxMin, (Vector3f{-radius, -radius, 0}));
    }
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
