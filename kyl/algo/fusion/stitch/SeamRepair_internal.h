// Local repairs of borders and seams. All leave unused vertices in the mesh, without a TriUsing, so that lists of
// vertices stay good.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion::Stitch {

// ---- These two open their own edit.
// Border triangles that turn away from their surroundings by 78 degrees more than these vary.
void RemoveFoldedBorderTriangles(GPolyhedron& mesh);
void RemoveFoldedEars(GPolyhedron& mesh);  // triangles that hang on one neighbour, at a right angle or sharper

// ---- These work within an edit of the whole mesh.
// Where several fans of triangles meet in one of the vertices, each further fan gets a vertex of its own.
void SplitPinchedVertices(GPolyhedron& mesh, const std::vector<MeshVertex*>& vertices);
// Merges the vertex into its nearest neighbour within the distance with which the surface stays what it is.
void CollapseIntoNeighbour(GPolyhedron& mesh, MeshVertex& v, double distance);
// Gets rid of triangles around the vertex that have no height, or are thin and stand on edge, by flips.
void RemoveCapsAround(GPolyhedron& mesh, MeshVertex& v);

}  // namespace kyl::Algo::Fusion::Stitch
