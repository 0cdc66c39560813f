// Texture coordinates without a seam, for an open mesh of one piece: the map of LSCM, by way of the half-edge mesh.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::PMPWrapper {

// On success the handle gets a new mesh, with TriangleUVCoords and no other extra data. Its positions are rounded to
// floats about the centroid, and triangles that then have no area are gone. False, and nothing changes, when the mesh
// is empty, closed, in several pieces or no manifold, or when a triangle would collapse in the texture. Never throws.
// The time grows as that of LSCM.
bool PlainUVComputation(Mesh& mesh);

}  // namespace kyl::Algo::PMPWrapper
