// Cells come from the lowest on, so most of what lies above the ground is dropped in whole cells. A cone holds the
// cones of all its points: so the result is the same in whichever order the points come.
#include "kyl/partition/selection/point/SelPrcGroundPoints.h"

#include <numbers>

#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

SelPrcGroundPoints::SelPrcGroundPoints(const GCloud& walked, GCloud& ground, const GVector3& direction, double angle,
                                       General::ThermProgress* progress)
    : m_Dir(direction), m_Angle(angle), m_Progress(progress), m_Ground(&ground) {
    GCloud::CopyWithSubsetsMap(walked, ground, m_SubsetsMap);
    ground.OptimStructDisable();  // its octree begins with its first point
}

bool SelPrcGroundPoints::IsAboveGround(const GPointDouble& p) const {
    return m_HasGround && m_Ground->IsPointInCones(p, m_Dir, m_Angle);
}

SelProc_VoxSelectedOutput SelPrcGroundPoints::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = cell->centre.z - cell->size * HalfDiagonal;
    // The apex of the cone through the four lower corners, which holds the whole cell.
    const GPointDouble apex = cell->centre - cell->size * 0.5 * (1.0 + std::numbers::sqrt2 / m_Angle) * GVector3::ZDir;
    return m_Angle > 0.0 && IsAboveGround(apex) ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcGroundPoints::CompSelected(const PointInfo& point, SelectedComp*) {
    if (m_Progress) m_Progress->Progress(0.0, ProgressMode::Increment);
    const GPointDouble p = WorldPoint(point.Point, point.Subset);
    if (IsAboveGround(p)) return SelProc_CompIgnore;

    GCloudSubset* const subset = m_SubsetsMap.at(point.Subset);
    if (!subset->SetBit(point.Index, true)) return SelProc_CompIgnore;
    if (m_HasGround) {
        AddToOctree(*m_Ground, point.Point, subset, GCloud::WaitMode::Wait);
        // Only now that the point has joined: a cloud that lies wholly in the cone would be left as it is.
        m_Ground->RemovePtsInsideInfCone(p, m_Dir, m_Angle);
    } else {
        m_Ground->OptimStructEnable(GCloud::WaitMode::Wait, nullptr, nullptr);
        m_HasGround = true;
    }
    return SelProc_CompIgnore;
}

template int Select(Span<VoxOcExplo3D>, SelPrcGroundPoints&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
