#include "kyl/scanner/grid/GridFinalize.h"

#include <unordered_map>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::GridFinalize {

void RemoveSmallPieces(Data::Surface::GPolyhedron& mesh, int minTriangleCount) {
    if (minTriangleCount <= 1 || mesh.GetNumberOfPieces(true) < 2) return;
    // The count has stamped each piece with a number of its own.
    std::unordered_map<std::uint32_t, int> sizes;
    for (const Triangle* t : mesh.Triangles) ++sizes[t->SearchNumber];
    std::vector<Triangle*> removed;
    for (Triangle* t : mesh.Triangles)
        if (sizes[t->SearchNumber] < minTriangleCount) removed.push_back(t);
    mesh.RemoveTriFromPoly(removed);
}

}  // namespace kyl::GridFinalize
