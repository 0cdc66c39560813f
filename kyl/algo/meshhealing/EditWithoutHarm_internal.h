// For work that edits a mesh step by step, each sound by itself: together they may push a surface through another one.
#pragma once

#include <functional>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Careful work leaves out the edits that make triangles cross or lie on each other, or more of them than before. To ask
// a CrossingSearch before each takes about as long as the edits themselves, and most meshes need none. So the work is
// first done without care. Only if that leaves such triangles, which weren't there before, the mesh becomes what it
// was, and the work is done with care.
//
// After an exception, the mesh is left half edited; see WorkOn.
void EditWithoutHarm(Mesh& mesh, Thermometer* progress,
                     const std::function<void(bool isCareful, Thermometer* progress)>& work);

}  // namespace kyl::Algo::MeshHealing::Details
