// Laplacian smoothing, after each pass of which rays put the vertices back on the input. A pass reads only what the one
// before has left, so the order of the vertices doesn't matter.
#include <array>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/math/solver/Svd.h"

namespace kyl::Algo::FieldRemesher {

// The list mustn't be empty, or the division by zero gives no usable place.
Vector3f mean_of(const MatrixXf& values, std::span<const std::uint32_t> vertices) {
    Vector3f sum;
    for (const std::uint32_t v : vertices) sum += values[v];
    return sum / float(vertices.size());
}

// The normal of the plane that fits the vertices best: the direction in which they scatter least
// about their mean.
Vector3f fitted_normal(const NetworkGraph& mesh, std::span<const std::uint32_t> vertices, const Vector3f& hint) {
    const Vector3f centre = mean_of(mesh.O, vertices);
    Vector3f side = hint;
    double scatter[9] = {};
    for (const std::uint32_t v : vertices) {
        side += mesh.N[v];
        const Vector3f d = mesh.O[v] - centre;
        // Fills the symmetric matrix row by row; entry 5, for instance, sums the products of d[1]
        // and d[2].
        for (int i = 0; i < 9; ++i) scatter[i] += double(d[i / 3]) * d[i % 3];
    }
    double left[9], values[3], right[9], work[3];
    if (!Math::Utility::SvdDecompose(scatter, 3, 3, left, values, right, work))
        return side.normalizedOr(FallbackNormal);
    // The third column of the right-hand matrix, which belongs to the last singular value. This
    // relies on the smallest value coming last.
    const Vector3f normal{float(right[2]), float(right[5]), float(right[8])};
    // A singular vector may point either way, so the hint and the vertices' own normals choose the
    // side.
    return std::signbit(dot(normal, side)) ? -normal : normal;
}

// ---- Rays

// The test of Möller and Trumbore.
std::optional<RayHit> ray_triangle_intersect(const BVH& bvh, const Ray& ray, std::uint32_t face) {
    const Vector3f& corner = bvh.V[bvh.F(0, face)];
    const Vector3f e1 = bvh.V[bvh.F(1, face)] - corner, e2 = bvh.V[bvh.F(2, face)] - corner;
    const Vector3f h = cross(ray.direction, e2);
    const float determinant = dot(e1, h);
    // Zero if the ray runs parallel to the triangle or the triangle has no area; the division
    // would fail. Either sign passes, so both sides of a triangle can be hit.
    if (determinant == 0.0f) return {};
    const float inverse = 1.0f / determinant;
    const Vector3f s = ray.origin - corner, q = cross(s, e1);
    const float u = dot(s, h) * inverse, v = dot(ray.direction, q) * inverse, t = dot(e2, q) * inverse;
    if (u >= 0.0f && v >= 0.0f && u + v <= 1.0f && t >= ray.tmin && t <= ray.tmax) return RayHit{face, t, u, v};
    return {};
}

namespace {

// The slab test.
bool Enters(const Ray& ray, const Box& box) {
    float near = ray.tmin, far = ray.tmax;
    for (int axis = 0; axis < 3; ++axis) {
        const float toMin = box.boxMin[axis] - ray.origin[axis], toMax = box.boxMax[axis] - ray.origin[axis];
        // For a slab from 2 to 4 and a step of 2 from the origin, the ray is inside from 1 to 2.
        // The inner min and max put the two in order when the step is negative. With a step of
        // zero, the ray never changes its coordinate, so its origin must already lie in the slab.
        if (const float step = ray.direction[axis]; step != 0.0f) {
            near = std::max(near, std::min(toMin / step, toMax / step));
            far = std::min(far, std::max(toMin / step, toMax / step));
        } else if (toMin > 0.0f || toMax < 0.0f) {
            return false;
        }
    }
    return near <= far;
}

}  // namespace

// The ray is a copy because its end is pulled in at every hit.
std::optional<RayHit> ray_intersect(const BVH& bvh, Ray ray) {
    if (bvh.nodes.empty() || bvh.F.empty()) return {};
    std::optional<RayHit> nearest;
    std::array<std::uint32_t, BVH::MaxDepth> deferred;
    std::size_t deferredCount = 0;
    for (std::uint32_t index = 0;;) {
        const BVHNode& node = bvh.nodes[index];
        if (Enters(ray, node)) {
            if (!node.isLeaf()) {
                // The left child comes right after its node, so only the right one has to be put
                // off. At most one node per level waits, which is why MaxDepth entries suffice; at
                // throws if a tree is deeper.
                deferred.at(deferredCount++) = node.startOrRight;
                ++index;
                continue;
            }
            for (const std::uint32_t face : bvh.primitives(node)) {
                if (const auto hit = ray_triangle_intersect(bvh, ray, face)) {
                    nearest = hit;
                    // From here on, boxes and triangles farther away fail their own tests, so the
                    // last hit found is the nearest.
                    ray.tmax = hit->t;
                }
            }
        }
        if (deferredCount == 0) return nearest;
        index = deferred[--deferredCount];
    }
}

// ---- Smoothing

namespace {

// To the nearest place straight above or below, if one is nearer than the reach.
Vector3f Reproject(const BVH* bvh, const Vector3f& point, const Vector3f& normal, float reach) {
    if (!bvh) return point;
    const auto distanceAlong = [&](const Vector3f& direction) {
        const auto hit = ray_intersect(*bvh, {point, direction, 0.0f, reach});
        return hit ? hit->t : Infinity;
    };
    const float above = distanceAlong(normal), below = distanceAlong(-normal);
    // Also true if both rays miss, as both distances are then infinite.
    if (std::min(above, below) >= reach) return point;
    // With 0.2 above and 0.1 below, the point moves by -0.1 along the normal.
    return point + normal * (below > above ? above : -below);
}

std::vector<VectorXu> NeighborsOf(const NetworkGraph& mesh) {
    const MatrixXu& F = mesh.F;
    std::vector<VectorXu> neighbours(mesh.O.size());
    for (std::uint32_t f = 0; f < F.cols(); ++f) {
        for (std::uint32_t k = 0; k < side_count(F, f); ++k) {
            const std::uint32_t a = F(k, f), b = F((k + 1) % F.rows(), f);
            // An edge is met once from each of its faces. Without this test, its ends would weigh
            // twice in each other's mean.
            if (a == b || std::ranges::count(neighbours[a], b) != 0) continue;
            neighbours[a].push_back(b);
            neighbours[b].push_back(a);
        }
    }
    return neighbours;
}

}  // namespace

void smooth_and_reproject(NetworkGraph& mesh, const VertexSet& creases, float scale, const BVH* bvh, int iterations) {
    const Timer timer;
    const std::vector<VectorXu> neighbours = NeighborsOf(mesh);
    const float reach = 0.5f * scale;
    // These take the results of a pass and are then swapped with the mesh, so they come back
    // holding older values. Every branch below must therefore write both entries, even for a
    // vertex that doesn't move.
    MatrixXf positions(mesh.O.size()), normals(mesh.O.size());
    for (int pass = 0; pass < iterations; ++pass) {
        ForEachIndex(mesh.O.size(), [&](std::uint32_t v) {
            if (v >= mesh.FirstOfInput) {
                normals[v] = mesh.N[v];
                positions[v] = mesh.O[v];
            } else if (neighbours[v].empty() || creases.contains(v)) {
                normals[v] = mesh.N[v];
                // Creases and lone vertices are put on the input once, in the first pass, and then
                // stay; they are never averaged. A lone vertex has no neighbours to take a mean
                // of.
                positions[v] = pass == 0 ? Reproject(bvh, mesh.O[v], normals[v], reach) : mesh.O[v];
            } else {
                normals[v] = fitted_normal(mesh, neighbours[v], mesh.N[v]);
                // The rays start from the mean of the neighbours and run along the normal just
                // fitted. If they find nothing within half an edge length, the vertex stays at the
                // mean.
                positions[v] = Reproject(bvh, mean_of(mesh.O, neighbours[v]), normals[v], reach);
            }
        });
        mesh.O.swap(positions);
        mesh.N.swap(normals);
    }
    // A negative count runs no pass, but as an unsigned length it would ask for an enormous
    // string, hence the max.
    solverLog("Step 10: Running {} smoothing & reprojection steps ..{} done. (took {})", iterations,
              std::string(std::size_t(std::max(iterations, 0)), '.'), format_duration(timer.value()));
}

}  // namespace kyl::Algo::FieldRemesher
