// Cells come in the order of their distance, leaves too, so that few planes are looked at before the best one is known.
#include "kyl/partition/selection/shape/SelPrcDistanceBestPlane.h"

#include <cmath>

#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Partition::Selection {

SelPrcDistanceBestPlane::SelPrcDistanceBestPlane(const Data::Cloud::GCloud* cloud, const GPointDouble& queryPoint,
                                                 const GVector3* refDir, double maxSqDist, const GVector3* direction,
                                                 bool allowFlip, bool useRefDir, double minCos,
                                                 const Octree3D::VoxBaseMulti* normalOctree, bool noSideTest)
    : m_Cloud(cloud),
      m_QueryPoint(queryPoint),
      m_RefDir(refDir),
      m_MaxSqDist(maxSqDist),
      m_MinCos(minCos),
      m_Direction(direction ? *direction : GVector3()),
      m_UseRefDir(useRefDir),
      m_HasDirection(direction),
      m_AllowFlip(allowFlip),
      m_NormalOctree(normalOctree),
      m_NoSideTest(noSideTest) {}

bool SelPrcDistanceBestPlane::IsWithinReach(double squareDistance) const {
    if (m_MaxSqDist >= NoLimit) return squareDistance <= 1e-5;
    // A plane that reaches far beyond its leaf may be met nearer than that.
    const bool isNear = squareDistance < m_MaxSqDist || std::sqrt(squareDistance) < std::sqrt(m_MaxSqDist) + m_Reach;
    return isNear && squareDistance < m_SqToBeat;
}

PointInfo SelPrcDistanceBestPlane::FindNearestPoint(const Octree3D::VoxOctree3D& leaf, GPointDouble& position) const {
    PointInfo nearest;
    double least = std::numeric_limits<double>::max();
    for (std::uint32_t i = 0; i < leaf.GetSubsetNumber(); ++i) {
        const PointInfo point = leaf.leaf.points[i];
        const GPointDouble p = WorldPoint(point.Point, point.Subset);
        const GVector3 way = p - m_QueryPoint;
        const double square = (way - Dot(way, m_Direction) * m_Direction).SquareLength();
        if (square < least) least = square, nearest = point, position = p;
    }
    return nearest;
}

bool SelPrcDistanceBestPlane::IsOnTheWay(const GPointDouble& p, double reach) const {
    const GVector3 way = p - m_QueryPoint;
    const double along = Dot(way, m_Direction);
    if ((way - along * m_Direction).Length() < reach) return true;
    return m_MinCos > -1.0 && (m_AllowFlip ? std::abs(along) : along) >= m_MinCos * way.Length();
}

SelProc_VoxSelectedOutput SelPrcDistanceBestPlane::VoxSelected(VoxOcExplo3D* cell) {
    cell->score = SquareDistPtCube(m_QueryPoint, cell->size * 0.5, cell->centre);
    if (!IsWithinReach(cell->score)) return SelProc_VoxAllOut;
    if (m_HasDirection && m_MinCos <= -1.0) {
        const double aside = Cross(cell->centre - m_QueryPoint, m_Direction).Length();
        if (aside > cell->size * HalfDiagonal + std::max(cell->size, m_Reach)) return SelProc_VoxAllOut;
    }
    return SelProc_VoxExplore;
}

int SelPrcDistanceBestPlane::SelectPointsInVoxel(VoxOcExplo3D* leaf) {
    if (!IsWithinReach(leaf->score)) return 1;  // nor are those that come after it
    if (leaf->voxel->GetSubsetNumber() == 0) return 0;
    GPointDouble nearest;
    const PointInfo point = FindNearestPoint(*leaf->voxel, nearest);

    const auto toScanner = [&] {
        return GCloudSubset::GetScanningDirectionOfPoint(point, true, Data::Cloud::ScanFeatureStorage::None);
    };
    GVector3 normal = GCloudSubset::GetNormalExtraDataOfPoint(point);
    if (!normal.IsValid()) {
        const GVector3 scanner = toScanner();
        Data::Cloud::CalculateNormal(*m_NormalOctree, point, scanner.IsValid() ? &scanner : nullptr, normal);
    }
    normal = normal.Normalized();
    if (m_UseRefDir && m_RefDir && Dot(normal, *m_RefDir) < m_MinCos) return 0;

    const double side = std::max(m_NormalOctree->leafSide, m_Reach);
    GPointDouble foot;
    const bool isOnPlane = Math::Projection::ProjPtPlane(foot, nearest, normal, m_QueryPoint,
                                                         m_HasDirection ? m_Direction : normal) == 0 &&
                           (foot - nearest).Length() <= side;
    if (!isOnPlane) {
        if (m_HasDirection && !IsOnTheWay(nearest, side)) return 0;
        foot = nearest;
    }

    const GVector3 way = foot - m_QueryPoint;
    if (Dot(way, m_Direction) < 0.0 && !m_AllowFlip) return 0;

    // The plane of the nearest point is the best one. But close to a thin sheet, that point may lie on the other side:
    // there a plane wins that is nearer by more than a ball as wide as two leaves falls away beside its point. Along a
    // direction, it is the plane that the line meets first. On a slope, a point beside the line is nearer than that
    // place, and only wins by more than its leaf, which is large around a stray.
    double rank = way.Length();
    if (!m_HasDirection)
        rank = std::min((nearest - m_QueryPoint).Length(), rank + (foot - nearest).SquareLength() / (2.0 * side));
    else if (!isOnPlane)
        rank += 2.0 * HalfDiagonal * std::max(leaf->size, m_Reach);
    if (!(way.SquareLength() < m_MaxSqDist && rank * rank < m_SqToBeat)) return 0;

    m_SqToBeat = rank * rank;
    m_Found = true;
    m_IsOnPlane = isOnPlane;
    m_BestNormal = normal;
    m_HasSides = !m_HasDirection && !m_NoSideTest && toScanner().IsValid();
    MoveFoot(foot);
    return 0;
}

void SelPrcDistanceBestPlane::MoveFoot(const GPointDouble& foot) {
    const GVector3 way = foot - m_QueryPoint;
    m_BestPoint = foot;
    m_BestSqDist = way.SquareLength();
    m_Sign = Dot(way, m_Direction) < 0.0 || (m_HasSides && Dot(m_BestNormal, way) >= 0.0) ? -1 : 1;
}

template int Select(Span<VoxOcExplo3D>, SelPrcDistanceBestPlane&, SelectedList*, SelectedList*, SelectedComp*,
                    Thermometer*);

}  // namespace kyl::Partition::Selection
