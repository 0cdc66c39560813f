// Whether a mesh has a selected triangle near a cube. Roughly: a triangle counts when it lies in a leaf within reach.
// Select, run on the mesh's octree with null for everything else, returns 1 when there is one.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcTriCubeDist : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_Reach;  // from the centre: the half diagonal and the distance

    SelPrcTriCubeDist(double size, const Math::Algebra::GPointDouble& center, double distance);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
