#include "kyl/data/cloud/ScanPositionHelper.h"

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Data::Cloud {

using namespace Attribute;

void ScanPositionHelper::PatchStripeCollectionByScanPosition::Add(const GPointDouble& position, const Range& range) {
    Station* nearest = nullptr;
    double distance = Math::Utility::s_AbsoluteAccuracy;
    for (Station& station : m_Stations) {
        const double d = (station.Position - position).SquareLength();
        if (nearest ? d < distance : d <= distance) {
            nearest = &station;
            distance = d;
        }
    }
    if (!nearest) nearest = &m_Stations.emplace_back(Station{position, {}, 0});
    nearest->Ranges.push_back(range);
    nearest->Total += range.second;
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
