/*
 * Puts the segments of polylines into a voxel grid and keeps its root cell, from which searches
 * start. Without lines, no grid is built.
 */
#include "kyl/data/line/MergeMultilines_internal.h"

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Fusion::Details {

MergeMultilines_internal::MergeMultilines_internal(std::vector<GMultiLine*>&& lines) : Lines(std::move(lines)) {
    if (Lines.empty()) return;
    constexpr short LinkedSegments = 1;
    std::vector<Multiline> views;
    // The views must not delete lines that belong to others.
    for (GMultiLine* const line : Lines) views.emplace_back(line, Data::Conversion::DontTakeOwnership());
    Grid = std::make_unique<Partition::Segment::VoxBaseSegment3D>(views, LinkedSegments);
    Cursor = Grid->GetRootCell();
}

}  // namespace kyl::Algo::Fusion::Details
