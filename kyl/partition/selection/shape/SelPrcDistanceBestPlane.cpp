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

namespace {

// In leaf sides of the octree, or in reaches if these are more.
constexpr double LargestLeaf = 4.1;  // larger ones hold strays, which have no plane
constexpr double UsualLeaf = 1.5;
constexpr double NearPoints = 1.0;  // on a surface, hardly any place is farther from all points

constexpr double Widening = 1.05;     // of a leaf, within which its plane holds
constexpr double Neighborhood = 3.0;  // of a leaf, with those around it

bool IsInCell(const GPointDouble& p, const VoxOcExplo3D& cell, double widening) {
    const GVector3 way = p - cell.centre;
    return std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)}) <= cell.size * 0.5 * widening;
}

double SquareDistanceFromPoints(const GPointDouble& p, const Octree3D::VoxOctree3D& leaf) {
    double least = std::numeric_limits<double>::max();
    for (std::uint32_t i = 0; i < leaf.GetSubsetNumber(); ++i) {
        const Data::Cloud::PointInfo point = leaf.leaf.points[i];
        least = std::min(least, (WorldPoint(point.Point, point.Subset) - p).SquareLength());
    }
    return least;
}

}  // namespace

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

bool SelPrcDistanceBestPlane::IsOnTheWay(const GPointDouble& representative, double cellSize) const {
    const GVector3 way = representative - m_QueryPoint;
    const double along = Dot(way, m_Direction);
    // The plane of a leaf may be met ahead though its representative lies behind.
    if ((way - along * m_Direction).Length() < cellSize) return m_AllowFlip || along >= -cellSize;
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
    const double side = std::max(m_NormalOctree->leafSide, m_Reach);
    if (leaf->size > LargestLeaf * side || leaf->voxel->GetSubsetNumber() == 0) return 0;
    const Data::Cloud::PointInfo point = leaf->voxel->leaf.points[leaf->voxel->GetRepresentativeIndex()];
    const GPointDouble representative = WorldPoint(point.Point, point.Subset);

    const auto toScanner = [&] {
        return GCloudSubset::GetScanningDirectionOfPoint(point, true, Data::Cloud::ScanFeatureStorage::None);
    };
    GVector3 normal = GCloudSubset::GetNormalExtraDataOfPoint(point);
    if (!normal.IsValid()) {
        const GVector3 side = toScanner();
        Data::Cloud::CalculateNormal(*m_NormalOctree, point, side.IsValid() ? &side : nullptr, normal);
    }
    normal = normal.Normalized();
    if (m_UseRefDir && m_RefDir && Dot(normal, *m_RefDir) < m_MinCos) return 0;

    GPointDouble foot;
    const bool hasFoot = Math::Projection::ProjPtPlane(foot, representative, normal, m_QueryPoint,
                                                       m_HasDirection ? m_Direction : normal) == 0;
    bool isOnPlane = hasFoot && IsInCell(foot, *leaf, Widening);
    if (m_HasDirection && !isOnPlane && !IsOnTheWay(representative, std::max(leaf->size, m_Reach))) return 0;
    // The surface may cross a corner of the next leaf, where no point lies: then this plane goes on there.
    // A leaf with few points is large, and reaches beyond borders and over holes.
    const bool mayReachBeyond = !m_HasDirection && leaf->size > UsualLeaf * side;
    const bool needsPoints = hasFoot && (!isOnPlane || mayReachBeyond);
    const double aside = needsPoints ? std::sqrt(SquareDistanceFromPoints(foot, *leaf->voxel)) : 0.0;
    const bool isNearPoints = hasFoot && aside <= NearPoints * side;
    if (mayReachBeyond && aside > side) isOnPlane = false;
    const bool goesOn = isNearPoints || (m_HasDirection && hasFoot && IsInCell(foot, *leaf, Neighborhood));
    if (!isOnPlane && !goesOn) foot = representative;

    const GVector3 way = foot - m_QueryPoint;
    if (Dot(way, m_Direction) < 0.0 && !m_AllowFlip) return 0;

    // A foot in its leaf is better than one beside, unless that is clearly nearer. On a slope, a representative beside
    // the line is nearer than where the line meets the surface: it only wins by more than a cell.
    const double square = way.SquareLength();
    double rank = square;
    if (!isOnPlane && m_HasDirection)
        rank = std::pow(way.Length() + (isNearPoints ? aside : 2.0 * HalfDiagonal * leaf->size), 2);
    else if (!isOnPlane && isNearPoints)
        rank = square + aside * aside;
    if (!(square < m_MaxSqDist && rank < m_SqToBeat)) return 0;

    m_SqToBeat = rank;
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
