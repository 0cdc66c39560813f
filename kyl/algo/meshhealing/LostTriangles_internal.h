// Triangles that solids have lost, also where others touch them.
#pragma once

#include <optional>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// A welded mesh of solids, closed again: by whatever triangles share an edge, as many run through it either way. The
// same mesh where nothing is missing; nothing where that is more than a few flat places, as of a sheet, or where
// triangles aren't oriented alike.
std::optional<Mesh> WithLostTriangles(const Mesh& mesh, double tolerance);

}  // namespace kyl::Algo::MeshHealing::Details
