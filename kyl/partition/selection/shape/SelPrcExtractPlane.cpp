/*
 * Moves points from the walked octree into a growing target, leaf by leaf. The slab around the
 * plane sorts out cells and points by position, and the target then decides by nearness. Each leaf
 * is read completely before its points are added and removed, so points of one leaf can't link
 * each other during the same visit.
 */
#include "kyl/partition/selection/shape/SelPrcExtractPlane.h"

#include <optional>
#include <vector>

#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Partition::Selection {

// The target works with the square of the distance. The slab gets the octree for its test of
// normals, which is off when the octree is null or the least cosine isn't above 0.
SelPrcExtractPlane::SelPrcExtractPlane(const GCloud& source, Octree3D::VoxBaseMulti* sourceOctree,
                                       const GPointDouble& planePoint, const GVector3& planeNormal, double tolerance,
                                       double growDistance, GCloud* target, double minNormalCos)
    : m_Slab(planePoint, planeNormal, tolerance, sourceOctree, minNormalCos),
      m_Target(&source, target, growDistance * growDistance),
      m_SourceOctree(sourceOctree) {}

SelProc_VoxSelectedOutput SelPrcExtractPlane::VoxSelected(VoxOcExplo3D* cell) const {
    // A cell wholly in the slab is still explored, since each point has to find its own link.
    const bool isOut = m_Slab.VoxSelected(cell) == SelProc_VoxAllOut || (m_Target && !m_Target.Reaches(*cell));
    return isOut ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

int SelPrcExtractPlane::GrowInLeaf(const VoxOcExplo3D* cell) {
    if (!m_Target || !cell->voxel->IsPointLeaf()) return 0;
    const Octree3D::LeafPoints& points = cell->voxel->leaf.points;
    std::vector<PointInfo> joining;  // the leaf mustn't change while it is read
    joining.reserve(points.size());
    std::optional<GPointDouble> link;  // the point of the target that served last: it mostly serves the next one too
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        const PointInfo point = points[i];
        if (m_Slab.CompSelected(point.Point, point.Subset, nullptr) != SelProc_CompIn) continue;
        const GPointDouble p = WorldPoint(point.Point, point.Subset);
        // Any target point that is near enough will do, so a search is needed only when the last
        // link fails. With distance 2, a link 1.5 away serves, as 2.25 < 4, but one exactly 2 away
        // doesn't.
        if (!link || !((*link - p).SquareLength() < m_Target.GetSquareDistance())) {
            const std::optional<GPointDouble> nearest = m_Target.FindLink(p);
            if (!nearest) continue;
            link = nearest;
        }
        joining.push_back(point);
    }
    // A point leaves the octree only after the target has accepted it, so a refused one stays a
    // candidate.
    for (const PointInfo& point : joining)
        if (m_Target.Add(point) && m_SourceOctree) m_SourceOctree->Remove(point.Point, *point.Subset, true);
    return 0;
}

template int Select(Span<VoxOcExplo3D>, SelPrcExtractPlane&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
