// The points of a cloud whose octree leaf lies near the selected triangles of a mesh. All points of such a leaf count.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcPntNearPoly : SelectProc3D {
    bool IsParallel() const { return true; }

    Data::Surface::GPolyhedron* m_Mesh;  // borrowed
    double m_Distance;                   // see GPolyhedron::DistanceToCubeLoT

    SelPrcPntNearPoly(Data::Surface::GPolyhedron& mesh, double distance) : m_Mesh(&mesh), m_Distance(distance) {}
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) const {
        return 1;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void*, const Data::Cloud::GCloudSubset*, SelectedComp*) const {
        return SelProc_CompIn;
    }
};

}  // namespace kyl::Partition::Selection
