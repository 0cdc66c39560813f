// Questions about a single triangle of a mesh.
#pragma once

#include "kyl/data/extradata/ProjectionLocationExtraData.h"

namespace kyl::Algo::TriangleToolbox {

// Where on the triangle a point, or its foot on the triangle's plane, lies. Weights of corners below the absolute
// accuracy count as none, so that points just outside an edge are on it.
InTriangleLocation ComputePointLocationInTriangle(const Math::Algebra::GPointDouble& point,
                                                  Data::Primitive::Triangle& triangle);

}  // namespace kyl::Algo::TriangleToolbox
