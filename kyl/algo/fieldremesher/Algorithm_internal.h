// What the remesher keeps between its calls, and the way between its coordinates and the caller's.
#pragma once

#include "kyl/algo/fieldremesher/Algorithm.h"
#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::FieldRemesher {

struct InputMatrices {
    MatrixXu F;  // triangles; none for a cloud
    MatrixXf V;  // positions
    MatrixXf N;  // unit normals
    Box BoundingBox;
};

inline Vector3f ToFloat(const GVector3& v) { return {float(v.x), float(v.y), float(v.z)}; }
inline GVector3 ToDouble(const Vector3f& v) { return GVector3(v.x, v.y, v.z); }

}  // namespace kyl::Algo::FieldRemesher
