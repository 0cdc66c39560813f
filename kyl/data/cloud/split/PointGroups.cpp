#include "kyl/data/cloud/split/PointGroups_internal.h"

#include <cassert>

#include "kyl/data/cloud/storage/GCloudData.h"

namespace kyl::Data::Cloud {

PointGroups::PointGroups(const GCloud& cloud, std::span<const std::uint32_t> groupOfPoint, std::size_t count)
    : m_Cloud(cloud), m_Places(count, [&](const auto& add) {
          for (CloudCursor point(cloud, 0); !point.IsAtEnd(); point.Increment()) {
              const std::uint32_t group = groupOfPoint[point.GetPointIndex()];
              if (group < count) add(group, Place{point.GetSubsetIndex(), std::uint32_t(point.GetPosition())});
          }
      }) {
    assert(groupOfPoint.size() == cloud.GetNumber());
}

GPointDouble PointGroups::GetFirstPoint(std::size_t group) const {
    const Place& place = m_Places[group].front();
    const GCloudSubset& subset = *m_Cloud.GetSubsets()[place.Subset];
    return subset.GetMatrix() * GPointDouble(subset.GetData().GetPoints()[place.Position]);
}

std::unique_ptr<GCloud> PointGroups::MakeCloud(std::size_t group) const {
    std::unique_ptr<GCloud> clone(m_Cloud.GetClone());
    const std::span<const Place> places = m_Places[group];
    for (std::size_t i = 0; i < places.size();) {
        const std::uint32_t s = places[i].Subset;
        GCloudSubset& subset = *clone->GetSubsets()[s];
        Collection::QuickTableOfBit bits(subset.GetTotalNumber());
        for (; i < places.size() && places[i].Subset == s; ++i) bits.SetBit(places[i].Position, true);
        subset.ApplyBitTable(bits);
    }
    return clone;
}

}  // namespace kyl::Data::Cloud
