#include "kyl/data/cloud/component/Coordinate.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudData.h"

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

}  // namespace kyl::Data::Cloud::Component
