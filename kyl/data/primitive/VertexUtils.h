// Questions about a vertex of a mesh that take a look at the triangles around it.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {

namespace VertexUtils {

// A triangle that has a free edge at the vertex, or null.
Triangle* IsOnFreeEdge(MeshVertex* v);

}  // namespace VertexUtils
}  // namespace kyl::Data::Primitive
