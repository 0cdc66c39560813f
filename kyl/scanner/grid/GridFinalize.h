// What turns partial meshes into a clean one.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::GridFinalize {

// Removes the pieces of fewer triangles than that, unless the mesh has only one. Pieces hang together by edges.
void RemoveSmallPieces(Data::Surface::GPolyhedron& mesh, int minTriangleCount);

}  // namespace kyl::GridFinalize
