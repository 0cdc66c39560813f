// A single triangle of a mesh: where a point lies on it, its longest edge, and splitting an edge.
#pragma once

#include <utility>

#include "kyl/data/extradata/ProjectionLocationExtraData.h"

namespace kyl::Data::Surface {
class MeshExt;
}

namespace kyl::Algo::TriangleToolbox {

// Where on the triangle a point, or its foot on the triangle's plane, lies. Barycentric weights between -1e-5 and 1e-5
// count as none, so that points just outside an edge are on it.
InTriangleLocation ComputePointLocationInTriangle(const Math::Algebra::GPointDouble& point,
                                                  Data::Primitive::Triangle& triangle);

// Splits an edge, from a to b, at a new last vertex m, which takes the point's place whether or not that is on the
// edge. The triangle (a, b, c) becomes (c, a, m), and its neighbour (b, a, d) becomes (a, d, m); both keep their
// index. Gives the new triangles (b, c, m) and (d, b, m), with the same texture and extra data; the second is null at a
// free edge. The vertex has the mean of what a and b carry. Marks of edges, and the search octree, follow. Two nulls,
// and nothing is changed, without such a triangle or edge, or when the neighbour doesn't run from b to a.
std::pair<Triangle*, Triangle*> InsertOnEdge(Data::Surface::MeshExt& mesh, Triangle* triangle,
                                             const GPointDouble& point, unsigned edge);

// The square of the length, and the edge: the first one of equals.
std::pair<double, unsigned char> LongestEdgeAndIndex(const Triangle& triangle);

}  // namespace kyl::Algo::TriangleToolbox
