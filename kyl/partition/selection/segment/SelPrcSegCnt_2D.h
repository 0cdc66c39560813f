// The segments of a grid that lie within a contour or cross it, seen from above. Within is on the contour or on its
// left, and is judged by the middle of a segment.
//
//     SelPrcSegCnt_2D within(&contourGrid, nullptr, 0, 0);
//     SelectedList found;
//     const int result = Select(candidates.GetRootCell(), within, &found, nullptr, nullptr, nullptr);
//
// Mind the result 3: all are within, and nothing was listed. Otherwise a segment is listed once. The segments of the
// contour must know their neighbours (Prev, Next and the links). It serves one search, and marks the segments of both
// grids: one search of them at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/segment/Select2D.h"

namespace kyl::Partition::Segment {
class KylSeg2D;
class VoxBaseSegment2D;
}  // namespace kyl::Partition::Segment

namespace kyl::Partition::Selection {

struct SelPrcSegCnt_2D : SelectProc2D {
    using KylSeg2D = Segment::KylSeg2D;
    using Segments = std::vector<std::unique_ptr<KylSeg2D>>;

    // The contour, borrowed: as a grid, as the first segments of a list, or as both.
    Segment::VoxBaseSegment2D* m_Grid;
    Segments* m_Segs;
    std::uint64_t m_SegCount;
    std::uint32_t m_SearchNum;      // marks a segment as tested
    std::uint32_t m_ListSearchNum;  // and as listed
    int m_AcceptEndContact;         // not 0: a segment that only touches the contour with its end crosses it
    GPointDouble m_IntPoints[2];    // of the last such contact looked at, see KylSeg2D::Intersect

    SelPrcSegCnt_2D(Segment::VoxBaseSegment2D* grid, Segments* segments, std::uint64_t count, int acceptEndContact);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo2D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* segment, SelectedComp* current);
    // By this the walk fills its lists. 0, or 1 when the segment was left out.
    int AddInListComp(void* segment, const Data::Cloud::GCloudSubset*, SelectedComp* current, int which,
                      SelectedList& list);

private:
    int SideOf(const GPointDouble& p, double& squareDistance) const;
    KylSeg2D* FirstCrossedBy(KylSeg2D& segment) const;
    bool IsWithinOrCrossing(KylSeg2D& segment);
};

}  // namespace kyl::Partition::Selection
