/*
 * Measures the cells and segments that a grid walk hands over and keeps the smallest squared
 * distance in m_SqDist. That value is the limit for both tests, so the walk narrows as it goes.
 * The mark on a segment spares a second measurement within one search.
 */
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"

#include <atomic>

#include "kyl/partition/segment/SegmentDistance_internal.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectProcHelper.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Segment::Segment3D;

namespace {

constexpr double Far = 1e38;

}  // namespace

void SelPrcSegPnt_3D::Init(const GPointDouble& point) {
    m_Point = point;
    ResetResearch();
}

void SelPrcSegPnt_3D::ResetResearch() {
    m_SqDist = Far;
    m_SearchNum = SelectProcHelper::GetNextSearchNum();
}

// The score is the least squared distance that anything in the cell can have. A cell that could at
// best equal the nearest segment is left out.
SelProc_VoxSelectedOutput SelPrcSegPnt_3D::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = SquareDistPtCube(m_Point, cell->size * 0.5, cell->centre);
    return cell->score < m_SqDist ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcSegPnt_3D::CompSelected(void* segment, const GCloudSubset*, SelectedComp* current) {
    Segment3D& s = *static_cast<Segment3D*>(segment);
    // A mark that another thread's search overwrites only lets the segment be measured again.
    const std::atomic_ref<std::uint32_t> mark(s.SearchNumber);
    if (mark.load(std::memory_order_relaxed) == m_SearchNum) return SelProc_CompOut;
    mark.store(m_SearchNum, std::memory_order_relaxed);
    const double square = SquareDistance(m_Point, s);
    // A segment that is measured twice can't be less than the limit it helped to set, so a lost
    // mark doesn't change the result.
    if (!(square < m_SqDist)) return SelProc_CompOut;
    m_SqDist = square;
    if (current) *current = {segment, square};
    // Nothing can be nearer than 0, so the walk may end.
    return square == 0.0 ? SelProc_CompStopIn : SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcSegPnt_3D&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
