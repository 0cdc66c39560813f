// Which cells of two octrees lie close together: for algorithms that compare the elements of one octree with those of
// another, and only where they may meet.
//
//     const auto pairs = CollectIntersectingVoxelPairs(ConstructVoxOcExplo3D(a), ConstructVoxOcExplo3D(b), nullptr, 0);
#pragma once

#include <deque>
#include <utility>

#include "kyl/partition/VoxOcExplo3D.h"

namespace kyl::Partition::Octree3D {

// Two cells touch when they overlap, or come nearer than the tolerance on every axis. The offset, which may be null,
// moves the cells of the second octree.
//
// Lists each leaf of the first octree that touches leaves of the second one, with the smallest node that holds all
// those.
std::deque<std::pair<VoxOcExplo3D, VoxOcExplo3D>> CollectIntersectingVoxelPairs(const VoxOcExplo3D& first,
                                                                                const VoxOcExplo3D& second,
                                                                                const Math::Algebra::GVector3* offset,
                                                                                double tolerance);

// The smallest node at or below b that holds all leaves there that touch a. False, and "out" stays, without any.
bool FindIntersectingVoxel(const VoxOcExplo3D& a, const VoxOcExplo3D& b, const Math::Algebra::GVector3* offset,
                           double tolerance, VoxOcExplo3D& out);

}  // namespace kyl::Partition::Octree3D
