// A moving scanner gives each stripe a station of its own, and there may be millions. So they lie in a spatial hash,
// with cells so large that a ball of the allowed distance touches no more than two along each axis.
#include "kyl/data/cloud/ScanPositionHelper.h"

#include <cmath>

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Data::Cloud {

using namespace Attribute;

namespace {

std::size_t CellOf(const GPointDouble& p, double reach) {
    const std::hash<double> hash;
    const double size = 4.0 * reach;
    return (hash(std::floor(p.x / size)) * 31 + hash(std::floor(p.y / size))) * 31 + hash(std::floor(p.z / size));
}

}  // namespace

void ScanPositionHelper::PatchStripeCollectionByScanPosition::Add(const GPointDouble& position, const Range& range) {
    const double accuracy = Math::Utility::s_AbsoluteAccuracy, reach = std::sqrt(accuracy);
    if (m_Accuracy != accuracy) {
        m_Accuracy = accuracy;
        m_Places.clear();
        for (std::size_t i = 0; i < m_Stations.size(); ++i) m_Places.emplace(CellOf(m_Stations[i].Position, reach), i);
    }

    // Of two that are equally near, the first one counts.
    std::pair nearest(accuracy, m_Stations.size());
    for (int corner = 0; corner < 8; ++corner) {
        const GVector3 offset(corner & 1 ? reach : -reach, corner & 2 ? reach : -reach, corner & 4 ? reach : -reach);
        const auto [first, last] = m_Places.equal_range(CellOf(position + offset, reach));
        for (auto place = first; place != last; ++place) {
            const double distance = (m_Stations[place->second].Position - position).SquareLength();
            nearest = std::min(nearest, std::pair(distance, place->second));
        }
    }
    if (nearest.second == m_Stations.size()) {
        m_Places.emplace(CellOf(position, reach), nearest.second);
        m_Stations.push_back({position, {}, 0});
    }
    Station& station = m_Stations[nearest.second];
    station.Ranges.push_back(range);
    station.Total += range.second;
}

template <class T>
void CollectAttributesByScanPosition(const GCloud& cloud,
                                     ScanPositionHelper::PatchStripeCollectionByScanPosition& collection) {
    for (const T& attribute : CloudAttributeRange<T>(cloud)) {
        if (!attribute.Position.IsValid()) continue;
        collection.Add(attribute.Position, {attribute.First, std::uint32_t(attribute.Last - attribute.First + 1)});
    }
}
template void CollectAttributesByScanPosition<CloudPatch>(const GCloud&,
                                                          ScanPositionHelper::PatchStripeCollectionByScanPosition&);
template void CollectAttributesByScanPosition<CloudStripe>(const GCloud&,
                                                           ScanPositionHelper::PatchStripeCollectionByScanPosition&);

void ScanPositionHelper::GetFusionablePatchesAndStripesByScanPos(const GCloud* cloud,
                                                                 PatchStripeCollectionByScanPosition& collection,
                                                                 bool withPatches, bool withStripes) {
    collection.clear();
    if (withPatches) CollectAttributesByScanPosition<CloudPatch>(*cloud, collection);
    if (withStripes) CollectAttributesByScanPosition<CloudStripe>(*cloud, collection);
}

}  // namespace kyl::Data::Cloud
