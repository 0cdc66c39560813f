// Solids within others of the same mesh, which belong to these already.
#pragma once

#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Boolean::Details {

// The mesh itself when there are none, or when any of them crosses what is around it. The mesh must be closed. A stop
// is thrown.
Mesh WithoutHiddenParts(const Mesh& mesh, Thermometer* progress);

}  // namespace kyl::Algo::Boolean::Details
