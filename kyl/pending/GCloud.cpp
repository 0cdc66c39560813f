#include "kyl/data/cloud/GCloud.h"

#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

// Files
int GCloud::BinSave(IO::ReadWrite&, Thermometer*, char*) const { NotBuiltYet("writing a cloud"); }
int GCloud::BinRead(IO::ReadWrite&, Thermometer*, char*) { NotBuiltYet("reading a cloud"); }

// Compaction, combination, selection
bool GCloud::Compact(bool) { NotBuiltYet("compaction of a cloud"); }
bool GCloud::Append(const GCloud&, bool, Thermometer*, int) { NotBuiltYet("joining clouds"); }
int GCloud::IsSelected(Selection::GCompSelRect&) { NotBuiltYet("selecting a cloud by a rectangle"); }
int GCloud::IsSelected(Selection::GCompSel&) { NotBuiltYet("picking a cloud"); }

// Octree and normal table
void GCloud::OctreeDeleter::operator()(VoxBaseMulti*) const { NotBuiltYet("octree of a cloud"); }
short GCloud::OptimStructEnable(WaitMode, Callback, void*) { NotBuiltYet("octree of a cloud"); }
void GCloud::UpdateOctree(GPointSimple*, const GCloudSubset*, WaitMode, int, Callback, void*) {
    NotBuiltYet("octree of a cloud");
}
void GCloud::CopyStructures(const GCloud& source, const SubsetsMap&) {
    if (source.m_Octree || source.m_NormalTable) NotBuiltYet("copy of the octree of a cloud");
}
int GCloud::RemovePointFromOctree(const GPointSimple*, const GCloudSubset&) { NotBuiltYet("octree of a cloud"); }
void GCloud::NormalTableCreate(double, short*, int) { NotBuiltYet("normal table of a cloud"); }
void GCloud::NormalTableCreate_Private(double, int, short*, bool) { NotBuiltYet("normal table of a cloud"); }
int GCloud::AddPointToNormalTable(GPointSimple*, int, int&, int, int, bool) { NotBuiltYet("normal table of a cloud"); }
void ScopeOctreeRegen::RememberNormalTable() { NotBuiltYet("normal table of a cloud"); }

// Normals
int GCloud::ComputePointNormals(double, int, Thermometer*) { NotBuiltYet("normals of a cloud"); }

}  // namespace kyl::Data::Cloud
