// Better triangles between the same vertices, by flips of edges.
#pragma once

#include <vector>

#include "kyl/platform/Span.h"

namespace kyl::Data::Primitive {
class Triangle;
}
namespace kyl::Data::Surface {
class GPolyhedron;
}
namespace kyl::Math::Algebra {
struct GVector3;
}

namespace kyl::Algo::Polish {

// One pass over triangles of a mesh, whose search octree follows. The angle is the sine of the smallest one allowed in
// a new triangle. What stands behind it may be null: "updated" gets the triangles that were changed, and all normals
// must face the direction.
void Reorganise2(const Data::Surface::GPolyhedron& mesh, Collection::Span<Data::Primitive::Triangle* const> triangles,
                 unsigned maximumPasses, unsigned neighbourLevel, double minimumAngle,
                 std::vector<Data::Primitive::Triangle*>* updated = nullptr, bool onlySelected = false,
                 void* progress = nullptr, const Math::Algebra::GVector3* direction = nullptr, void* records = nullptr);

}  // namespace kyl::Algo::Polish
