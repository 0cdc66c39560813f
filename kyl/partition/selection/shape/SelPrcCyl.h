// The points of a cloud near the wall of a cylinder. With the wall at radius 0, those are all points in a cylinder.
#pragma once

#include "kyl/partition/selection/point/GrowingCloud.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcCyl : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using GCloud = Data::Cloud::GCloud;

    GPointDouble m_Origin;
    GVector3 m_Axis;  // of length 1, or null
    double m_Length;
    double m_Radius;
    double m_Tolerance;  // from the wall, to both sides
    bool m_Infinite;     // without ends
    GrowingCloud m_Target;

    // With a target, only points count that join it; see GrowingCloud. "walked" is the cloud that is selected from.
    SelPrcCyl(const GPointDouble& p1, const GPointDouble& p2, double radius, double tolerance, bool infinite,
              double sqGrowDist = 0.0, GCloud* target = nullptr, const GCloud* walked = nullptr);
    SelPrcCyl(const GPointDouble& origin, const GVector3& direction, double length, double radius, double tolerance,
              bool infinite, double sqGrowDist = 0.0, GCloud* target = nullptr, const GCloud* walked = nullptr);
    bool IsParallel() const { return !m_Target; }
    bool IsNear(const GPointDouble& point) const;  // the target aside
    int ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const;
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    // The record gets the distance from the wall.
    SelProc_CompSelectedOutput CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) const;
    // So do the listed points of cells that lie wholly within the tolerance.
    static void AddInListVox(const SelPrcCyl& self, const Octree3D::VoxOctree3D& node, int which, SelectedList& list);
};

}  // namespace kyl::Partition::Selection
