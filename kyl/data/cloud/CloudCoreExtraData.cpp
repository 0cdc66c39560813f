// Scanner attributes and extra data of a whole cloud: the subsets do the work.
#include <algorithm>

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"

namespace kyl::Data::Cloud {

using namespace Attribute;
using General::GetFactoryTypeId;

// ---- Scanner attributes

void CloudCore::SetScanningDirection(const GVector3& direction) {
    for (GCloudSubset* const subset : m_Subsets) subset->SetScanningDirection(direction);
}

void CloudCore::SetScanningPosition(const GPointDouble& position) {
    for (GCloudSubset* const subset : m_Subsets) subset->SetScanningPosition(position);
}

bool CloudCore::IsScanningFeatureDefinedInAttribute(int typeId, ScanFeature feature, bool onAll) const {
    if (feature < ScanFeature::Direction || feature > ScanFeature::AnyDirection) return false;
    bool hasAttributes = false;
    for (const GCloudSubset* const subset : m_Subsets) {
        const GCloudAttributeSetBase& set = subset->GetData().GetAttributeSets().GetAttributeSet(typeId);
        for (std::uint32_t i = 0; i < set.GetNumber(); ++i) {
            const RangeAttribute& attribute = *set.GetElm(i);
            const bool isValid =
                feature == ScanFeature::Position ? attribute.Position.IsValid() : attribute.Orientation.IsValid();
            if (isValid != onAll) return isValid;
            hasAttributes = true;
        }
    }
    return onAll && hasAttributes;
}

bool CloudCore::IsScanningFeatureDefinedOnAllPoints(ScanFeature feature) const {
    return std::all_of(m_Subsets.begin(), m_Subsets.end(), [&](const GCloudSubset* subset) {
        return subset->GetNumber() == 0 || subset->FindScanFeatureStorage(feature) != ScanFeatureStorage::None;
    });
}

bool CloudCore::IsScanningDirectionDefinedOnAllPoints() const {
    return GetNumber() > 0 && IsScanningFeatureDefinedOnAllPoints(ScanFeature::Direction);
}

bool CloudCore::IsScanningPositionDefinedOnAllPoints() const {
    return GetNumber() > 0 && IsScanningFeatureDefinedOnAllPoints(ScanFeature::Position);
}

unsigned CloudCore::GetTotalAttributeCount(int typeId, bool all) const {
    unsigned count = 0;
    for (const GCloudSubset* const subset : m_Subsets) count += subset->GetTotalAttributeCount(typeId, all);
    return count;
}

bool CloudCore::IsAttributeDefined(int typeId, bool onAllPoints) const {
    const auto hasAttributes = [&](const GCloudSubset* subset) {
        if (!onAllPoints) return subset->GetTotalAttributeCount(typeId, false) != 0;
        const GCloudAttributeSetBase& set = subset->GetData().GetAttributeSets().GetAttributeSet(typeId);
        return subset->GetNumber() == 0 || (set.GetNumber() != 0 && set.AreAllCompletelyDefined());
    };
    return onAllPoints ? std::all_of(m_Subsets.begin(), m_Subsets.end(), hasAttributes)
                       : std::any_of(m_Subsets.begin(), m_Subsets.end(), hasAttributes);
}

bool CloudCore::DeleteAttributes(int typeId) {
    if (typeId == -1) return false;
    bool isDone = true;
    for (GCloudSubset* const subset : m_Subsets) {
        if (subset->GetTotalAttributeCount(typeId, true) == 0) continue;
        subset->UnshareAttributes();
        isDone &= subset->GetData().DeleteAttributes(typeId);
    }
    return isDone;
}

// ---- Extra data

bool CloudCore::AddExtraData(int typeId) {
    if (typeId == -1) return false;
    bool isAdded = false;
    for (GCloudSubset* const subset : m_Subsets) isAdded |= subset->AddExtraData(typeId, AutoCompacts) >= 0;
    return isAdded;
}

bool CloudCore::DeleteExtraData(int typeId) {
    if (typeId == -1) return false;
    bool isDeleted = false;
    for (GCloudSubset* const subset : m_Subsets) isDeleted |= subset->RemoveExtraData(typeId);
    return isDeleted;
}

bool CloudCore::IsExtraDataDefinedOnAllPoints(int typeId) const {
    const bool isEmpty = GetNumber() == 0;
    return typeId != -1 && std::all_of(m_Subsets.begin(), m_Subsets.end(), [&](const GCloudSubset* subset) {
               return (!isEmpty && subset->GetNumber() == 0) || subset->IsExtraDataDefined(typeId);
           });
}

bool CloudCore::IsExtraDataShared(int typeId) const {
    return typeId != -1 && std::any_of(m_Subsets.begin(), m_Subsets.end(), [&](const GCloudSubset* subset) {
               const Container container = subset->GetExtraData(typeId);
               return container && container->IsShared();
           });
}

bool CloudCore::UnshareExtraData(int typeId) {
    if (typeId == -1) return false;
    for (GCloudSubset* const subset : m_Subsets) subset->UnshareExtraData(typeId, AutoCompacts);
    return true;
}

CloudCore::Container CloudCore::GetExtraData(int typeId, unsigned subset) const {
    return subset < m_Subsets.size() ? m_Subsets[subset]->GetExtraData(typeId) : nullptr;
}

void CloudCore::GetExtraDataForEachSubset(int typeId, std::vector<Container>& containers) const {
    containers.clear();
    for (const GCloudSubset* const subset : m_Subsets) containers.push_back(subset->GetExtraData(typeId));
}

unsigned CloudCore::GetExtraDataCount() const {
    std::vector<int> types;
    for (const GCloudSubset* const subset : m_Subsets) {
        const std::vector<int> more = subset->GetContainedLocalExtraData();
        types.insert(types.end(), more.begin(), more.end());
    }
    std::sort(types.begin(), types.end());
    return unsigned(std::unique(types.begin(), types.end()) - types.begin());
}

}  // namespace kyl::Data::Cloud
