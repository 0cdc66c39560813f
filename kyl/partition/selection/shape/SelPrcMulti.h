// The points of a cloud in a tube: strictly within a distance of a polyline. Fewer than two vertices select nothing.
#pragma once

#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcMulti : SelectProc3D {
    bool IsParallel() const { return true; }

    Segment::PolylineTree m_Line;
    double m_Tolerance;
    double m_SqTolerance;

    SelPrcMulti(const GMultiLine& line, double tolerance);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
