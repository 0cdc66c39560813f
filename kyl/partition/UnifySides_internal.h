// A plane that was fitted to points has a normal, but no front and back. Here the normals of neighbouring points come
// to point to the same side.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Partition {
namespace Octree3D {
class KDTree;
}

struct UnifiedSides {
    std::vector<bool> IsTurned;  // of each point: its normal must be turned over
    // The points of each piece that hangs together. The first one has all whose side is known, and those that these
    // lead; it may be empty. The others may still be turned over as a whole.
    Collection::PackedLists<std::uint32_t> Pieces;
};

// The tree is that of the points. Normals have length 1, or are null. Points whose "hasSide" isn't 0 keep their side;
// without any, the flags may be left out.
UnifiedSides UnifySides(std::span<const GPointDouble> points, std::span<const GVector3> normals,
                        const Octree3D::KDTree& tree, const std::vector<std::uint8_t>& hasSide = {},
                        Thermometer* progress = nullptr);

}  // namespace kyl::Partition
