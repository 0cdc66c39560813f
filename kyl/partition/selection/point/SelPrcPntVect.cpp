/*
 * Finds the point nearest to a centre whose scanning direction or normal is close enough to a
 * given direction. The search starts with a sphere that shrinks to each accepted point, so the
 * last one accepted is the nearest, and cells outside the sphere drop out. A point refused for its
 * direction leaves the sphere as it was.
 */
#include "kyl/partition/selection/point/SelPrcPntVect.h"

#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

SelPrcPntVect::SelPrcPntVect(const GPointDouble& center, double sqDist, const GVector3& unitDirection, double minCos,
                             const Octree3D::VoxBaseMulti* normalOctree, VectorMode mode)
    : m_Center(center),
      m_SqDist(sqDist),
      m_SqStopDist(Math::Utility::s_AbsoluteAccuracySquare),
      m_Direction(unitDirection),
      m_MinCos(minCos),
      m_VectorMode(mode),
      m_NormalOctree(normalOctree) {}

SelProc_VoxSelectedOutput SelPrcPntVect::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = SquareDistPtCube(m_Center, cell->size * 0.5, cell->centre);
    // A cell that only touches the sphere is dropped, in line with the strict comparison in
    // CompSelected.
    return cell->score >= m_SqDist ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPntVect::CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) {
    const double square = (WorldPoint(point.Point, point.Subset) - m_Center).SquareLength();
    // Done first, as it spares distant points the costlier normal. Written so that a NaN is
    // refused too.
    if (!(square < m_SqDist)) return SelProc_CompOut;

    constexpr auto AnyStorage = Data::Cloud::ScanFeatureStorage::None;
    GVector3 vector = GCloudSubset::GetScanningDirectionOfPoint(point, false, AnyStorage).Normalized();
    if (m_VectorMode == VectorMode::Normal) {
        const GVector3 direction = vector;
        vector = GCloudSubset::GetNormalExtraDataOfPoint(point);
        // Only a missing normal is calculated, with the scanning direction as a help if there is
        // one. Storing it changes the cloud's data during the search.
        if (!vector.IsValid() && m_NormalOctree &&
            CalculateNormal(*m_NormalOctree, point, direction.IsValid() ? &direction : nullptr, vector) == 0) {
            Data::Cloud::StoreNormal(point, vector);
        }
    }
    // A point without a valid vector passes. A minimum of 0.5 admits angles up to 60 degrees.
    if (vector.IsValid() && Dot(vector.Normalized(), m_Direction) < m_MinCos) return SelProc_CompOut;

    m_SqDist = square;
    if (current) *current = {point.Point, square, point.Subset};
    // Within the accuracy of the centre, a nearer point would make no difference, so the search
    // ends.
    return square <= m_SqStopDist ? SelProc_CompStopIn : SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntVect&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
