// Local repairs of borders and seams. All leave unused vertices in the mesh, without a TriUsing, so that lists of
// vertices stay good.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion::Stitch {

std::vector<const Triangle*> FindFoldedEars(const GPolyhedron& mesh);
// Those that have a free edge in the same place, and run along it the same way: one of them is turned over.
std::vector<const Triangle*> FindTurnedOver(const GPolyhedron& mesh);

// ---- These two open their own edit.
// Border triangles that turn away from their surroundings by 78 degrees more than these vary, but for those that have
// others along their free edges, and for walls above a height. All stay if surface farther than that from the rest
// would go.
void RemoveFoldedBorderTriangles(GPolyhedron& mesh, double height);
// Triangles that hang on one neighbour, at a right angle or sharper. Those of a part with sharp edges are its surface:
// so only what isn't spared goes.
void RemoveFoldedEars(GPolyhedron& mesh, const std::vector<const Triangle*>& spared);

// ---- These work within an edit of the whole mesh.
// Deletes what the work has cut off and that lies on the rest of the mesh, or beside it: small pieces with any of the
// vertices, given by table index, and all within the distance.
void RemoveScraps(GPolyhedron& mesh, const std::vector<bool>& isTouched, double distance);
// Where several fans of triangles meet in one of the vertices, each further fan gets a vertex of its own.
void SplitPinchedVertices(GPolyhedron& mesh, const std::vector<MeshVertex*>& vertices);
// Merges the vertex into its nearest neighbour within the distance with which the surface stays what it is, but for the
// gap.
void CollapseIntoNeighbor(GPolyhedron& mesh, MeshVertex& v, double distance, double gap);
// Gets rid of triangles around the vertex that have no height, or are thin and stand on edge, by flips that move the
// surface by no more than the gap.
void RemoveCapsAround(GPolyhedron& mesh, MeshVertex& v, double gap);
// Flips triangles around the vertex that lie upside down on all their neighbours, and are no higher than the gap.
void UnfoldAround(MeshVertex& v, double gap);

}  // namespace kyl::Algo::Fusion::Stitch
