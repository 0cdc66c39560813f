// Deleting triangles of a mesh without pinching it: no vertex is left at which two borders touch.
//
//     DeleteMarkedTriangles(MarkLargeTriangleOnHolesBorder(holes, 2.0), mesh);
//
// A triangle that can't go without pinching a vertex stays. Afterwards the mesh has no unused vertex, and those on free
// edges are marked; indices have changed.
#pragma once

#include <vector>

#include "kyl/algo/toolbox/mesh/Islands.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {
class MeshHole;
}

namespace kyl::Algo::MeshToolbox {

// Repetitions, and what isn't of the mesh, are passed over in both.
void DeleteMarkedTriangles(const std::vector<unsigned>& triangleIndices, Mesh& mesh);

// What becomes of a triangle that can't go when its turn comes.
enum class RefusedTriangle { Stays, FollowsItsNeighbours };  // the latter: it is tried again whenever one has gone

// An island goes as a whole if it can, else triangle by triangle in its order. With onlyOnFreeBorder, islands that
// touch no border stay, and so do single triangles that touch none when their turn comes.
// The gauge may be null. After a stop, which throws E_Escape, the mesh is sound without what was deleted so far.
void DeleteMarkedTriangles(const std::vector<Island>& islands, Mesh& mesh, bool onlyOnFreeBorder, Thermometer* progress,
                           RefusedTriangle refused = RefusedTriangle::Stays);

// False when removing the triangle would split a border at its corner v. True when v is no corner, nor in the place of
// one.
bool CanTriangleBeSafelyRemoved(const Triangle& t, const MeshVertex& v);

// The triangles whose edge on one of the holes is longer than the limit: ascending, and each once.
std::vector<unsigned> MarkLargeTriangleOnHolesBorder(const std::vector<Reconstruction::MeshHole>& holes,
                                                     double maximumLength);

}  // namespace kyl::Algo::MeshToolbox
