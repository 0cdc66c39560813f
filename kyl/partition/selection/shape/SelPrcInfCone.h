// Points of clouds and cones that open upwards without end. The factor is the radius at height 1 over the apex. What
// lies on the cone is outside, and so is the apex.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// The points inside a cone.
struct SelPrcInfCone : SelectProc3D {
    bool IsParallel() const { return true; }

    Math::Algebra::GPointDouble m_Apex;
    double m_Factor;

    // The axis is always z, whatever is given.
    SelPrcInfCone(const GPointDouble& apex, const GVector3& /*axis*/, double factor) : m_Apex(apex), m_Factor(factor) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;

    static bool IsInsideCone(const Math::Algebra::GPointDouble& p, const Math::Algebra::GPointDouble& apex,
                             double factor);
    // How far the cone lies over the point: below 0 for points inside. The factor isn't 0.
    static double GetProjDist(const Math::Algebra::GPointDouble& p, const Math::Algebra::GPointDouble& apex,
                              double factor);
};

// Whether a place lies in the cone over some point: then Select returns 1.
struct SelPrcInfCones : SelectProc3D {
    Math::Algebra::GPointDouble m_Point;
    double m_Factor;

    SelPrcInfCones(const GPointDouble& place, const GVector3& /*axis*/, double factor)
        : m_Point(place), m_Factor(factor) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
