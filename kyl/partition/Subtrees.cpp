/*
 * Opens an octree level by level, moving inner nodes to one list and their children to the next
 * round, until 512 subtrees are there or just leaves remain.
 */
#include "kyl/partition/Subtrees_internal.h"

#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

Subtrees::Subtrees(VoxOctree3D* root) : parts{{root, 0}} {
    constexpr std::size_t Enough = 512;  // subtrees, for all cores to stay busy
    std::vector<Part> next;
    for (bool goesOn = true; goesOn && parts.size() < Enough; parts.swap(next)) {
        goesOn = false;
        next.clear();
        next.reserve(8 * parts.size());
        for (const Part& part : parts) {
            if (!part.node->IsInternal()) {
                // Leaves stay in their place, so the parts keep the order of the children.
                next.push_back(part);
                continue;
            }
            goesOn = true;
            top.push_back(part);
            for (VoxOctree3D* child : part.node->children)
                if (child) next.push_back({child, std::uint16_t(part.level + 1)});
        }
    }
}

}  // namespace kyl::Partition::Octree3D
