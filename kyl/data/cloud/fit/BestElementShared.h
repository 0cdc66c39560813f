// Frames and point lists for the fits that work in the frame of their shape.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Approximation::BestElementShared {

// From the world into the frame whose x axis is the part of xHint across zAxis. Without such a part, x and y are null.
Matrix3x4 GetTransf(const GPointDouble& origin, const GVector3& zAxis, const GVector3& xHint);
inline double Modulus(const GVector3& v) { return v.Length(); }
inline double Modulus(const GPointDouble& p) { return GVector3(p).Length(); }
GVector3 vctOrtho(const GVector3& v);  // a unit vector across v; null when v is all but null

void transformPoints(std::vector<GPointDouble>& points, const Matrix3x4& matrix);
// All points of the cloud in their order, as seen from the centre.
void transformPointsToCentroid(const Data::Cloud::GCloud* cloud, const GPointDouble& centre,
                               std::vector<GPointDouble>& out);

}  // namespace kyl::Algo::Approximation::BestElementShared
