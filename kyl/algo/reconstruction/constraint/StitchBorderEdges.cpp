// Free edges are few: the pass over the triangles that finds them is the only part worth running in parallel.
#include "kyl/algo/reconstruction/constraint/StitchBorderEdges.h"

#include <cstdint>
#include <functional>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {

// Gives the same key for both directions of an edge. std::less orders even pointers to unrelated
// objects, for which a plain < promises nothing.
EdgeKey MakeEdgeKey(const MeshVertex* a, const MeshVertex* b) {
    return std::less<>()(a, b) ? EdgeKey(a, b) : EdgeKey(b, a);
}

EdgeTriangleMap FindBorderEdges(Mesh& mesh) {
    // Bytes rather than bools: the bits of a std::vector<bool> share memory, and parallel writes
    // to them would clash.
    std::vector<std::uint8_t> hasFreeEdge(mesh.GetTriangleCount());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(hasFreeEdge), [&](std::size_t i) {
        const Triangle& t = mesh.GetTriangle(std::uint32_t(i));
        hasFreeEdge[i] = !t.Neighbor[0] || !t.Neighbor[1] || !t.Neighbor[2];
    });

    EdgeTriangleMap edges;
    // One thread fills the map, in the order of the triangles, so the users of an edge are listed
    // the same way in every run.
    for (std::uint32_t i = 0; i < hasFreeEdge.size(); ++i) {
        if (!hasFreeEdge[i]) continue;
        Triangle& t = mesh.GetTriangle(i);
        for (int k = 0; k < 3; ++k)
            if (!t.Neighbor[k])
                edges[MakeEdgeKey(t.Vertex[k], t.Vertex[Data::Primitive::NextCorner(k)])].emplace_back(&t, k);
    }
    return edges;
}

EdgeTriangleMap StitchBorderEdges(Mesh& mesh, Thermometer* gauge) {
    ProgressStages progress(gauge, {1, 1});
    progress.Next();
    // All free edges are gathered before the first link is set. Linking on the way would pair the
    // first two triangles of an edge before a third one was seen.
    const EdgeTriangleMap edges = FindBorderEdges(mesh);

    progress.Next();
    Data::Surface::MeshEdit edit(mesh.Convert(), Collection::Span<Triangle* const>());
    edit.SkipCheck();  // the caller deals with what isn't manifold
    EdgeTriangleMap crowded;
    // An edge with one user is a true border and stays free. Two users become each other's
    // neighbours, whichever way they face. With three or more, no pair is preferred: none is
    // linked, and the edge is returned to the caller. Keys compare vertices by address, so edges
    // that merely lie on each other aren't matched.
    for (const auto& [key, users] : edges) {
        if (users.size() == 2) {
            users[0].first->Neighbor[users[0].second] = users[1].first;
            users[1].first->Neighbor[users[1].second] = users[0].first;
        } else if (users.size() > 2) {
            const GPointDouble& p = key.first->Position;
            DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(
                Log::Verbosity::Warning,
                "Non-manifold edge detected between vertices ({}, {}, {}) shared by {} triangles.", p.x, p.y, p.z,
                users.size());
            crowded.emplace(key, users);
        }
    }
    return crowded;
}

}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal
