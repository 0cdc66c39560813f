// The segments of a grid that a given segment crosses first, seen from above and counted from its start.
//
//     SelPrcSegLin_2D crossing(a, b, 1);
//     SelectedComp best;
//     if (Select(grid.GetRootCell(), crossing, nullptr, nullptr, &best, nullptr) == 1) Use(crossing.m_NearestSegs);
//
// A list "selected" also gets those that were the nearest for a while. It serves one search, marks the segments, and
// may move their ends as KylSeg2D::Intersect does: one search of a grid at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/partition/segment/KylSeg2D.h"
#include "kyl/partition/selection/segment/Select2D.h"

namespace kyl::Partition::Selection {

struct SelPrcSegLin_2D : SelectProc2D {
    using KylSeg2D = Segment::KylSeg2D;

    double m_BestParam = 1e38;             // the distance of the nearest crossing from the start
    GPointDouble m_IntPoints[2];           // of the last segment tested, see KylSeg2D::Intersect
    std::unique_ptr<KylSeg2D> m_OwnedSeg;  // when it was given by its ends
    KylSeg2D* m_Seg;                       // looked along
    std::uint32_t m_SearchNum;
    double m_Reach;                        // its length and the accuracy
    int m_IncludeStart;                    // 0: a crossing at the start is none; an overlap there always is
    std::vector<KylSeg2D*> m_NearestSegs;  // all that are crossed at m_BestParam, within the absolute accuracy

    SelPrcSegLin_2D(const GPointDouble& p0, const GPointDouble& p1, int includeStart);
    SelPrcSegLin_2D(KylSeg2D* segment, int includeStart);  // borrowed; the grid may hold it

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo2D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* segment, SelectedComp* current);

private:
    SelPrcSegLin_2D(std::unique_ptr<KylSeg2D> owned, int includeStart);
};

}  // namespace kyl::Partition::Selection
