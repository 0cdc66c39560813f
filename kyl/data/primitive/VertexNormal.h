// The normal of a mesh vertex, from the triangles around it.
#pragma once

#include "kyl/data/primitive/Triangle.h"

namespace KylGeom {

// The mean of the compressed normals of the triangles around v, weighted by their angles there; of length 1, or null
// when they cancel out. It starts at t and goes on both ways up to a free edge, or a triangle whose normal has a cosine
// below the limit with that of t; -2 takes them all. False when there is no triangle beside t, or no t.
bool ComputeVertexNormal(kyl::Math::Algebra::GVector3& normal, const kyl::Data::Primitive::MeshVertex& v,
                         const kyl::Data::Primitive::Triangle* t, double cosLimit);

}  // namespace KylGeom
