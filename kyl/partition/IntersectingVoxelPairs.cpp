// The first octree is walked from its root. What touches a cell's parent is known by then, so the second octree is
// searched from there only.
#include "kyl/partition/IntersectingVoxelPairs.h"

#include <cmath>
#include <vector>

#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

namespace {

// The comparison is strict, so without a tolerance cells that only share a face don't touch: sizes
// 1 and 0.5 give a reach of 0.75, and centres exactly 0.75 apart fail. Written as a negation, it
// also rejects a distance that is not a number.
bool Touches(const VoxOcExplo3D& a, const VoxOcExplo3D& b, const GVector3* offset, double tolerance) {
    const double reach = b.size / 2 + a.size / 2 + tolerance;
    for (int axis = 0; axis < 3; ++axis) {
        const double place = offset ? b.centre[axis] + (*offset)[axis] : b.centre[axis];
        if (!(std::abs(place - a.centre[axis]) < reach)) return false;
    }
    return true;
}

}  // namespace

bool FindIntersectingVoxel(const VoxOcExplo3D& a, const VoxOcExplo3D& b, const GVector3* offset, double tolerance,
                           VoxOcExplo3D& out) {
    if (!b.voxel->IsInternal()) {
        // Children are tested before the descent, but the node that a caller starts from is not,
        // so a leaf tests itself.
        if (!Touches(a, b, offset, tolerance)) return false;
        out = b;
        return true;
    }
    bool isFound = false;
    for (int i = 0; i < 8; ++i) {
        const VoxOcExplo3D child = b.Child(i);
        if (!child.voxel || !Touches(a, child, offset, tolerance)) continue;
        if (!FindIntersectingVoxel(a, child, offset, tolerance, out)) continue;
        // The second child with a hit settles it: no node below b holds both, so b replaces what
        // the recursion wrote, and the other children are skipped. With one such child, the deeper
        // node found there stays in "out".
        if (isFound) {  // below two children
            out = b;
            return true;
        }
        isFound = true;
    }
    return isFound;
}

std::deque<std::pair<VoxOcExplo3D, VoxOcExplo3D>> CollectIntersectingVoxelPairs(const VoxOcExplo3D& first,
                                                                                const VoxOcExplo3D& second,
                                                                                const GVector3* offset,
                                                                                double tolerance) {
    std::deque<std::pair<VoxOcExplo3D, VoxOcExplo3D>> pairs;
    if (!first.voxel || !second.voxel) return pairs;
    std::vector<std::pair<VoxOcExplo3D, VoxOcExplo3D>> open;
    const auto visit = [&](const VoxOcExplo3D& a, const VoxOcExplo3D& b) {
        VoxOcExplo3D found;
        if (!FindIntersectingVoxel(a, b, offset, tolerance, found)) return;
        if (a.voxel->IsInternal()) {
            open.emplace_back(a, found);
        } else {
            pairs.emplace_back(a, found);
        }
    };
    visit(first, second);
    while (!open.empty()) {
        // A copy, since pop_back destroys the entry, and visit may make the vector reallocate
        // while a and b are still in use.
        const auto [a, b] = open.back();
        open.pop_back();
        for (int i = 0; i < 8; ++i)
            if (const VoxOcExplo3D child = a.Child(i); child.voxel) visit(child, b);
    }
    return pairs;
}

}  // namespace kyl::Partition::Octree3D
