#include "kyl/partition/VoxBaseMulti.h"

#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/partition/VoxBaseMultiPointCursor.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

using Data::Cloud::PointInfo;
using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;

// Points from coarse to fine
PointInfo VoxBaseMulti::GetNextPoint(int, GVector3*, const VoxOctree3D**) { NotBuiltYet("points of an octree"); }
PointInfo VoxBaseMulti::GetNextAllPoint(const VoxOctree3D**) { NotBuiltYet("points of an octree"); }
bool VoxBaseMulti::ResetVisitedFlags() { NotBuiltYet("marks of an octree"); }

class VoxBaseMultiPointCursor::Walk {};
VoxBaseMultiPointCursor::VoxBaseMultiPointCursor(const VoxBaseMulti*, unsigned, GVector3*, const VoxOctree3D**, bool) {
    NotBuiltYet("cursors on the points of an octree");
}
VoxBaseMultiPointCursor::~VoxBaseMultiPointCursor() = default;
PointInfo VoxBaseMultiPointCursor::Next() { NotBuiltYet("cursors on the points of an octree"); }

// Counts and neighbours
std::uint32_t VoxBaseMulti::Count() const { NotBuiltYet("counts of an octree"); }
std::uint32_t VoxBaseMulti::Count(bool, std::uint32_t&, std::uint32_t&, std::uint16_t&) const {
    NotBuiltYet("counts of an octree");
}
std::uint32_t VoxBaseMulti::GetNumberOfFullVoxel(std::uint16_t) const { NotBuiltYet("counts of an octree"); }
void VoxBaseMulti::GetNumberOfFullVoxelRecursive(VoxOctree3D*, std::uint16_t, std::uint32_t*) const {
    NotBuiltYet("counts of an octree");
}
void VoxBaseMulti::ComputeDistribution(const VoxOctree3D*, std::uint16_t, std::uint32_t*, std::uint32_t*,
                                       std::uint32_t) const {
    NotBuiltYet("counts of an octree");
}
double VoxBaseMulti::GetAvgDistPoint() const { NotBuiltYet("average distance of the points of an octree"); }
VoxOctree3D* VoxBaseMulti::FindNeighbour(std::vector<VoxOctree3D*>&, VoxelSide, VoxelSide, VoxelSide, std::uint16_t&) {
    NotBuiltYet("neighbours in an octree");
}

// Normals
void VoxBaseMulti::NormalCompute(std::uint8_t) { NotBuiltYet("normals of an octree"); }
void VoxBaseMulti::NormalComputeRec(VoxOctree3D&, const GPointDouble&, double, std::uint8_t) {
    NotBuiltYet("normals of an octree");
}
short VoxBaseMulti::NormalCompute(const VoxOctree3D&, const GPointDouble&, const double&, std::uint8_t, GPointDouble&,
                                  unsigned) const {
    NotBuiltYet("normals of an octree");
}
short VoxBaseMulti::NormalGet(const VoxOctree3D&, GPointDouble&, double, short, GVector3&) const {
    NotBuiltYet("normals of an octree");
}
short VoxBaseMulti::CheckOrient(VoxOcExplo3D*, std::vector<VoxOcExplo3D*>&, double&) {
    NotBuiltYet("orientation of the normals of an octree");
}
void VoxBaseMulti::NormalOrientRec(VoxOctree3D&, const GPointDouble&, double) {
    NotBuiltYet("orientation of the normals of an octree");
}
void VoxBaseMulti::NormalOrientRec(Data::Cloud::ScanFeatureStorage, VoxOctree3D&, const GPointDouble&, double) {
    NotBuiltYet("orientation of the normals of an octree");
}
void VoxOctree3D::GetNormalOrientWithScan(Data::Cloud::ScanFeatureStorage, GVector3&) const {
    NotBuiltYet("orientation of the normals of an octree");
}

// Representative points and scores
PointInfo VoxBaseMulti::GetRepresentativPoint(const VoxOctree3D*, GVector3*, const VoxOctree3D**) const {
    NotBuiltYet("representative points of an octree");
}
void VoxBaseMulti::ComputeRepresentativePoints(int, double, short*) {
    NotBuiltYet("representative points of an octree");
}
float VoxBaseMulti::ComputeFilteringScore(VoxOctree3D*, const GPointDouble&, double, std::uint16_t) const {
    NotBuiltYet("scores of the leaves of an octree");
}
float VoxBaseMulti::ComputeNoiseReductionScore(VoxOctree3D*, const GPointDouble&, double, std::uint16_t,
                                               General::ThermProgress&) {
    NotBuiltYet("scores of the leaves of an octree");
}

// Cursors
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Cloud::GCloud&) { NotBuiltYet("cursors on the octree of a cloud"); }
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Cloud::PointCloud&) { NotBuiltYet("cursors on the octree of a cloud"); }
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Surface::GPolyhedron&) {
    NotBuiltYet("cursors on the octree of a mesh");
}
VoxOcExplo3D ConstructVoxOcExplo3D(const Data::Surface::Mesh&) { NotBuiltYet("cursors on the octree of a mesh"); }
void ConstructVoxOcExplo3D(const Data::Cloud::GCloud&, VoxOcExplo3D&) {
    NotBuiltYet("cursors on the octree of a cloud");
}
void ConstructVoxOcExplo3D(const Data::Cloud::PointCloud&, VoxOcExplo3D&) {
    NotBuiltYet("cursors on the octree of a cloud");
}
void ConstructVoxOcExplo3D(const Data::Surface::GPolyhedron&, VoxOcExplo3D&) {
    NotBuiltYet("cursors on the octree of a mesh");
}
void ConstructVoxOcExplo3D(const Data::Surface::Mesh&, VoxOcExplo3D&) {
    NotBuiltYet("cursors on the octree of a mesh");
}

}  // namespace kyl::Partition::Octree3D
