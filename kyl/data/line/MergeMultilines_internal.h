// The segments of several polylines in one octree, for finding the polyline nearest to a point: run Select with
// SelPrcSegPnt_3D from the cursor. The segments are KylSeg3D, which know their polyline.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/VoxOcExplo3D.h"

namespace kyl::Algo::Fusion::Details {

struct MergeMultilines_internal {
    explicit MergeMultilines_internal(std::vector<GMultiLine*>&& lines);

    std::vector<GMultiLine*> Lines;                              // borrowed; they don't change meanwhile
    std::unique_ptr<Partition::Segment::VoxBaseSegment3D> Grid;  // null without lines
    Partition::Octree3D::VoxOcExplo3D Cursor;                    // the grid's root; without one, nothing is found
};

}  // namespace kyl::Algo::Fusion::Details
