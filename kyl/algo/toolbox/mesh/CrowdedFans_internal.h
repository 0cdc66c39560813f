// Vertices with very many triangles, such as the middle of a disc. Who asks for each triangle that goes whether the fan
// around such a vertex is still closed must not walk around it each time.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "kyl/algo/toolbox/mesh/Islands.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::MeshToolbox {

// Keeps the number of free edges at each of these vertices while triangles are removed.
class CrowdedFans {
public:
    CrowdedFans() = default;
    explicit CrowdedFans(const MeshCore& mesh);

    // None for a vertex with few triangles, or where they form several fans: there it takes a walk.
    std::optional<int> CountFreeEdges(const MeshVertex& v) const;
    void BeforeRemoval(const Triangle& t);

private:
    std::unordered_map<const MeshVertex*, int> m_FreeEdges;
};

// What the function without fans tells, from the triangles of the island alone where the fans know the vertex.
// isOfIsland serves all islands of a mesh in turn, so that small ones cost little: it marks none before and after.
bool IsIslandRemovable(Island island, const CrowdedFans& fans, std::vector<bool>& isOfIsland);

}  // namespace kyl::Algo::MeshToolbox
