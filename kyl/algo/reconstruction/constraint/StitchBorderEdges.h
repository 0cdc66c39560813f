// Links the triangles of pieces that share their vertices along a seam, but aren't neighbours yet. Only the identity of
// vertices counts, never their position.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {

using EdgeKey = std::pair<const MeshVertex*, const MeshVertex*>;  // the lower address first
// For each edge its triangles, in the order of their table, with the edge's index in each.
using EdgeTriangleMap = std::map<EdgeKey, std::vector<std::pair<Triangle*, int>>>;

EdgeKey MakeEdgeKey(const MeshVertex* a, const MeshVertex* b);
EdgeTriangleMap FindBorderEdges(Mesh& mesh);  // all free edges

// Links each edge that is free in exactly two triangles, whichever way they run through it. Those that are free in more
// stay so: they are logged and returned. The gauge may be null.
EdgeTriangleMap StitchBorderEdges(Mesh& mesh, Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal
