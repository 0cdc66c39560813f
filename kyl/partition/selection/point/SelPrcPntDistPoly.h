// The points of a cloud whose signed distance from a mesh lies in a band, its bounds included. Distances are positive
// on the side that the triangles face.
#pragma once

#include <optional>

#include "kyl/data/primitive/PointOnMesh.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}

namespace kyl::Partition::Selection {

struct SelPrcPntDistPoly : SelectProc3D {
    bool IsParallel() const { return true; }

    Data::Primitive::TriangleSearchOctree& m_SearchTree;  // borrowed, and only read
    double m_MinDist, m_MaxDist;
    double m_MaxAbsDist;

    // The bounds may come in any order. A band without width gets that of the absolute accuracy on either side.
    SelPrcPntDistPoly(Data::Primitive::TriangleSearchOctree& tree, double minDist, double maxDist);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;

    std::optional<Data::Primitive::PointOnMesh> FootOfSelected(const Math::Algebra::GPointDouble& p) const;

private:
    // None when the point lies farther beyond the band than the margin.
    std::optional<Data::Primitive::PointOnMesh> FootOf(const Math::Algebra::GPointDouble& p, double margin) const;
    SelProc_VoxSelectedOutput Judge(double low, double high) const;  // a range of distances

    bool m_IsSideSteady;  // whether the side is known to change on the mesh only, or doesn't matter
};

}  // namespace kyl::Partition::Selection
