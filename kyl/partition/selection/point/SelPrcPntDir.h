// The point of a cloud that lies farthest along a direction.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// For one search with a "best" record, which gets the point.
struct SelPrcPntDir : SelectProc3D {
    Math::Algebra::GVector3 m_Dir;  // of any length
    double m_MaxProj = -1e100;      // of the best point so far: the position along the direction, times its length

    explicit SelPrcPntDir(const Math::Algebra::GVector3& dir) : m_Dir(dir) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
