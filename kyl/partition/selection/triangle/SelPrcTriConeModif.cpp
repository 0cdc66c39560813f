// A point of a cell lies at most half a side above its centre and sqrt(2) half sides beside it, which the cone makes
// up for by sqrt(2) / factor in height. If any point is inside, then so is the centre when lifted by both.
#include "kyl/partition/selection/triangle/SelPrcTriConeModif.h"

#include <algorithm>
#include <numbers>

#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcInfCone.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

SelPrcTriConeModif::SelPrcTriConeModif(const GPointDouble& apex, const GVector3& direction, double factor)
    : m_Apex(apex), m_Direction(direction), m_Factor(factor), m_CellLift(1.0 + std::numbers::sqrt2 / factor) {
    Reset();
}

void SelPrcTriConeModif::Reset() { m_SearchNum = Triangle::SearchNumInit(); }

SelProc_VoxSelectedOutput SelPrcTriConeModif::VoxSelected(VoxOcExplo3D* cell) const {
    const double half = cell->size * 0.5;
    if (m_Apex.z >= cell->centre.z + half) return SelProc_VoxAllOut;
    const GPointDouble lifted = cell->centre + GVector3(0.0, 0.0, half * m_CellLift);
    return SelPrcInfCone::IsInsideCone(lifted, m_Apex, m_Factor) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcTriConeModif::CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) const {
    Triangle& t = *static_cast<Triangle*>(triangle);
    if (!IsFirstVisit(t, m_SearchNum)) return SelProc_CompOut;
    for (MeshVertex* const v : t.Vertex) {
        GPointDouble& p = v->Position;
        if (SelPrcInfCone::IsInsideCone(p, m_Apex, m_Factor))
            p.z += std::min(SelPrcInfCone::GetProjDist(p, m_Apex, m_Factor), 0.0);
    }
    return SelProc_CompIgnore;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriConeModif&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
