/*
 * Walks the octree for the point that a ray meets first. VoxSelected gives a cell the least
 * distance that its points may have and drops it if that can't beat the best so far. CompSelected
 * tests single points and lowers m_BestDist, which in turn rules out more cells.
 */
#include "kyl/partition/selection/point/SelPrcRayPnt.h"

#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

SelPrcRayPnt::SelPrcRayPnt(const GPointDouble& origin, const GVector3& direction, double maxRayDist, unsigned options,
                           double cosLimit)
    : m_Origin(origin),
      m_Direction(direction.Normalized()),
      m_MaxRayDist(maxRayDist),
      m_Options(options),
      m_CosLimit(cosLimit) {}

SelProc_VoxSelectedOutput SelPrcRayPnt::VoxSelected(VoxOcExplo3D* cell) const {
    const double half = cell->size * 0.5;
    // Half the extent of the cell along the ray: for a cell of size 2 and the direction (0.6, 0,
    // 0.8) it is 1.4, so its points lie within 1.4 of "along".
    const double reach = half * (std::abs(m_Direction.x) + std::abs(m_Direction.y) + std::abs(m_Direction.z));
    const double along = Dot(cell->centre - m_Origin, m_Direction);
    if (!(m_Options & BothWays) && along + reach < 0.0) return SelProc_VoxAllOut;
    // The least distance that a point of the cell may have, so that the first cells along the ray come first.
    cell->score = m_Options & FromOrigin ? std::sqrt(SquareDistPtCube(m_Origin, half, cell->centre))
                                         : std::max(std::abs(along) - reach, 0.0);
    if (cell->score >= m_BestDist) return SelProc_VoxAllOut;
    const bool isNear = SquareDistLineCube(*cell, m_Origin, m_Direction, nullptr) <= m_MaxRayDist * m_MaxRayDist;
    return isNear ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcRayPnt::CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) {
    const GVector3 fromOrigin = WorldPoint(point.Point, point.Subset) - m_Origin;
    const double along = Dot(fromOrigin, m_Direction);
    if (!(m_Options & BothWays) && along < 0.0) return SelProc_CompOut;
    // Written as a negated comparison so that a NaN coordinate is refused too.
    if (!((fromOrigin - along * m_Direction).Length() <= m_MaxRayDist)) return SelProc_CompOut;
    const double distance = m_Options & FromOrigin ? fromOrigin.Length() : std::abs(along);
    if (distance >= m_BestDist) return SelProc_CompOut;
    // A limit outside -1 to 1 switches this test off. It comes after the distance test, so
    // directions are only fetched for points that would win.
    if (std::abs(m_CosLimit) <= 1.0) {
        const GVector3 toScanner =
            GCloudSubset::GetScanningDirectionOfPoint(point, true, Data::Cloud::ScanFeatureStorage::None);
        if (!toScanner.IsValid()) return SelProc_CompOut;
        const double cosine = Dot(m_Direction, toScanner.Normalized());
        if (m_Options & ScannedAlong ? cosine < m_CosLimit : cosine > m_CosLimit) return SelProc_CompOut;
    }
    // Set only after every test has passed; otherwise a refused point would shut out good ones
    // behind it.
    m_BestDist = distance;
    m_BestPoint = m_Origin + along * m_Direction;
    if (current) *current = {point.Point, distance, point.Subset};
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcRayPnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
