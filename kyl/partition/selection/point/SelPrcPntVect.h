// The point of a cloud nearest to a place, among those that were scanned from about some direction, or whose surface
// faces it. Points that know neither count always.
#pragma once

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// For one search with a "best" record, which gets the point and the square of its distance. Normals that
// are computed on the way are stored in the cloud, if it has room for normals.
struct SelPrcPntVect : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using VectorMode = Data::Cloud::GCloud::VectorMode;

    GPointDouble m_Center;
    double m_SqDist;      // points at this distance or beyond don't count
    double m_SqStopDist;  // a point so near ends the search
    GVector3 m_Direction;
    double m_MinCos;
    VectorMode m_VectorMode;
    const Octree3D::VoxBaseMulti* m_NormalOctree;  // gives the normals that aren't stored

    SelPrcPntVect(const GPointDouble& center, double sqDist, const GVector3& unitDirection, double minCos,
                  const Octree3D::VoxBaseMulti* normalOctree, VectorMode mode);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
