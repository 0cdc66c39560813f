/*
 * Keeps the number of free edges up to date at vertices with more than 100 triangles. The
 * constructor counts triangles per vertex and walks once around each crowded one, and later
 * questions are answered from the map. BeforeRemoval reads the neighbour links of the triangle, so
 * it must run while they are still intact.
 */
#include "kyl/algo/toolbox/mesh/CrowdedFans_internal.h"

#include <vector>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::MeshToolbox {

using Data::Primitive::PreviousCorner;
using Data::Primitive::TriangleFanCursor;

namespace {

constexpr std::uint32_t ManyTriangles = 100;  // a walk around fewer takes no time that matters

}  // namespace

CrowdedFans::CrowdedFans(const MeshCore& mesh) {
    std::vector<std::uint32_t> counts(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex) ++counts[v->TableIndex];
    for (const Triangle* const t : mesh.Triangles) {
        for (const MeshVertex* const v : t->Vertex) {
            std::uint32_t& count = counts[v->TableIndex];
            if (count <= ManyTriangles) continue;
            std::uint32_t met = 0;
            const auto end = Data::Primitive::WalkFan(
                t, v, [&](const Triangle&, int) { ++met; }, true);
            // If the walk meets fewer triangles than were counted, the rest belong to another fan,
            // and the vertex stays out of the map.
            if (met == count && end != TriangleFanCursor::State::Broken)
                m_FreeEdges[v] = end == TriangleFanCursor::State::Border ? 2 : 0;
            count = 0;  // seen
        }
    }
}

std::optional<int> CrowdedFans::CountFreeEdges(const MeshVertex& v) const {
    if (m_FreeEdges.empty()) return {};
    const auto found = m_FreeEdges.find(&v);
    return found == m_FreeEdges.end() ? std::nullopt : std::optional(found->second);
}

void CrowdedFans::BeforeRemoval(const Triangle& t) {
    if (m_FreeEdges.empty()) return;
    for (const int corner : {0, 1, 2}) {
        const auto found = m_FreeEdges.find(t.Vertex[corner]);
        if (found == m_FreeEdges.end()) continue;
        // These are the two edges that meet at the corner. Taking a triangle with both neighbours
        // out of a closed fan turns 0 into 2.
        for (const int edge : {corner, PreviousCorner(corner)}) found->second += t.Neighbor[edge] ? 1 : -1;
    }
}

}  // namespace kyl::Algo::MeshToolbox
