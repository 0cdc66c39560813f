#include "kyl/data/cloud/component/Coordinate.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Data::Cloud::Component {

void StoredPoint::Start(const CloudCursor& cursor) {
    *this = {};
    if (!cursor.GetSubset()) return;
    m_Data = &cursor.GetSubset()->GetData();
    GoTo(cursor.GetPosition());
}

void StoredPoint::GoTo(std::uint64_t position) {
    const std::uint64_t cluster = position / GCloudData::ClusterSize;
    const auto points = m_Data->GetPoints().GetCluster(cluster);
    m_Point = points.data() + position % GCloudData::ClusterSize;
    m_End = cluster * GCloudData::ClusterSize + points.size();
    m_Left = m_End - position;
}

// ---- Moving points

EditCloudPointCoordinate::EditCloudPointCoordinate(GCloud& cloud) : m_Cloud(&cloud) { cloud.UnshareCloudData(); }

GPointDouble EditCloudPointCoordinate::Point::GetValue() const {
    return m_Cursor->GetMatrix() * GPointDouble(**m_Access);
}

void EditCloudPointCoordinate::Point::SetValue(const GPointDouble& world) {
    GCloud& cloud = *m_Access->m_Cloud;
    GCloudSubset& subset = *cloud.GetSubsets()[m_Cursor->GetSubsetIndex()];
    subset.InvalidateBoundingBox();
    GPointSimple& point = subset.GetData().GetPoints()[m_Cursor->GetPosition()];
    auto* const octree = const_cast<Partition::Octree3D::VoxBaseMulti*>(FindOctree(&cloud));
    if (octree) octree->Remove(&point, subset, false);
    point = m_Cursor->GetInverseMatrix() * world;
    if (!octree) return;
    GPointSimple* representative = nullptr;
    octree->Insert({&point, &subset, std::uint32_t(m_Cursor->GetPosition())}, Partition::Octree3D::InsertAlways,
                   representative);
}

}  // namespace kyl::Data::Cloud::Component
