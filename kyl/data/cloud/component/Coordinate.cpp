#include "kyl/data/cloud/component/Coordinate.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudData.h"

namespace kyl::Data::Cloud::Component {

void StoredPoint::Reset(const GCloudSubset* subset, std::uint64_t position) {
    m_Point = {};
    if (subset) m_Point = subset->GetData().GetPoints().begin() + std::ptrdiff_t(position);
}

}  // namespace kyl::Data::Cloud::Component
