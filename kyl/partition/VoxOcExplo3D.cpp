/*
 * Turns the octree of a cloud or mesh into a position for walking it: a node with the side and
 * centre of its cell. A walk starts from the value for the root and goes down with Child, which
 * derives each smaller cell from the larger one, since a node doesn't store its cell. Without an
 * octree the result is a default value with a null voxel, so check that before calling Child.
 */
#include "kyl/partition/VoxOcExplo3D.h"

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

VoxOcExplo3D VoxOcExplo3D::Child(int i) const {
    // Cell takes a quarter of the side, which is also how far a child's centre lies from its
    // parent's on each axis. A side of 8 around the origin gives child 7 a side of 4 around (2, 2,
    // 2).
    return {size / 2, 0.0, Cell<3>{centre, size / 4}.Child(i).Centre, voxel->children[i]};
}

bool VoxOcExplo3D::GetCurrentPoint(const VoxOctree3D& leaf, GPointDouble& position) {
    return leaf.GetRepresentativePoint(position);
}

VoxOcExplo3D ConstructVoxOcExplo3D(const GCloud& cloud) {
    const VoxBaseMulti* const octree = CoreOf(cloud).GetOctree(true);
    return octree ? VoxOcExplo3D{octree->rootSide, 0.0, octree->rootCentre, octree->GetRoot()} : VoxOcExplo3D{};
}

VoxOcExplo3D ConstructVoxOcExplo3D(const GPolyhedron& mesh) {
    auto* const octree = CoreOf(mesh).OptimStruct(MeshCore::Operation::Create, MeshCore::WaitMode::Wait);
    return octree ? VoxOcExplo3D{octree->GetSize(), 0.0, octree->GetCenter(), octree->GetFirstVoxel()} : VoxOcExplo3D{};
}

VoxOcExplo3D ConstructVoxOcExplo3D(const PointCloud& cloud) { return ConstructVoxOcExplo3D(cloud.Convert()); }
VoxOcExplo3D ConstructVoxOcExplo3D(const Mesh& mesh) { return ConstructVoxOcExplo3D(mesh.Convert()); }
void ConstructVoxOcExplo3D(const GCloud& cloud, VoxOcExplo3D& out) { out = ConstructVoxOcExplo3D(cloud); }
void ConstructVoxOcExplo3D(const PointCloud& cloud, VoxOcExplo3D& out) { out = ConstructVoxOcExplo3D(cloud); }
void ConstructVoxOcExplo3D(const GPolyhedron& mesh, VoxOcExplo3D& out) { out = ConstructVoxOcExplo3D(mesh); }
void ConstructVoxOcExplo3D(const Mesh& mesh, VoxOcExplo3D& out) { out = ConstructVoxOcExplo3D(mesh); }

}  // namespace kyl::Partition::Octree3D
