// A bounding volume hierarchy over the triangles of a mesh or, without triangles, over the points of a cloud.
// Once it is built, any number of threads may ask it.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"
#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"

namespace kyl::Algo::FieldRemesher {

// The left child of an inner node is the node after it.
struct BVHNode : Box {
    std::uint32_t header = 0;        // of a leaf: twice its count, plus 1. Of an inner node: 0
    std::uint32_t startOrRight = 0;  // of a leaf: where its primitives begin in the indices; else the right child

    bool isLeaf() const { return header & 1; }
    std::uint32_t count() const { return header >> 1; }
};

class BVH {
public:
    // No leaf lies deeper, whatever the input: a walk from the root never defers more nodes than this.
    static constexpr int MaxDepth = 64;
    using Neighbours = std::vector<std::pair<float, std::uint32_t>>;  // squared distances and primitives

    // Borrows the matrices, whose coordinates are finite. The box holds all primitives.
    BVH(const MatrixXu& faces, const MatrixXf& positions, const MatrixXf& normals, const Box& bounds)
        : F(faces), V(positions), N(normals), m_Bounds(bounds) {}

    void build(const ProgressSink& progress = {});  // the same tree on any number of threads

    // Distances are measured to the centroids of primitives, and must be below the radius. At a distance of 0 a
    // primitive counts only with includeSelf.
    //
    // The nearest primitive, or -1. The radius becomes its distance.
    std::int32_t nearest_query(const Vector3f& p, float& radius, bool includeSelf = false) const;
    // The k nearest whose normals make less than maxAngle degrees with n, in no particular order. If there were more,
    // the radius becomes the distance of the farthest one kept.
    void k_nearest_query(const Vector3f& p, const Vector3f& n, std::uint32_t k, float& radius, Neighbours& result,
                         float maxAngle, bool includeSelf = false) const;

    Vector3f centroid(std::uint32_t primitive) const {
        if (F.empty()) return V[primitive];
        return (V[F(0, primitive)] + V[F(1, primitive)] + V[F(2, primitive)]) * (1.0f / 3.0f);
    }
    std::span<const std::uint32_t> primitives(const BVHNode& leaf) const {
        return {indices.data() + leaf.startOrRight, leaf.count()};
    }
    // What a ray is expected to cost below a node by the surface area heuristic, and the number of nodes there.
    std::pair<float, std::uint32_t> subtree_sah_cost(std::uint32_t node) const;

    std::vector<BVHNode> nodes;  // the root first; none without primitives
    VectorXu indices;            // the primitives, leaf by leaf
    const MatrixXu& F;
    const MatrixXf& V;
    const MatrixXf& N;
    // Of a cloud: three times the mean distance from a point to the nearest other place. Its boxes hold a tangent
    // square around each point that reaches so far.
    float diskRadius = 0.0f;

private:
    void assign_disk_radius(const ProgressSink& progress);
    void refit_to_disks(std::uint32_t node);

    Box m_Bounds;
};

// A new, built hierarchy, as one phase of a bar that may be null.
std::unique_ptr<BVH> build_bvh(const MatrixXu& F, const MatrixXf& V, const MatrixXf& N, const Box& bounds,
                               IProgressBar* progressBar);

}  // namespace kyl::Algo::FieldRemesher
