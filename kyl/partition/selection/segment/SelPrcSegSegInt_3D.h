// The segments of a grid in space that meet a given segment, of the same grid or of none.
//
//     SelPrcSegSegInt_3D meeting;
//     for (KylSeg3D* segment : grid.GetLinkedSegments()) {
//         meeting.Init(segment, tolerance);
//         SelectedList found;
//         Select(grid.GetRootCell(), meeting, &found, nullptr, nullptr, nullptr);
//     }
//
// A segment is selected when it shares an end with the given one (score 0), or when their lines come closest on both
// of them (score: the square of half the gap). At an end of either, the gap must be within the tolerance. Inside both,
// any gap passes, as long as the segment lies in a leaf within the tolerance: look at the score. Never selected are
// parallel segments without a common end, the segment itself, and the neighbours of a KylSeg3D in its polyline.
//
// It marks the segments: one search of a grid at a time.
#pragma once

#include <cstdint>

#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Segment {
struct Segment3D;
}

namespace kyl::Partition::Selection {

struct SelPrcSegSegInt_3D : SelectProc3D {
    static constexpr int ElementTable = 0;
    static constexpr double RelativeTolerance = -1.0;  // for Init: a tenth of the shorter one of two segments

    Segment::Segment3D* m_Seg = nullptr;  // borrowed; without one nothing is selected
    double m_Tol;
    std::uint32_t m_SearchNum;

    SelPrcSegSegInt_3D() : SelPrcSegSegInt_3D(nullptr, -1.0) {}
    // A negative tolerance stands for the square of the absolute accuracy.
    SelPrcSegSegInt_3D(Segment::Segment3D* segment, double tol);
    // For another search. Here 0 stands for that square too, and RelativeTolerance holds.
    void Init(Segment::Segment3D* segment, double tol);
    void ResetResearch();  // for another search with the same segment

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* segment, const Data::Cloud::GCloudSubset*, SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
