/*
 * Gathers the triangles at each edge in a map, keyed by a number made of the two vertex indices,
 * and turns the crowded edges of such a map into lines. The map points into the mesh, so both
 * steps need the same, unchanged one.
 */
#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"

#include <algorithm>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

std::uint64_t EdgeSignature(const MeshVertex* a, const MeshVertex* b) {
    const auto [low, high] = std::minmax(a->TableIndex, b->TableIndex);
    // Widened before the shift, as a 32-bit value can't be shifted by 32. Indices 7 and 3 give 3 *
    // 2^32 + 7 in either order.
    return std::uint64_t{low} << 32 | high;
}

Result<ExtractEdgeInfo::Output, ExtractEdgeInfo::ExitCode> ExtractEdgeInfo::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, [&]() -> Result<Output, ExitCode> {
        const Mesh& mesh = *iParam.Mesh;
        if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

        Output output;
        EdgeTable(mesh).ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
            const MeshVertex *const first = &mesh.GetVertex(low), *const second = &mesh.GetVertex(sides[0].High);
            // Replaces whatever is stored under the signature, so all sides of an edge have to
            // come in one call.
            EdgeInfo& edge = output.Edges[EdgeSignature(first, second)] = {{}, first, second};
            for (const EdgeTable::Side& side : sides) edge.Triangles.push_back(&mesh.GetTriangle(side.Owner));
        });
        return {std::move(output), ExitCode::Success};
    });
}

Result<ConstructLinesFromEdgeInfo::Output, ConstructLinesFromEdgeInfo::ExitCode> ConstructLinesFromEdgeInfo::Compute(
    const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, [&]() -> Result<Output, ExitCode> {
        if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
        if (iParam.EdgeInfo->Edges.empty()) return {{}, ExitCode::EmptyEdgeInfo};

        Output output;
        // Counts entries, not distinct triangles: 1 or 2 give nothing, 3 or more give a single
        // line.
        for (const auto& [signature, edge] : iParam.EdgeInfo->Edges)
            if (edge.Triangles.size() > 2)
                output.Lines.push_back(Multiline{edge.FirstVertex->Position, edge.SecondVertex->Position});
        return {std::move(output), ExitCode::Success};
    });
}

}  // namespace kyl::Algo::MeshHealing::Details
