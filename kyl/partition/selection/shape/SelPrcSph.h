// Points of clouds in a ball: all of them, one for each leaf of the octree, or the first so many.
//
// The second and the third fill lists of their own; run Select with null for everything else. They go on filling them
// in further searches.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// All points, those on the sphere included. The records get the square of the distance from the centre, but not for
// points of cells that lie wholly inside.
struct SelPrcSph : SelectProc3D {
    bool IsParallel() const { return true; }

    Math::Algebra::GPointDouble m_Center;
    double m_Radius;
    double m_SqRadius;
    bool m_UseStoredCoordinates;  // points are tested where they lie in the frame of their subset

    SelPrcSph(double radius, const Math::Algebra::GPointDouble& center, bool useStoredCoordinates);
    void Init(double radius, const Math::Algebra::GPointDouble& center);
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble& lower, const Math::Algebra::GPointDouble& upper) const;
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;
};

// Of each leaf, the first point inside.
struct SelPrcSph2 : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_Radius;
    double m_SqRadius;
    std::vector<Math::Algebra::GPointSimple*> m_Points;
    std::vector<const Data::Cloud::GCloudSubset*> m_Subsets;  // of each point

    SelPrcSph2(double radius, const Math::Algebra::GPointDouble& center);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void*, const Data::Cloud::GCloudSubset*, SelectedComp*) const {
        return SelProc_CompIgnore;
    }
};

// The first maxCount points inside, in no order. Their results have no index, and the precision of floats.
struct SelPrcSph3 : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_Radius;
    double m_SqRadius;
    double m_ResultSqRadius;    // results are nearer than this
    std::uint32_t m_Count = 0;  // of results; for a new search, reset it together with them
    std::uint32_t m_MaxCount;
    std::vector<Octree3D::KNNResult> m_Results;

    SelPrcSph3(double radius, const Math::Algebra::GPointDouble& center, std::uint32_t maxCount);
    SelPrcSph3(double radius, std::uint32_t maxCount);  // set m_Center before the search
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble& lower, const Math::Algebra::GPointDouble& upper) const;
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*);
};

}  // namespace kyl::Partition::Selection
