// The steps of which solving the fields consists, each on one level of the hierarchy.
#pragma once

#include <functional>
#include <map>

#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"

namespace kyl::Algo::FieldRemesher {

using SweepCounter = std::function<void(std::uint32_t vertexCount)>;  // called after each phase of a sweep

// One Gauss-Seidel sweep: each vertex takes the mean of its neighbours' matching values, and then gives way to its
// constraint. A vertex without links keeps its value. While a field is frozen, the matches are those that the links
// hold, and constraints don't count.
void smooth_orientation_level(MultiResolutionHierarchy& hierarchy, std::size_t level, const OrientationKernels& kernels,
                              const SweepCounter& count);
void smooth_position_level(MultiResolutionHierarchy& hierarchy, std::size_t level, const PositionKernels& kernels,
                           const SweepCounter& count);

// Each vertex of the level takes the value of its parent, brought into its own tangent plane.
void prolong_orientations(MultiResolutionHierarchy& hierarchy, std::size_t level);
void prolong_positions(MultiResolutionHierarchy& hierarchy, std::size_t level);

// Stores the present matches in the links, and marks the field as frozen. A link has room for quarter turns, and for
// lattice steps from -64 to 63.
void freeze_rotation_variables(MultiResolutionHierarchy& hierarchy, std::size_t level, OrientationIndex* match);
void freeze_translation_variables(MultiResolutionHierarchy& hierarchy, std::size_t level, PositionIndex* match);

// The triangles around which the orientations gain or lose one turn of the symmetry, with 1 or the symmetry - 1.
std::map<std::uint32_t, std::uint32_t> find_orientation_singularities(const MultiResolutionHierarchy& hierarchy,
                                                                      int rotationalSymmetry, OrientationIndex* match);

}  // namespace kyl::Algo::FieldRemesher
