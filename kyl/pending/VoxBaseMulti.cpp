/*
 * Covers two steps on an octree, computing normals and orienting them: each member goes straight
 * to NotBuiltYet, with one text for each step. No cell is visited, so the members named Rec don't
 * recurse here.
 */
#include "kyl/partition/VoxBaseMulti.h"

#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;

// Normals
void VoxBaseMulti::NormalCompute(std::uint8_t) { NotBuiltYet("normals of an octree"); }
void VoxBaseMulti::NormalComputeRec(VoxOctree3D&, const GPointDouble&, double, std::uint8_t) {
    NotBuiltYet("normals of an octree");
}
short VoxBaseMulti::NormalCompute(const VoxOctree3D&, const GPointDouble&, const double&, std::uint8_t, GPointDouble&,
                                  unsigned) const {
    NotBuiltYet("normals of an octree");
}
// Neither the point nor the vector taken by reference is written.
short VoxBaseMulti::NormalGet(const VoxOctree3D&, GPointDouble&, double, short, GVector3&) const {
    NotBuiltYet("normals of an octree");
}
// The list and the double keep what the caller put in them.
short VoxBaseMulti::CheckOrient(VoxOcExplo3D*, std::vector<VoxOcExplo3D*>&, double&) {
    NotBuiltYet("orientation of the normals of an octree");
}
void VoxBaseMulti::NormalOrientRec(VoxOctree3D&, const GPointDouble&, double) {
    NotBuiltYet("orientation of the normals of an octree");
}
void VoxBaseMulti::NormalOrientRec(Data::Cloud::ScanFeatureStorage, VoxOctree3D&, const GPointDouble&, double) {
    NotBuiltYet("orientation of the normals of an octree");
}
// A member of VoxOctree3D and not of VoxBaseMulti, so its definition needs the complete class
// VoxOctree3D.
void VoxOctree3D::GetNormalOrientWithScan(Data::Cloud::ScanFeatureStorage, GVector3&) const {
    NotBuiltYet("orientation of the normals of an octree");
}

}  // namespace kyl::Partition::Octree3D
