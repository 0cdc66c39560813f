#include "kyl/data/cloud/storage/GCloudReadWritePolicy.h"

#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"

namespace kyl::Data::Cloud {
namespace {

template <class Known, class T>
bool IsSaved(const Known& known, const std::shared_ptr<T>& object, std::size_t length) {
    const auto found = known.find(object.get());
    return found != known.end() && !found->second.Object.expired() && found->second.Length == length;
}

template <class Known, class T>
bool SetSaved(Known& known, const std::shared_ptr<T>& object, std::size_t length) {
    if (IsSaved(known, object, length)) return false;
    known[object.get()] = {object, length};
    return true;
}

}  // namespace

GCloudReadWritePolicy::GCloudReadWritePolicy() = default;
GCloudReadWritePolicy::~GCloudReadWritePolicy() = default;

bool GCloudReadWritePolicy::IsCloudDataAlreadySaved(const std::shared_ptr<GCloudData>& data) const {
    return IsSaved(m_Saved, data, data->GetTotalNumber());
}
bool GCloudReadWritePolicy::SetCloudDataAsSaved(const std::shared_ptr<GCloudData>& data) {
    return SetSaved(m_Saved, data, data->GetTotalNumber());
}
bool GCloudReadWritePolicy::IsCloudDataContainerAlreadySaved(
    const std::shared_ptr<GCloudExtraDataContainer>& container) const {
    return IsSaved(m_Saved, container, container->GetNumber());
}
bool GCloudReadWritePolicy::SetCloudDataContainerAsSaved(const std::shared_ptr<GCloudExtraDataContainer>& container) {
    return SetSaved(m_Saved, container, container->GetNumber());
}

void GCloudReadWritePolicy::AddToMap(std::uint64_t id, const std::shared_ptr<GCloudData>& data) {
    m_ReadData[id] = {data, data->GetTotalNumber()};
}
std::shared_ptr<GCloudData> GCloudReadWritePolicy::GetFromMap(std::uint64_t id) const {
    const auto found = m_ReadData.find(id);
    return found == m_ReadData.end() ? nullptr : found->second.Object.lock();
}
std::size_t GCloudReadWritePolicy::GetLengthAsRead(std::uint64_t id) const {
    const auto found = m_ReadData.find(id);
    return found == m_ReadData.end() ? 0 : found->second.Length;
}

void GCloudReadWritePolicy::AddToContainerMap(std::uint64_t id,
                                              const std::shared_ptr<GCloudExtraDataContainer>& container) {
    m_ReadContainers[id] = container;
}
std::shared_ptr<GCloudExtraDataContainer> GCloudReadWritePolicy::GetFromContainerMap(std::uint64_t id) const {
    const auto found = m_ReadContainers.find(id);
    return found == m_ReadContainers.end() ? nullptr : found->second;
}

void GCloudReadWritePolicy::AddToExtraDataMap(std::uint64_t id, std::unique_ptr<GCloudExtraDataSetTable> table) {
    m_LegacyTables[id] = std::move(table);
}
const GCloudExtraDataSetTable* GCloudReadWritePolicy::GetFromExtraDataMap(std::uint64_t id) const {
    const auto found = m_LegacyTables.find(id);
    return found == m_LegacyTables.end() ? nullptr : found->second.get();
}

void GCloudReadWritePolicy::AddRemovedSubset(std::unique_ptr<GCloudSubset> subset) {
    m_RemovedSubsets.push_back(std::move(subset));
}

std::shared_ptr<GCloudExtraDataContainer> GCloudReadWritePolicy::GetDefaultValues(const GCloudData& data, int typeId) {
    std::shared_ptr<GCloudExtraDataContainer>& values = m_DefaultValues[{&data, typeId}];
    if (!values || values->GetPID() != typeId || values->GetNumber() != data.GetTotalNumber()) {
        values = std::make_shared<GCloudExtraDataContainer>(typeId, data.GetTotalNumber());
    }
    return values;
}

}  // namespace kyl::Data::Cloud
