// VoxBaseMultiPointCursor as the library itself starts it: what isn't usual stands by name. Leaves are marked, so that
// no point comes twice.
//
//     for (auto at = CoarseToFine(octree, {.AllPoints = true}); !at.IsAtEnd(); at.Next()) Use(at.GetCurrent());
#pragma once

#include "kyl/partition/VoxBaseMultiPointCursor.h"

namespace kyl::Partition::Octree3D {

struct CoarseToFineWish {
    bool AllPoints = false;  // else the representatives of the nodes only
    const VoxOctree3D** Leaf = nullptr;
};

inline VoxBaseMultiPointCursor CoarseToFine(const VoxBaseMulti* octree, const CoarseToFineWish& wish = {}) {
    return VoxBaseMultiPointCursor(octree, wish.AllPoints, /*normalOut=*/nullptr, wish.Leaf, /*noMarks=*/false);
}

}  // namespace kyl::Partition::Octree3D
