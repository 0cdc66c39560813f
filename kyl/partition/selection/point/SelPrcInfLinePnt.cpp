#include "kyl/partition/selection/point/SelPrcInfLinePnt.h"

#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

bool IsBehind(const GPointDouble& p, const std::optional<GPointDouble>& best, const GVector3& direction) {
    return best && Dot(p - *best, direction) > 0.0;
}

}  // namespace

// ---- By distance

SelProc_VoxSelectedOutput SelPrcInfLinePnt::VoxSelected(VoxOcExplo3D* cell) const {
    // A little nearer than it is, so that a point which is as good as the best one isn't lost to rounding.
    cell->score = SquareDistLineCube(*cell, m_Origin, m_Dir, nullptr) * (1.0 - 2.0 * s_AbsoluteAccuracySquare);
    return cell->score > m_BestSqDist || IsHidden(m_ClipPlanes, *cell) ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcInfLinePnt::CompSelected(void* point, const GCloudSubset* subset,
                                                          SelectedComp* current) {
    const GPointDouble p = WorldPoint(point, subset);
    if (IsHidden(m_ClipPlanes, p)) return SelProc_CompOut;
    const double square = Math::Distance::SquareDistPtInfLine(p, m_Origin, m_Dir);
    const bool isEqual = Math::Utility::EqualR(m_BestSqDist, square, s_AbsoluteAccuracySquare);
    if (isEqual ? IsBehind(p, m_LastPoint, m_Dir) : !(square < m_BestSqDist)) return SelProc_CompOut;
    m_BestSqDist = square;
    m_LastPoint = p;
    if (current) *current = {point, square, subset};
    return SelProc_CompIn;
}

// ---- By angle

// Scores are 1 minus a cosine: for a cell, minus the greatest one that a point of it may have.
SelProc_VoxSelectedOutput SelPrcInfConicProjPnt::VoxSelected(VoxOcExplo3D* cell) const {
    const double radius = cell->size * HalfDiagonal;
    const GVector3 toCentre = cell->centre - m_Origin;
    const double along = Dot(toCentre, m_Dir), distance = toCentre.Length();
    if (along + radius < 0.0 || IsHidden(m_ClipPlanes, *cell)) return SelProc_VoxAllOut;
    double cosine = 1.0;
    if (distance > radius) {
        // From the origin, the sphere around the cell reaches that far to each side of its centre.
        const double reach = std::asin(radius / distance);
        const double angle = std::acos(std::clamp(along / distance, -1.0, 1.0)) - reach;
        if (angle > 0.0) cosine = std::cos(angle);
    }
    cell->score = 1.0 - cosine - 2.0 * s_AbsoluteAccuracySquare;  // or a point as good as the best one might be lost
    return cell->score > 1.0 - m_BestCos ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcInfConicProjPnt::CompSelected(void* point, const GCloudSubset* subset,
                                                               SelectedComp* current) {
    const GPointDouble p = WorldPoint(point, subset);
    const GVector3 toPoint = p - m_Origin;
    const double along = Dot(toPoint, m_Dir);
    if (along < 0.0 || IsHidden(m_ClipPlanes, p)) return SelProc_CompOut;
    const double cosine = along == 0.0 ? 0.0 : along / toPoint.Length();
    if (!(m_BestCos <= cosine + s_AbsoluteAccuracySquare)) return SelProc_CompOut;
    if (std::abs(m_BestCos - cosine) < s_AbsoluteAccuracySquare && IsBehind(p, m_LastPoint, m_Dir)) {
        return SelProc_CompOut;
    }
    m_BestCos = cosine;
    m_LastPoint = p;
    if (current) *current = {point, 1.0 - cosine, subset};
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcInfLinePnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcInfConicProjPnt&, SelectedList*, SelectedList*, SelectedComp*,
                    Thermometer*);

}  // namespace kyl::Partition::Selection
