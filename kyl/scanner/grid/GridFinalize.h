// What turns partial meshes into a clean one.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/scanner/grid/GridOptions.h"

namespace kyl::Collection {
template <class T>
class TableSimpleOf;
}
namespace kyl::Scanner {
class GridTable;
}

namespace kyl::GridFinalize {

// Meshes each grid, reduces the meshes, stitches them, and treats the result as the options say. The caller owns it.
// Pinholes at the seams, too small for a missing cell, are always closed. Only the remeshing reads the cloud. The
// grids' curvature scores are computed anew.
//
// Null when no grid gives enough triangles, for an unknown treatment, and when the remeshing fails. A requested stop
// throws Exception::E_Escape. The result doesn't depend on the number of threads.
GPolyhedron* Finalize(Scanner::GridTable& table, const PointCloud& cloud, Scanner::FinalizeOptions options,
                      Thermometer* thermometer);

// Stitches the meshes in pairs, see StitchMeshes, and removes the small pieces after each. Returns the one that holds
// the result: the first that has triangles. The others hold leftovers, and all stay the caller's. Null for an empty
// table. What can't be stitched becomes a separate piece. A requested stop throws Exception::E_Escape.
GPolyhedron* Stitching(Collection::TableSimpleOf<GPolyhedron>& meshes, double toleranceDistance,
                       double minTriangleCount, Thermometer* thermometer);

// Fills the free contours up to that length, an outline too, as far as they can be filled.
void FillHoles(GPolyhedron& mesh, double maxContourLength);

// Removes the pieces of fewer triangles than that, unless the mesh has only one. Pieces hang together by edges.
void RemoveSmallPieces(GPolyhedron& mesh, int minTriangleCount);

}  // namespace kyl::GridFinalize
