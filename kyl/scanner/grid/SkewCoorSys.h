// The maps between the three frames of a hexagonal grid: the world; the local frame, whose z is the viewing axis; and
// the skewed one, in which cell (i, j) lies at x = i, y = j, and z is the height.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl {

struct SkewCoorSys {
    // The axes of the lattice are given in the local frame. The inverse of a singular map is all zero.
    SkewCoorSys(const Matrix3x4& toLocal, const GVector3& g1, const GVector3& g2);

    void Transform(const Matrix3x4& motion);  // moves the local frame in the world
    // Whether the maps between the world and the cells can be used: not with a null axis, nor farther out than floats
    // go.
    bool IsValid() const;

    Matrix3x4 skewToLocal, localToSkew;
    Matrix3x4 skewToWorld, worldToSkew;
    Matrix3x4 localToWorld, worldToLocal;
};

}  // namespace kyl
