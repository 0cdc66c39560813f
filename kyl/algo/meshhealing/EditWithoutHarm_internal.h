// For work that edits a mesh step by step, each sound by itself: together they may push a surface through another one.
#pragma once

#include <functional>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// To ask a CrossingSearch before each edit takes about as long as the edits themselves, and most meshes need none. So
// the work is done without. Only where that leaves triangles that cross or lie on each other, and didn't before, the
// mesh becomes what it was, and the work is done with such a search, and leaves out the edits that do harm.
//
// After an exception, the mesh is left half edited; see WorkOn.
void EditWithoutHarm(Mesh& mesh, Thermometer* progress,
                     const std::function<void(bool asksFirst, Thermometer* progress)>& work);

}  // namespace kyl::Algo::MeshHealing::Details
