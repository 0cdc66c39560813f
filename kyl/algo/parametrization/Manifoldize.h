// Takes any mesh apart into such as can be unwrapped: of one piece, and without a topological error.
#pragma once

#include <vector>

#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Parametrization::Details {

// Each triangle is in one of the results. A mesh that is sound already is the only one, and isn't copied. One of a
// single piece loses its faulty triangles, which come back as meshes of their own: pass a clone to keep it whole.
std::vector<Mesh> Manifoldize(Mesh& mesh);

// A mesh for each triangle, in their order, with all that the triangle carries.
std::vector<Mesh> Individualize(Mesh mesh);

}  // namespace kyl::Algo::Parametrization::Details
