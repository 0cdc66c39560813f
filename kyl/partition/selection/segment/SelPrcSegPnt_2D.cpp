/*
 * Finds the segment nearest to a point in the xy plane and derives the point's side from it. A
 * grid search hands cells to VoxSelected and segments to CompSelected; they share m_SqDist, so
 * cells drop out as it shrinks. The two static functions need no search object: one looks through
 * a list, the other asks a tree. The three ways measure with SquareDistance and end in SideOf. A
 * search object must be reset between two searches.
 */
#include "kyl/partition/selection/segment/SelPrcSegPnt_2D.h"

#include <span>
#include <utility>

#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"
#include "kyl/partition/segment/VoxBaseSegment2D.h"
#include "kyl/partition/selection/segment/SelectWalk2D_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectProcHelper.h"

namespace kyl::Partition::Selection {

using Segment::KylSeg2D;

namespace {

constexpr double Far = 1e38;

// Works in the frame of the segment, so Dir must have length 1 in xy; heights play no part. With
// P0 (0, 0), Dir (1, 0), Length 4 and p (7, 4), along is 7, across 4 and beyond 3, which gives 16
// + 9 = 25.
double SquareDistance(const GPointDouble& p, const KylSeg2D& s) {
    const double x = p.x - s.P0.x, y = p.y - s.P0.y;
    const double along = x * s.Dir.x + y * s.Dir.y, across = y * s.Dir.x - x * s.Dir.y;
    if (along <= 0.0) return x * x + y * y;
    const double beyond = std::max(along - s.Length, 0.0);
    return across * across + beyond * beyond;
}

int SideOf(const GPointDouble& p, KylSeg2D& nearest, double square, bool endsAreVertices) {
    using enum SelPrcSegPnt_2D::Side;
    if (square < Math::Utility::s_AbsoluteAccuracySquare) return OnContour;
    const double along = nearest.PositionOf(p);
    // The flag decides about a foot exactly at an end. With Length 4 and along 4.0, a grid search
    // goes on to the vertex rule, while the list and tree searches take the sign of the distance
    // to the line.
    const bool isBeside =
        endsAreVertices ? along > 0.0 && along < nearest.Length : along >= 0.0 && along <= nearest.Length;
    if (isBeside) return nearest.DistanceOf(p) > 0.0 ? Left : Right;
    // Past an end the line of one segment can't tell the side, so the vertex where it ends is
    // asked: 1 for the far end, 0 for the start.
    const int side = KylSeg2D::SideOnVrtxCont(p, &nearest, along > 0.0 ? 1 : 0);
    return side < 0 ? Undecided : side;
}

}  // namespace

// Both values must change together: an old distance would turn away the segments that are no
// nearer, and an old number those already marked.
void SelPrcSegPnt_2D::ResetResearch() {
    m_SqDist = Far;
    m_SearchNum = SelectProcHelper::GetNextSearchNum();
}

SelProc_VoxSelectedOutput SelPrcSegPnt_2D::VoxSelected(VoxOcExplo2D* cell) const {
    cell->level = Math::Distance::SquareDistPtSquare(m_Point, cell->size * 0.5, cell->centre);
    return cell->level < m_SqDist ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcSegPnt_2D::CompSelected(void* segment, SelectedComp* current) {
    KylSeg2D& s = *static_cast<KylSeg2D*>(segment);
    if (std::exchange(s.SearchNumber, m_SearchNum) == m_SearchNum) return SelProc_CompOut;
    const double square = SquareDistance(m_Point, s);
    // Written as a negation so that a NaN is turned away too. Of equally near segments the first
    // one stays.
    if (!(square < m_SqDist)) return SelProc_CompOut;
    m_SqDist = square;
    if (current) *current = {segment, square};
    return square == 0.0 ? SelProc_CompStopIn : SelProc_CompIn;
}

int SelPrcSegPnt_2D::WhereCont(Segment::VoxBaseSegment2D& grid, double* sqDist, KylSeg2D** nearest) {
    SelectedComp best;
    // When nothing is found the outputs keep their old values, unlike in the list version, which
    // sets nearest to null first.
    if (Select(grid.GetRootCell(), *this, {.Best = &best}) != SelectResult::Found) return Undecided;
    KylSeg2D& found = *static_cast<KylSeg2D*>(best.m_Comp);
    if (nearest) *nearest = &found;
    if (sqDist) *sqDist = best.m_Score;
    return SideOf(m_Point, found, best.m_Score, true);
}

int SelPrcSegPnt_2D::WhereCont(const std::vector<std::unique_ptr<KylSeg2D>>* segments, std::uint64_t count,
                               const GPointDouble& point, double* sqDist, KylSeg2D** nearest) {
    if (nearest) *nearest = nullptr;
    if (!segments) return Undecided;
    KylSeg2D* found = nullptr;
    double least = Far;
    // A count beyond the end is cut: 10 for a list of 4 looks at 4.
    for (const auto& s : std::span(*segments).first(std::min<std::size_t>(count, segments->size()))) {
        const double square = SquareDistance(point, *s);
        if (square < least) least = square, found = s.get();
    }
    if (nearest) *nearest = found;
    if (sqDist) *sqDist = least;
    return found ? SideOf(point, *found, least, false) : Undecided;
}

int SelPrcSegPnt_2D::WhereCont(const std::vector<std::unique_ptr<KylSeg2D>>& segments, const Segment::CapsuleTree& tree,
                               const GPointDouble& point, double* sqDist) {
    if (tree.GetSegmentCount() == 0) return WhereCont(&segments, segments.size(), point, sqDist, nullptr);
    const GPointDouble seen(point.x, point.y, 0.0);
    // The tree's numbers are used as indexes into the list, so the list must not have been
    // reordered since the tree was built.
    const auto nearest = tree.FindNearest(seen, [&](std::uint32_t i) { return SquareDistance(seen, *segments[i]); });
    if (sqDist) *sqDist = nearest ? nearest->SquareDistance : Far;
    return nearest ? SideOf(seen, *segments[nearest->Segment], nearest->SquareDistance, false) : Undecided;
}

template int Select(const VoxOcExplo2D&, SelPrcSegPnt_2D&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
