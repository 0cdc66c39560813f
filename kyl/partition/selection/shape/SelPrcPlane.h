// The points of a cloud strictly within a distance of a plane.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Partition::Selection {

struct SelPrcPlane : SelectProc3D {
    bool IsParallel() const { return true; }

    Math::Algebra::GPointDouble m_Point;
    Math::Algebra::GVector3 m_Normal;  // of length 1, or null
    double m_Tolerance;
    double m_MinNormalCos;
    const Octree3D::VoxBaseMulti* m_Octree;

    // With the cloud's octree, and a least cosine above 0, points in leaves without a normal that agrees so well with
    // the plane's, or with its opposite, are left out.
    SelPrcPlane(const Math::Algebra::GPointDouble& point, const Math::Algebra::GVector3& normal, double tolerance,
                const Octree3D::VoxBaseMulti* octree, double minNormalCos);
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) const {
        return 1;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    // The record gets the height over the plane.
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;
    // So do the listed points of cells that lie wholly within the tolerance.
    static void AddInListVox(const SelPrcPlane& self, const Octree3D::VoxOctree3D& node, int which, SelectedList& list);

private:
    double HeightOf(const void* point, const Data::Cloud::GCloudSubset* subset) const;
};

}  // namespace kyl::Partition::Selection
