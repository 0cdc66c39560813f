/*
 * Selects the segments of a grid that meet a given one. VoxSelected keeps the cells within reach
 * of the given segment; CompSelected then tests a segment first for a common end, and otherwise by
 * the point where the two lines come closest. m_Seg and m_Tol hold for a whole search, and
 * m_SearchNum keeps a segment from being tested twice in it. Init or ResetResearch must come
 * before another search.
 */
#include "kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectProcHelper.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Segment::Segment3D;

namespace {

// With RelativeTolerance, as parts of a segment's length.
constexpr double RelativeGap = 0.1, RelativeReach = 0.2;

// Compares addresses, not coordinates, and looks at the links of the first segment alone. One that
// isn't a KylSeg3D has no neighbours here.
bool IsNeighborInPolyline(const Segment3D& a, const Segment3D& b) {
    const auto* const linked = dynamic_cast<const Segment::KylSeg3D*>(&a);
    return linked && (linked->Prev == &b || linked->Next == &b);
}

bool ShareAnEnd(const Segment3D& a, const Segment3D& b) {
    return a.P0.IsEqual(b.P0) || a.P0.IsEqual(b.P1) || a.P1.IsEqual(b.P0) || a.P1.IsEqual(b.P1);
}

// The square of half the gap between two segments that count as meeting.
std::optional<double> SquareHalfGap(const Segment3D& a, const Segment3D& b, double tolerance) {
    using namespace Math::Intersection;
    GPointDouble middle;
    const unsigned where = IntLine3D(middle, a.P0, a.P1, b.P0, b.P1, 0.0);
    if (!(where & Line3DFound)) return std::nullopt;
    const bool isOnA = where & (Line3DAtA1 | Line3DInsideA | Line3DAtA2);
    const bool isOnB = where & (Line3DAtB1 | Line3DInsideB | Line3DAtB2);
    const double square = Math::Distance::SquareDistPtInfLine(middle, a.P0, a.P1);

    bool meet = false;
    if (isOnA && isOnB) {
        // Half the gap is compared with half the tolerance, both squared: 0.3 allows up to 0.0225.
        // Inside both segments the gap isn't limited here.
        meet = square <= 0.25 * tolerance * tolerance || (where & Line3DInsideA && where & Line3DInsideB);
    } else if (where & Line3DMeet && (isOnA || isOnB)) {  // one of them may end just short of the other
        // Takes the end of the segment that misses the middle, on the side where it misses it.
        const GPointDouble& end =
            isOnB ? a.Point(where & Line3DBeforeA1 ? 0 : 1) : b.Point(where & Line3DBeforeB1 ? 0 : 1);
        meet = (middle - end).Length() < s_AbsoluteAccuracy;
    }
    return meet ? std::optional(square) : std::nullopt;
}

}  // namespace

SelPrcSegSegInt_3D::SelPrcSegSegInt_3D(Segment3D* segment, double tol)
    : m_Seg(segment), m_Tol(tol >= 0.0 ? tol : s_AbsoluteAccuracySquare) {
    ResetResearch();
}

void SelPrcSegSegInt_3D::Init(Segment3D* segment, double tol) {
    m_Seg = segment;
    // The exact value -1 is kept as a mark for CompSelected and VoxSelected. Another negative
    // number, such as -0.5, is replaced, and so is a NaN.
    m_Tol = tol > 0.0 || tol == RelativeTolerance ? tol : s_AbsoluteAccuracySquare;
    ResetResearch();
}

void SelPrcSegSegInt_3D::ResetResearch() { m_SearchNum = SelectProcHelper::GetNextSearchNum(); }

SelProc_VoxSelectedOutput SelPrcSegSegInt_3D::VoxSelected(VoxOcExplo3D* cell) const {
    if (!m_Seg) return SelProc_VoxAllOut;
    // Whatever the tolerance, an end within the accuracy counts, and it may lie in the next cell.
    const double reach =
        std::max(m_Tol == RelativeTolerance ? RelativeReach * m_Seg->Length : m_Tol, s_AbsoluteAccuracy);
    return SquareDistLineCube(*cell, m_Seg->P0, m_Seg->Dir, &m_Seg->Length) <= reach * reach ? SelProc_VoxExplore
                                                                                             : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcSegSegInt_3D::CompSelected(void* segment, const GCloudSubset*, SelectedComp* current) {
    Segment3D& other = *static_cast<Segment3D*>(segment);
    if (std::exchange(other.SearchNumber, m_SearchNum) == m_SearchNum) return SelProc_CompOut;
    if (!m_Seg || &other == m_Seg) return SelProc_CompOut;

    // Depends on the pair, so it can't be worked out before the search: lengths 10 and 2 give 0.2.
    const double tolerance = m_Tol == RelativeTolerance ? RelativeGap * std::min(m_Seg->Length, other.Length) : m_Tol;
    // The common end is tested first because two segments that go on in line are parallel, and the
    // closest point of their lines would not be found.
    const std::optional<double> score = ShareAnEnd(*m_Seg, other) ? 0.0 : SquareHalfGap(*m_Seg, other, tolerance);
    // Neighbours in a polyline share an end and would otherwise be selected with score 0.
    if (!score || IsNeighborInPolyline(*m_Seg, other)) return SelProc_CompOut;
    if (current) *current = {segment, *score};
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcSegSegInt_3D&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
