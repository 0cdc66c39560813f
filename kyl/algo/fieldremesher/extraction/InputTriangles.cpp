// The faces of a triangular network on a mesh. Each vertex of the network stands for a patch of the input's vertices,
// and three patches meet in a triangle of the input.
#include <array>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::FieldRemesher {
namespace {

// The vertices of the network that stand for those of the input. What was removed as spurious goes to its neighbours.
VectorXu OwnersOf(const LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy) {
    VectorXu owners = graph.vertexOfInput, queue;
    for (std::uint32_t i = 0; i < owners.size(); ++i)
        if (owners[i] != INVALID) queue.push_back(i);
    for (std::size_t next = 0; next < queue.size(); ++next) {
        const std::uint32_t owner = owners[queue[next]];
        for (const Link& link : hierarchy.adjacency[0][queue[next]]) {
            if (owners[link.id] != INVALID) continue;
            owners[link.id] = owner;
            queue.push_back(link.id);
        }
    }
    return owners;
}

// Of a triangle, by the regions around it.
Vector3f NearestPlace(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& p) {
    const Vector3f ab = b - a, ac = c - a;
    const float abA = dot(ab, p - a), acA = dot(ac, p - a), abB = dot(ab, p - b), acB = dot(ac, p - b),
                abC = dot(ab, p - c), acC = dot(ac, p - c);
    if (abA <= 0.0f && acA <= 0.0f) return a;
    if (abB >= 0.0f && acB <= abB) return b;
    if (acC >= 0.0f && abC <= acC) return c;
    const float beyondAB = abA * acB - abB * acA, beyondAC = abC * acA - abA * acC, beyondBC = abB * acC - abC * acB;
    if (beyondAB <= 0.0f && abA >= 0.0f && abB <= 0.0f) return a + ab * (abA / (abA - abB));
    if (beyondAC <= 0.0f && acA >= 0.0f && acC <= 0.0f) return a + ac * (acA / (acA - acC));
    const float fromB = acB - abB, fromC = abC - acC;
    if (beyondBC <= 0.0f && fromB >= 0.0f && fromC >= 0.0f) return b + (c - b) * (fromB / (fromB + fromC));
    return a + (ab * beyondAC + ac * beyondAB) / (beyondAB + beyondAC + beyondBC);
}

}  // namespace

MatrixXu triangles_of_input(const LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy) {
    const VectorXu owners = OwnersOf(graph, hierarchy);
    const MatrixXu& F = hierarchy.F;
    struct Face {
        std::array<std::uint32_t, 3> corners;  // ascending
        int side;                              // 1 if they run round the normal, or -1
    };
    std::vector<Face> faces;
    for (std::uint32_t f = 0; f < F.cols(); ++f) {
        std::array c{owners[F(0, f)], owners[F(1, f)], owners[F(2, f)]};
        if (std::ranges::count(c, INVALID) > 0 || c[0] == c[1] || c[1] == c[2] || c[2] == c[0]) continue;
        std::ranges::rotate(c, std::ranges::min_element(c));
        const bool isAscending = c[1] < c[2];
        if (!isAscending) std::swap(c[1], c[2]);
        faces.push_back({c, isAscending ? 1 : -1});
    }
    std::ranges::sort(faces, {}, &Face::corners);

    // Where a patch has a tongue between two others, the same three meet again, facing the other way.
    MatrixXu result(3, VectorXu());
    for (std::size_t begin = 0, end = 0; begin < faces.size(); begin = end) {
        const auto [a, b, c] = faces[begin].corners;
        int sum = 0;
        for (; end < faces.size() && faces[end].corners == faces[begin].corners; ++end) sum += faces[end].side;
        for (; sum > 0; --sum) result.appendCol({a, b, c});
        for (; sum < 0; ++sum) result.appendCol({a, c, b});
    }
    return result;
}

Flags find_lost_pieces(const MatrixXu& triangles, const LatticeGraph& graph,
                       const MultiResolutionHierarchy& hierarchy) {
    if (triangles.empty()) return Flags(hierarchy.size(), true);
    const MatrixXu& F = hierarchy.F;
    Collection::DisjointSets pieces(hierarchy.size());
    for (std::uint32_t e = 0; e < F.size(); ++e) pieces.unite_lock_free(F.from(e), F.to(e));
    Flags hasTriangle(graph.positions.size()), isKept(hierarchy.size()), isLost(hierarchy.size());
    for (std::uint32_t e = 0; e < triangles.size(); ++e) hasTriangle[triangles.from(e)] = true;
    for (std::uint32_t i = 0; i < hierarchy.size(); ++i)
        if (const std::uint32_t v = graph.vertexOfInput[i]; v != INVALID && hasTriangle[v])
            isKept[pieces.find(i)] = true;
    for (std::uint32_t e = 0; e < F.size(); ++e)  // the crumbs of a torn scan may go
        if (hierarchy.edgeToOpposite[e] == INVALID) isKept[pieces.find(F.from(e))] = true;
    for (std::uint32_t e = 0; e < F.size(); ++e) isLost[F.from(e)] = !isKept[pieces.find(F.from(e))];
    return isLost;
}

void place_on_input(LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy) {
    const MatrixXf& places = hierarchy.positions[0];
    MatrixXf nearest = graph.positions;
    VectorXf distances(nearest.size(), Infinity);
    for (std::uint32_t f = 0; f < hierarchy.F.cols(); ++f) {
        const auto corners = hierarchy.F.col(f);
        for (const std::uint32_t corner : corners) {
            const std::uint32_t v = graph.vertexOfInput[corner];
            if (v == INVALID) continue;
            const Vector3f& p = graph.positions[v];
            const Vector3f place = NearestPlace(places[corners[0]], places[corners[1]], places[corners[2]], p);
            const float distance = (place - p).squaredNorm();
            if (distance < distances[v]) nearest[v] = place, distances[v] = distance;
        }
    }
    constexpr float MostOutside = 0.1f;  // in edges: so a bent surface keeps its volume
    const float limit = MostOutside * hierarchy.scale;
    for (std::uint32_t v = 0; v < nearest.size(); ++v)
        if (distances[v] > limit * limit && !graph.creases.contains(v)) graph.positions[v] = nearest[v];
}

}  // namespace kyl::Algo::FieldRemesher
