// The engine that cuts triangles where they meet others: TrianglesSplit and the cuts of kyl/algo/meshrepair are fronts.
#pragma once

#include <vector>

#include "kyl/algo/meshhealing/ComputeSelfIntersections.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct CutTriangles {
    enum class Corners { Share, KeepApart };  // of whole triangles, where sheets touch in a corner

    std::vector<Triangle*> Pieces;  // of all triangles that were cut, by their indices
    bool HasChanged = false;        // also where sheets only got a common vertex
    bool IsComplete = true;         // else some triangle couldn't be cut, and is as it was

    // Cuts along the segments of each pair, which may be a triangle and itself. Triangles that meet get common vertices
    // there: the first ones within the tolerance on each axis. Triangles with an area below its square take no cuts.
    //
    // The first piece of a triangle is the triangle itself, and all have its texture and extra data, but no neighbours.
    // The mesh loses its octree. After a stop it is as it was otherwise.
    static CutTriangles Compute(GPolyhedron& mesh, const std::vector<TriangleIntersection>& intersections,
                                double tolerance, Corners corners, Thermometer* progress);
};

}  // namespace kyl::Algo::MeshHealing::Details
