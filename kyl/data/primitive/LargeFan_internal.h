// Vertices with so many triangles that these can't all be asked for each edge at the vertex.
#pragma once

#include "kyl/data/primitive/TriangleFanCursor.h"

namespace kyl::Data::Primitive {

inline constexpr int LargeFan = 256;  // triangles

inline bool HasLargeFan(const Triangle& t, const MeshVertex* v) {
    int triangles = 0;
    WalkFan(&t, v, [&triangles](const Triangle&, int) { return ++triangles == LargeFan; });
    return triangles == LargeFan;
}

}  // namespace kyl::Data::Primitive
