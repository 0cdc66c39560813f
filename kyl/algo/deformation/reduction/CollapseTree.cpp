// The triangles of the result are those of the mesh whose corners are merged into three different vertices. That holds
// for any choice of merged vertices, also from several stages side by side. Each stage was sound by itself; but where
// two meet, a vertex of the later one may be joined to one of the earlier in two places, or a triangle be turned over.
// Then both are taken apart further, in the end into the vertices of the mesh, which fit.
#include "kyl/algo/deformation/reduction/CollapseTree_internal.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "kyl/algo/meshsimplification/Graph_internal.h"
#include "kyl/data/primitive/Triangle.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using vg::meshsimplification::gatherInOrder;

CollapseTree::CollapseTree(const MeshCore& mesh, const std::vector<vg::meshsimplification::Stage>& stages)
    : m_Mesh(mesh) {
    for (const MeshVertex* const v : mesh.Vertices) m_Places.push_back(v->Position);
    for (const vg::meshsimplification::Stage& stage : stages) {
        assert(m_Parents.size() + stage.vertexMap.size() == m_Places.size());
        for (const std::uint32_t parent : stage.vertexMap) m_Parents.push_back(Node(m_Places.size()) + parent);
        for (const auto& [x, y, z] : stage.points) m_Places.emplace_back(x, y, z);
    }
    m_TakenApart.resize(m_Places.size());
    m_Standing.resize(m_Places.size());
    UpdateStanding();
    Collect();
}

void CollapseTree::UpdateStanding() {
    for (Node node = Node(m_Places.size()); node-- > 0;) {
        m_Standing[node] = node;
        if (IsOfResult(node)) continue;
        const Node parent = m_Parents[node];
        if (m_Standing[parent] != parent || m_TakenApart[parent] == 0)
            m_Standing[node] = m_Standing[parent];
        else
            m_TakenApart[node] = std::max<std::uint8_t>(m_TakenApart[node], m_TakenApart[parent] - 1);
    }
}

bool CollapseTree::TakeApartNode(Node node, int stages) {
    if (IsOfMesh(node) || m_TakenApart[node] > 0) return false;
    m_TakenApart[node] = std::uint8_t(stages);
    return true;
}

bool CollapseTree::TakeApart(const Corners& corners, int stages) {
    for (const unsigned v : corners) TakeApartNode(m_Collected[v], stages);
    return std::ranges::any_of(corners, [&](unsigned v) { return !IsOfMesh(m_Collected[v]); });
}

void CollapseTree::Settle() {
    do UpdateStanding();
    while (TakeApartMisfits());
}

std::array<CollapseTree::Node, 3> CollapseTree::StandingCornersOf(const Triangle& t) const {
    const auto standing = [&](int k) { return m_Standing[t.Vertex[k]->TableIndex]; };
    return {standing(0), standing(1), standing(2)};
}

bool CollapseTree::TakeApartMisfits() {
    // What the last stage left still fits where nothing near was taken apart.
    const auto findTriangles = [&](const auto& isWanted) {
        return gatherInOrder<const Triangle*>(m_Mesh.Triangles.size(), [&](std::uint32_t i, auto& found) {
            const Triangle* const t = m_Mesh.Triangles[i];
            const auto corners = StandingCornersOf(*t);
            const auto& [a, b, c] = corners;
            if (a != b && b != c && c != a && std::ranges::any_of(corners, isWanted)) found.push_back(t);
        });
    };
    std::vector<bool> isNear(m_Places.size());
    for (const Triangle* const t : findTriangles([&](Node node) { return !IsOfResult(node); }))
        for (const Node node : StandingCornersOf(*t)) isNear[node] = true;

    bool isAny = false;
    std::vector<std::pair<Node, Node>> sides;  // of all triangles around those nodes, in their direction
    for (const Triangle* const t : findTriangles([&](Node node) { return isNear[node]; })) {
        const auto corners = StandingCornersOf(*t);
        for (int k = 0; k < 3; ++k) sides.emplace_back(corners[k], corners[NextCorner(k)]);
        if (std::ranges::all_of(corners, [&](Node node) { return IsOfResult(node); })) continue;
        const GVector3 normal(m_Places[corners[0]], m_Places[corners[1]], m_Places[corners[2]], false);
        if (Dot(normal, t->GetNormal(0)) > 0.0) continue;
        for (const Node node : corners) isAny |= TakeApartNode(node, 1);
    }
    std::ranges::sort(sides);
    Node lastOnBorder = vg::meshsimplification::none;
    for (std::size_t i = 0; i < sides.size(); ++i) {
        const auto& [from, to] = sides[i];
        if (i > 0 && sides[i] == sides[i - 1]) {
            isAny |= TakeApartNode(from, 1);
            isAny |= TakeApartNode(to, 1);
        }
        // Two borders that touch in a vertex
        if (!isNear[from] || std::ranges::binary_search(sides, std::pair(to, from))) continue;
        if (std::exchange(lastOnBorder, from) == from) isAny |= TakeApartNode(from, 1);
    }
    return isAny;
}

vg::meshsimplification::IndexedTriangles CollapseTree::Collect() {
    std::vector<unsigned> indices(m_Places.size(), vg::meshsimplification::none);
    for (const MeshVertex* const v : m_Mesh.Vertices) indices[m_Standing[v->TableIndex]] = 0;
    vg::meshsimplification::IndexedTriangles result;
    m_Collected.clear();
    for (Node node = 0; node < indices.size(); ++node) {
        if (indices[node] == vg::meshsimplification::none) continue;
        indices[node] = unsigned(m_Collected.size());
        m_Collected.push_back(node);
        const GPointDouble& p = m_Places[node];
        result.points.push_back({p.x, p.y, p.z});
    }
    result.triangles = gatherInOrder<Corners>(m_Mesh.Triangles.size(), [&](std::uint32_t t, auto& left) {
        const auto [a, b, c] = StandingCornersOf(*m_Mesh.Triangles[t]);
        if (a != b && b != c && c != a) left.push_back({indices[a], indices[b], indices[c]});
    });
    return result;
}

std::vector<std::uint32_t> CollapseTree::GetVertexMap() const {
    std::vector<std::uint32_t> indices(m_Places.size()), map;
    for (std::uint32_t i = 0; i < m_Collected.size(); ++i) indices[m_Collected[i]] = i;
    for (const MeshVertex* const v : m_Mesh.Vertices) map.push_back(indices[m_Standing[v->TableIndex]]);
    return map;
}

}  // namespace kyl::Algo::Deformation
