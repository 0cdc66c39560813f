// A node of an octree together with its cell: what searches and selections walk with. Plain values, which a walk copies
// and refines.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

struct VoxOcExplo3D {
    using GPointDouble = Math::Algebra::GPointDouble;

    double size = 0.0;   // the side of the cell
    double score = 0.0;  // by which a search orders its cells, such as a squared distance
    GPointDouble centre;
    VoxOctree3D* voxel = nullptr;

    void Initialize(VoxOctree3D* newVoxel, bool, const GPointDouble& newCentre, double newSize) {
        *this = {newSize, 0.0, newCentre, newVoxel};
    }
    VoxOcExplo3D Child(int i) const;  // of an inner node; its voxel is null where there is none
    // The representative of a leaf, in world coordinates; false without one.
    static bool GetCurrentPoint(const VoxOctree3D& leaf, GPointDouble& position);
};

// The root of the octree of a cloud, or of that of the triangles of a mesh, which is built if it is missing.
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Cloud::GCloud& cloud);
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Cloud::PointCloud& cloud);
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Surface::GPolyhedron& mesh);
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Surface::Mesh& mesh);
void ConstructVoxOcExplo3D(const Data::Cloud::GCloud& cloud, VoxOcExplo3D& out);
void ConstructVoxOcExplo3D(const Data::Cloud::PointCloud& cloud, VoxOcExplo3D& out);
void ConstructVoxOcExplo3D(const Data::Surface::GPolyhedron& mesh, VoxOcExplo3D& out);
void ConstructVoxOcExplo3D(const Data::Surface::Mesh& mesh, VoxOcExplo3D& out);

}  // namespace kyl::Partition::Octree3D
