#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// The triangles, by ascending indices, of flaps: crumbs without thickness, whose triangles lie there twice and face
// both ways, and which stand on a surface that goes on without them. If only one of each two triangles went, the other
// would be a third sheet there.
std::vector<unsigned> FindFlaps(const Mesh& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
