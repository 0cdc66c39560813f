// The score of a cell is where the segment enters it, so the walk meets the crossings in their order, and ends behind
// the first.
#include "kyl/partition/selection/segment/SelPrcSegLin_2D.h"

#include <algorithm>
#include <utility>

#include "kyl/partition/selection/segment/SelectWalk2D_internal.h"
#include "kyl/partition/selection/SelectProcHelper.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;

// The new search number makes marks left by earlier searches meaningless, so they needn't be
// cleared.
SelPrcSegLin_2D::SelPrcSegLin_2D(KylSeg2D* segment, int includeStart)
    : m_Seg(segment),
      m_SearchNum(SelectProcHelper::GetNextSearchNum()),
      m_Reach(segment->Length + s_AbsoluteAccuracy),
      m_IncludeStart(includeStart) {}

// The delegated constructor takes the plain pointer before ownership moves. The move leaves the
// segment where it is, so m_Seg stays valid.
SelPrcSegLin_2D::SelPrcSegLin_2D(std::unique_ptr<KylSeg2D> owned, int includeStart)
    : SelPrcSegLin_2D(owned.get(), includeStart) {
    m_OwnedSeg = std::move(owned);
}

SelPrcSegLin_2D::SelPrcSegLin_2D(const GPointDouble& p0, const GPointDouble& p1, int includeStart)
    : SelPrcSegLin_2D(std::make_unique<KylSeg2D>(p0, p1), includeStart) {}

SelProc_VoxSelectedOutput SelPrcSegLin_2D::VoxSelected(VoxOcExplo2D* cell) const {
    const double accuracy = s_AbsoluteAccuracy;
    VoxOcExplo2D widened = *cell;  // a segment that ends within the accuracy counts, and may lie in the next cell
    widened.size += 2 * accuracy;
    double range[2];
    if (!Octree2D::VoxOcExplo2DUtils::InsideSquare(widened, m_Seg->P0, m_Seg->Dir, range)) return SelProc_VoxAllOut;
    const auto [enters, leaves] = range;
    if (enters > m_Reach || leaves < (m_IncludeStart ? -accuracy : accuracy)) return SelProc_VoxAllOut;
    // Taking off the accuracy keeps ties reachable: with a best crossing at 5, a cell entered at 5
    // gets a level just below 5 and is still explored.
    cell->level = std::max(enters, m_IncludeStart ? 0.0 : 2 * accuracy) - accuracy;
    return cell->level < m_BestParam ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcSegLin_2D::CompSelected(void* segment, SelectedComp* current) {
    KylSeg2D& other = *static_cast<KylSeg2D*>(segment);
    // Tests and sets the mark in one step, as a segment may turn up in several cells. The segment
    // looked along is skipped, since the grid may hold it.
    if (std::exchange(other.SearchNumber, m_SearchNum) == m_SearchNum || &other == m_Seg) return SelProc_CompOut;

    const unsigned contact = m_Seg->Intersect(other, m_IntPoints);
    double position = 0.0;  // of an overlap that holds the start
    if (contact & KylSeg2D::Meet) {
        position = m_Seg->PositionOf(m_IntPoints[0]);
        if (!m_IncludeStart && position <= s_AbsoluteAccuracy) return SelProc_CompOut;
    } else if (!(contact & KylSeg2D::Overlap)) {
        return SelProc_CompOut;
    } else if (!(contact & KylSeg2D::AtP0)) {
        // The overlap begins at the nearer end of the other segment. If its ends are at 0.625 and
        // 0.125, the position is 0.125.
        position = std::min(m_Seg->PositionOf(other.P0), m_Seg->PositionOf(other.P1));
    }

    // With the best at 5, a crossing at 5.2 is refused, one at 4.9 empties the list and starts it
    // anew, and one at 5 joins it. Of tied segments, "current" names the last one tested.
    if (position > m_BestParam + s_AbsoluteAccuracy) return SelProc_CompOut;
    if (position < m_BestParam - s_AbsoluteAccuracy) m_NearestSegs.clear();
    m_NearestSegs.push_back(&other);
    m_BestParam = position;
    if (current) *current = {segment, position};
    return SelProc_CompIn;
}

template int Select(const VoxOcExplo2D&, SelPrcSegLin_2D&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
