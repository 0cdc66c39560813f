// Points of clouds in boxes whose sides are parallel to the axes. Points on a face are outside.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcBox : SelectProc3D {
    bool IsParallel() const { return true; }

    Math::Algebra::GPointDouble m_Min, m_Max;

    SelPrcBox(const Math::Algebra::GPointDouble& min, const Math::Algebra::GPointDouble& max)
        : m_Min(min), m_Max(max) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

// The points in at least one of several boxes.
struct SelPrcBBoxList : SelectProc3D {
    using Corners = Collection::TableClusterOf<Math::Algebra::GPointDouble>;
    bool IsParallel() const { return true; }

    const Corners *m_Mins, *m_Maxs;  // borrowed; one for each box

    SelPrcBBoxList(const Corners& mins, const Corners& maxs) : m_Mins(&mins), m_Maxs(&maxs) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

// Whether a cloud has a point within a distance of a cube, or exactly there: then Select returns 1.
struct SelPrcCube2 : SelectProc3D {
    double m_HalfSize;
    Math::Algebra::GPointDouble m_Center;
    double m_Distance;
    double m_SqDistance;

    SelPrcCube2(double size, const Math::Algebra::GPointDouble& center, double distance)
        : m_HalfSize(size * 0.5), m_Center(center), m_Distance(distance), m_SqDistance(distance * distance) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
