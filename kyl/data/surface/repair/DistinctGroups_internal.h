// A mesh that crosses itself, taken apart: without the crossing triangles it falls into pieces, and the pieces that
// continue each other beyond a crossing make a group.
#pragma once

#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface::Details {

// Sets of triangles that hang together by edges, each in the order of the mesh.
struct CrossingsAndPieces {
    GPolyhedron::TriangleGroups intersecting;  // triangles that cross others
    GPolyhedron::TriangleGroups pieces;        // what remains of the mesh without them
};

// The sets stand in the order of their first triangles. (GPolyhedronSelfIntersection.cpp)
CrossingsAndPieces GroupTriangles(const GPolyhedron& mesh, const Collection::QuickTableOfBit& isCrossing);

struct iS3_DistinctGroup {
    bool TakesPart = false;            // its first piece touches the crossings with two triangles at least
    std::vector<Triangle*> Triangles;  // none when another group has absorbed it
    std::vector<GPointDouble> Points;  // ends of the crossing segments at which its pieces are joined
};

// A group for each piece, at its position. Of two that are merged, the earlier one absorbs the other.
std::vector<iS3_DistinctGroup> FindDistinctGroups(const GPolyhedron& mesh, const GPolyhedron::TriangleGroups& pieces,
                                                  const std::vector<iS3_IntersectionTriTri>& crossings,
                                                  Thermometer* recording, Thermometer* merging);

}  // namespace kyl::Data::Surface::Details
