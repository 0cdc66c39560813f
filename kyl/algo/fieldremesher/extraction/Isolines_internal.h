// The position field as a parameterisation of the input's triangles. The lattice is taken to be one of squares.
#pragma once

#include <array>

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"

namespace kyl::Algo::FieldRemesher {

struct MultiResolutionHierarchy;

// In lattice steps: along the orientation, and across it. Lattice lines lie at whole numbers.
using LatticeCoordinates = std::array<float, 2>;

// Entry 3 f + k is that of corner k of triangle f. All corners of a triangle share the frame of its first one.
std::vector<LatticeCoordinates> compute_isoline_coordinates(const MultiResolutionHierarchy& hierarchy);

// Of q and its three turns by 90° about n, the one nearest to the reference.
Vector3f align_orientation_4(const Vector3f& q, const Vector3f& reference, const Vector3f& n);

}  // namespace kyl::Algo::FieldRemesher
