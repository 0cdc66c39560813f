// What the remesher keeps between its calls, and the way between its coordinates and the caller's.
#pragma once

#include "kyl/algo/fieldremesher/Algorithm.h"
#include "kyl/algo/fieldremesher/field/Matrices_internal.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::FieldRemesher {

struct InputMatrices {
    MatrixXu F;  // triangles; none for a cloud
    MatrixXf V;  // positions
    MatrixXf N;  // unit normals
    Box BoundingBox;
};

// The remeshed surface.
struct NetworkGraph {
    MatrixXu F;   // with as many rows as the positional symmetry
    MatrixXf O;   // positions
    MatrixXf N;   // normals of the vertices
    MatrixXf Nf;  // normals of the faces
};

inline Vector3f ToFloat(const GVector3& v) { return {float(v.x), float(v.y), float(v.z)}; }
inline GVector3 ToDouble(const Vector3f& v) { return GVector3(v.x, v.y, v.z); }

}  // namespace kyl::Algo::FieldRemesher
