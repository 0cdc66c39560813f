// Presses a mesh under a cone that opens upwards: a walk with it lowers every vertex inside the cone straight down onto
// it, and selects nothing. Only heights change: the octree, the normals and the kept box of the mesh are the caller's
// to renew. For the cone, see SelPrcInfCone.h.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcTriConeModif : SelectProc3D {
    GPointDouble m_Apex;
    GVector3 m_Direction;  // only kept: the axis is always z
    double m_Factor;       // the radius at height 1; above 0
    double m_CellLift;     // in half sides of a cell
    std::uint32_t m_SearchNum;

    SelPrcTriConeModif(const GPointDouble& apex, const GVector3& direction, double factor);
    void Reset();  // for another walk

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
