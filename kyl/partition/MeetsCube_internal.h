// VoxOctree3D::IsInside for what isn't a triangle of a mesh.
#pragma once

#include <array>

#include "kyl/math/GVector3.h"

namespace kyl::Partition::Octree3D {

// Whether a triangle with these corners meets the closed cube around the origin.
bool MeetsCube(const std::array<Math::Algebra::GVector3, 3>& corners, double halfSide);

}  // namespace kyl::Partition::Octree3D
