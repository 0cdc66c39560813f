// Single points for a tetrahedrization as the library itself inserts them: what isn't usual stands by name.
//
//     InsertPoint(volume, p, {.VertexDistance = spacing * spacing})
#pragma once

#include "kyl/data/surface/volume/GPolyVolum.h"

namespace kyl::Data::Surface {

struct PointInsertion {  // see GPolyVolum::InsertNewPoint
    // A point that lies nearer to a face or to a vertex is refused; squared distances.
    double FaceDistance = 0.0, VertexDistance = 0.0;
    double Tolerance = 0.0;  // 0: the absolute accuracy
    // All of these may be null.
    const Math::Algebra::GVector3* Direction = nullptr;  // from which it was scanned
    const Partition::Octree3D::VoxBaseMulti* CloudOctree = nullptr;
    const Math::Algebra::GPointDouble* LookupPoint = nullptr;  // its place in that
};

// Gives a GPolyVolum::Insertion.
inline int InsertPoint(GPolyVolum& volume, const Math::Algebra::GPointDouble& p, const PointInsertion& how = {}) {
    return volume.InsertNewPoint(p, how.FaceDistance, how.Tolerance, how.VertexDistance, how.Direction, how.CloudOctree,
                                 how.LookupPoint);
}

}  // namespace kyl::Data::Surface
