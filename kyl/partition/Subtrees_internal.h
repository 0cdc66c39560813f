// An octree taken apart, so that threads can work on its parts: some hundred subtrees, and the inner nodes above them.
#pragma once

#include <cstdint>
#include <vector>

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

struct Subtrees {
    struct Part {
        VoxOctree3D* node;
        std::uint16_t level;  // below the root
    };
    std::vector<Part> top;    // each node after its parent
    std::vector<Part> parts;  // in the order of the children

    explicit Subtrees(VoxOctree3D* root);
};

}  // namespace kyl::Partition::Octree3D
