/*
 * Flattens the part of a cloud near a plane onto that plane while an octree walk visits its cells.
 * VoxSelected drops cells that lie too far off and sends the walk down to the point leaves. There
 * it projects the near points itself, stores their feet and a record of the leaf, and then reports
 * the leaf as out. The results are thus a side effect of the walk and pile up in the members.
 */
#include "kyl/partition/selection/shape/SelPrcPlane2.h"

#include <algorithm>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcPlane.h"

namespace kyl::Partition::Selection {

SelPrcPlane2::SelPrcPlane2(const GPointDouble& point, const GVector3& normal, double tolerance)
    : m_Point(point),
      m_Normal(normal.Normalized()),
      m_Tolerance(tolerance),
      m_Representatives(std::make_unique<GCloud>()),
      m_Projected(std::make_unique<GCloud>()) {}

SelPrcPlane2::~SelPrcPlane2() = default;

SelProc_VoxSelectedOutput SelPrcPlane2::VoxSelected(VoxOcExplo3D* cell) {
    // With a null normal the height comes out as 0, so the plane drops no cell.
    if (std::abs(Dot(cell->centre - m_Point, m_Normal)) > cell->size * HalfDiagonal + m_Tolerance)
        return SelProc_VoxAllOut;
    if (!cell->voxel || !cell->voxel->IsPointLeaf()) return SelProc_VoxExplore;

    const Octree3D::LeafPoints& points = cell->voxel->leaf.points;
    std::vector<GPointDouble> feet;
    GVector3 sum;
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        const GPointDouble p = WorldPoint(points[i].Point, points[i].Subset);
        const double height = Dot(p - m_Point, m_Normal);
        // Negated, so that a height that is not a number is skipped too.
        if (!(std::abs(height) <= m_Tolerance)) continue;
        feet.push_back(p - height * m_Normal);
        m_Projected->AddPointInMemory(feet.back());
        // Offsets from the first foot are summed rather than coordinates, which keeps the mean
        // precise far from the origin.
        sum += feet.back() - feet.front();
    }
    if (feet.empty()) return SelProc_VoxAllOut;

    const GPointDouble mean = feet.front() + sum / double(feet.size());
    const GPointDouble middle =
        std::ranges::min(feet, {}, [&](const GPointDouble& foot) { return (foot - mean).SquareLength(); });
    m_Leaves.push_back({middle, feet.size(), cell->size});
    if (feet.size() >= FewestRepresented) m_Representatives->AddPointInMemory(middle);
    return SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcPlane2::CompSelected(void* point, const GCloudSubset* subset,
                                                      SelectedComp* current) const {
    return SelPrcPlane(m_Point, m_Normal, m_Tolerance, nullptr, 0.0).CompSelected(point, subset, current);
}

template int Select(Span<VoxOcExplo3D>, SelPrcPlane2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
