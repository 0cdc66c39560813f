// What becomes of a vertex's normal when another vertex is merged into it.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Takes the normal of the kept vertex away, if it is that of an exact shape and the merged one's differs visibly.
// resetIfMissing: also when the merged one has none.
void ResetDivergentVertexNormal(const Primitive::MeshVertex& merged, Primitive::MeshVertex& kept, bool resetIfMissing);

// Whether normals at an angle, given by its squared sine, would move the other end of an edge at the vertex by more
// than 0.005.
bool IsNormalDivergenceVisible(double squareSine, const Primitive::MeshVertex& v);

}  // namespace kyl::Data::Surface::Details
