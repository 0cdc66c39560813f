/*
 * Sorts segments by their position to a contour. VoxSelected settles whole cells that the contour
 * can't reach, and CompSelected tests the segments of the others one by one. AddInListComp then
 * has the last word on what is listed, because a segment may lie in several cells with different
 * verdicts. The two search numbers, stamped on the segments, keep them from being tested or listed
 * twice.
 */
#include "kyl/partition/selection/segment/SelPrcSegCnt_2D.h"

#include <algorithm>
#include <numbers>

#include "kyl/partition/segment/VoxBaseSegment2D.h"
#include "kyl/partition/selection/segment/SelectWalk2D_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegLin_2D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_2D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectProcHelper.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;
using Segment::KylSeg2D;
using enum SelPrcSegPnt_2D::Side;

namespace {

constexpr std::uint64_t ManySegments = 400;  // from here on a walk through the grid beats a look at each
constexpr double NoScore = 1e38;

}  // namespace

SelPrcSegCnt_2D::SelPrcSegCnt_2D(Segment::VoxBaseSegment2D* grid, Segments* segments, std::uint64_t count,
                                 int acceptEndContact)
    : m_Grid(grid),
      m_Segs(segments),
      m_SegCount(count),
      m_SearchNum(SelectProcHelper::GetNextSearchNum()),
      m_ListSearchNum(SelectProcHelper::GetNextSearchNum()),
      m_AcceptEndContact(acceptEndContact) {}

// The list is used when there is no grid, or when it has fewer than 400 segments: with both given,
// 399 are looked at one by one and 400 through the grid.
int SelPrcSegCnt_2D::SideOf(const GPointDouble& p, double& squareDistance) const {
    if (m_Grid && !(m_Segs && m_SegCount < ManySegments))
        return SelPrcSegPnt_2D(p).WhereCont(*m_Grid, &squareDistance, nullptr);
    return SelPrcSegPnt_2D::WhereCont(m_Segs, m_SegCount, p, &squareDistance, nullptr);
}

// The segment of the contour; null when there is none.
KylSeg2D* SelPrcSegCnt_2D::FirstCrossedBy(KylSeg2D& segment) const {
    SelPrcSegLin_2D crossing(&segment, 1);
    SelectedComp first;
    if (m_Grid) {
        Select(m_Grid->GetRootCell(), crossing, {.Best = &first});
    } else if (m_Segs) {
        // The bound copes with a count beyond the end of the list. The order of the list doesn't
        // matter, as the procedure keeps the nearest crossing itself.
        for (std::size_t i = 0; i < std::min<std::size_t>(m_SegCount, m_Segs->size()); ++i)
            crossing.CompSelected((*m_Segs)[i].get(), &first);
    }
    return static_cast<KylSeg2D*>(first.m_Comp);
}

bool SelPrcSegCnt_2D::IsWithinOrCrossing(KylSeg2D& segment) {
    double square = 0.0;
    if (SideOf((segment.P0 + segment.P1) * 0.5, square) != Right) return true;
    // With its middle on the right, a segment reaches the contour only if that is nearer than half
    // its length. One of length 4 whose middle is 3 away needs no search, as 9 exceeds 4.
    const double reach = segment.Length * 0.5 + s_AbsoluteAccuracy;
    KylSeg2D* const crossed = square < reach * reach ? FirstCrossedBy(segment) : nullptr;
    if (!crossed) return false;
    if (m_AcceptEndContact) return true;
    const unsigned contact = segment.Intersect(*crossed, m_IntPoints);
    return !(contact & KylSeg2D::Meet && contact & (KylSeg2D::AtP0 | KylSeg2D::AtP1));
}

SelProc_VoxSelectedOutput SelPrcSegCnt_2D::VoxSelected(VoxOcExplo2D* cell) const {
    double square = 0.0;
    const int side = SideOf(cell->centre, square);
    if (side != Left && side != Right) return SelProc_VoxExplore;
    // Half the diagonal of the cell, less the accuracy: about 1.41 for size 2. A contour farther
    // from the centre than this doesn't pass through the cell, so the side of the centre holds for
    // all of it.
    const double radius = (cell->size * 0.5 - s_AbsoluteAccuracy) * std::numbers::sqrt2;
    if (radius * radius < square) return side == Left ? SelProc_VoxAllIn : SelProc_VoxAllOut;
    cell->level = cell->size;  // the small cells first
    return SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcSegCnt_2D::CompSelected(void* segment, SelectedComp* current) {
    KylSeg2D& s = *static_cast<KylSeg2D*>(segment);
    // A segment holds just one number, and listing it replaces the mark of the test. So both must
    // be compared.
    if (s.SearchNumber == m_SearchNum || s.SearchNumber == m_ListSearchNum) return SelProc_CompOut;
    s.SearchNumber = m_SearchNum;
    if (!IsWithinOrCrossing(s)) return SelProc_CompOut;
    if (current) *current = {segment, NoScore};
    return SelProc_CompIn;
}

int SelPrcSegCnt_2D::AddInListComp(void* segment, const GCloudSubset*, SelectedComp* current, int which,
                                   SelectedList& list) {
    KylSeg2D& s = *static_cast<KylSeg2D*>(segment);
    if (s.SearchNumber == m_ListSearchNum) return 1;
    // Returns without the list mark, so that another cell can still put the segment among the
    // selected.
    if (which == Details::ToRejected && IsWithinOrCrossing(s)) return 1;  // it reaches out of a cell on the right
    s.SearchNumber = m_ListSearchNum;
    list.New(current && current->m_Comp == segment ? *current : SelectedComp{.m_Comp = segment});
    return 0;
}

template int Select(const VoxOcExplo2D&, SelPrcSegCnt_2D&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
