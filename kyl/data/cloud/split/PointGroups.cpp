#include "kyl/data/cloud/split/PointGroups_internal.h"

#include <cassert>
#include <numeric>

#include "kyl/data/cloud/storage/GCloudData.h"

namespace kyl::Data::Cloud {

// A counting sort, which keeps the order of the cloud within each group.
PointGroups::PointGroups(const GCloud& cloud, std::span<const std::uint32_t> groupOfPoint, std::size_t count)
    : m_Cloud(cloud), m_First(count + 1) {
    assert(groupOfPoint.size() == cloud.GetNumber());
    for (const std::uint32_t group : groupOfPoint)
        if (group < count) ++m_First[group + 1];
    std::partial_sum(m_First.begin(), m_First.end(), m_First.begin());

    m_Places.resize(m_First.back());
    std::vector<std::size_t> next = m_First;
    for (CloudCursor point(cloud, 0); !point.IsAtEnd(); point.Increment()) {
        const std::uint32_t group = groupOfPoint[point.GetPointIndex()];
        if (group < count) m_Places[next[group]++] = {point.GetSubsetIndex(), std::uint32_t(point.GetPosition())};
    }
    assert(std::equal(next.begin(), next.end() - 1, m_First.begin() + 1));  // each group is full
}

GPointDouble PointGroups::GetFirstPoint(std::size_t group) const {
    const Place& place = m_Places[m_First[group]];
    const GCloudSubset& subset = *m_Cloud.GetSubsets()[place.Subset];
    return subset.GetMatrix() * GPointDouble(subset.GetData().GetPoints()[place.Position]);
}

std::unique_ptr<GCloud> PointGroups::MakeCloud(std::size_t group) const {
    std::unique_ptr<GCloud> clone(m_Cloud.GetClone());
    for (std::size_t i = m_First[group], end = m_First[group + 1]; i < end;) {
        const std::uint32_t s = m_Places[i].Subset;
        GCloudSubset& subset = *clone->GetSubsets()[s];
        Collection::QuickTableOfBit bits(subset.GetTotalNumber());
        for (; i < end && m_Places[i].Subset == s; ++i) bits.SetBit(m_Places[i].Position, true);
        subset.ApplyBitTable(bits);
    }
    return clone;
}

}  // namespace kyl::Data::Cloud
