// The points of a cloud near the surface of a sphere. Those exactly at the tolerance, and the centre, are left out.
#pragma once

#include "kyl/partition/selection/point/GrowingCloud.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcSurfaceOfSphereWithTolerance : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_SqOuterRadius;
    double m_SqInnerRadius;
    GrowingCloud m_Target;

    // With a target, only points count that join it; see GrowingCloud. The source is the cloud that is selected from.
    SelPrcSurfaceOfSphereWithTolerance(double radius, const Math::Algebra::GPointDouble& center, double tolerance,
                                       const Data::Cloud::GCloud& source, double growDistance,
                                       Data::Cloud::GCloud* target);
    bool IsParallel() const { return !m_Target; }
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) const {
        return 1;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    // The record gets the square of the distance from the centre.
    SelProc_CompSelectedOutput CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) const;
};

}  // namespace kyl::Partition::Selection
