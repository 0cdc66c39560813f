// The points of a cloud near the surface of a cone, without its end discs, or inside the cone.
#pragma once

#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcCone : SelectProc3D {
    Data::Feature::FCone m_Cone;
    double m_Tolerance;  // from the surface, to both sides; 0 selects what is inside

    SelPrcCone(const Data::Feature::FCone& cone, double tolerance) : m_Cone(cone), m_Tolerance(tolerance) {}
    bool IsParallel() const { return true; }
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble& lower, const Math::Algebra::GPointDouble& upper) const;
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
