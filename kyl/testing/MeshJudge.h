// The judge of meshes. It works everything out by itself, in the plain way, and leans on no search of the library.
//
//     ExpectSound(result);
//     EXPECT_EQ(EulerNumber(result), 2);
//     EXPECT_LT(DistanceBetween(result, source), 0.01);
#pragma once

#include <cstddef>
#include <source_location>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Testing {

// Lets the judge take a mesh as well as its handle.
struct AnyMesh {
    AnyMesh(const GPolyhedron& polyhedron) : mesh(polyhedron) {}
    AnyMesh(const Mesh& handle);
    const GPolyhedron& mesh;
};

// What every operation must leave behind: the invariants of tables, links and octree hold; all coordinates are finite;
// the kept box is that of the vertices; no scratch pointer is left; and no edge is doubled, beyond the number allowed
// (for a mesh that came in with some).
void ExpectSound(AnyMesh mesh, std::size_t doubledEdges = 0,
                 std::source_location caller = std::source_location::current());
// Sound, without a free edge, with one fan of triangles around each vertex, and facing outwards. The Euler number is 2
// for each piece, less 2 for each handle.
void ExpectSolid(AnyMesh mesh, int eulerNumber = 2, std::source_location caller = std::source_location::current());

// Vertices that are in use, less edges, plus triangles: 2 for a ball, 1 for a disc, 0 for a torus or a tube.
int EulerNumber(AnyMesh mesh);
std::size_t CountFreeEdges(AnyMesh mesh);
std::size_t CountDoubledEdges(AnyMesh mesh);     // that run from one vertex to another as an earlier one does
std::size_t CountPinchedVertices(AnyMesh mesh);  // with more than one fan of triangles
std::size_t CountFlatTriangles(AnyMesh mesh);    // no higher than 1e-9 of their longest edge

// Distances from the nearest triangle; infinite without one.
std::vector<double> DistancesTo(AnyMesh mesh, const std::vector<GPointDouble>& points);
double FarthestFrom(AnyMesh mesh, const std::vector<GPointDouble>& points);  // the largest of them; 0 without points
// How far the first mesh strays from the second, at the corners, edge middles and centres of its triangles.
double DistanceFromTo(AnyMesh from, AnyMesh to);
double DistanceBetween(AnyMesh a, AnyMesh b);  // the larger of both ways: about the Hausdorff distance

// To compare two results bit by bit: three corners for each triangle, in the order of the table.
std::vector<GPointDouble> CornersOf(AnyMesh mesh);
std::vector<GPointDouble> VerticesOf(AnyMesh mesh);

}  // namespace kyl::Testing
