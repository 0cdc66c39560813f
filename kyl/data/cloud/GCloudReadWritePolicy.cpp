#include "kyl/data/cloud/GCloudReadWritePolicy.h"

#include "kyl/data/cloud/GCloudData.h"
#include "kyl/data/cloud/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/GCloudSubset.h"

namespace kyl::Data::Cloud {
namespace {

template <class Map>
auto Find(const Map& map, std::uint64_t id) {
    const auto found = map.find(id);
    return found == map.end() ? nullptr : &found->second;
}

}  // namespace

GCloudReadWritePolicy::GCloudReadWritePolicy() = default;
GCloudReadWritePolicy::~GCloudReadWritePolicy() = default;

bool GCloudReadWritePolicy::IsCloudDataAlreadySaved(const GCloudData& data) const {
    return m_SavedData.contains(&data);
}
bool GCloudReadWritePolicy::SetCloudDataAsSaved(const GCloudData& data) { return m_SavedData.insert(&data).second; }
bool GCloudReadWritePolicy::IsCloudDataContainerAlreadySaved(const GCloudExtraDataContainer& container) const {
    return m_SavedContainers.contains(&container);
}
bool GCloudReadWritePolicy::SetCloudDataContainerAsSaved(const GCloudExtraDataContainer& container) {
    return m_SavedContainers.insert(&container).second;
}

void GCloudReadWritePolicy::AddToMap(std::uint64_t id, const std::shared_ptr<GCloudData>& data) {
    m_ReadData[id] = data;
}
std::shared_ptr<GCloudData> GCloudReadWritePolicy::GetFromMap(std::uint64_t id) const {
    const auto* const data = Find(m_ReadData, id);
    return data ? data->lock() : nullptr;
}
void GCloudReadWritePolicy::AddToMap(const GCloud* cloud, std::uint64_t id) { m_IdsOfClouds[cloud].insert(id); }

void GCloudReadWritePolicy::AddToContainerMap(std::uint64_t id,
                                              const std::shared_ptr<GCloudExtraDataContainer>& container) {
    m_ReadContainers[id] = container;
}
std::shared_ptr<GCloudExtraDataContainer> GCloudReadWritePolicy::GetFromContainerMap(std::uint64_t id) const {
    const auto* const container = Find(m_ReadContainers, id);
    return container ? *container : nullptr;
}

void GCloudReadWritePolicy::AddToExtraDataMap(std::uint64_t id, std::unique_ptr<GCloudExtraDataSetTable> table) {
    m_LegacyTables[id] = std::move(table);
}
const GCloudExtraDataSetTable* GCloudReadWritePolicy::GetFromExtraDataMap(std::uint64_t id) const {
    const auto* const table = Find(m_LegacyTables, id);
    return table ? table->get() : nullptr;
}

void GCloudReadWritePolicy::AddRemovedSubset(std::unique_ptr<GCloudSubset> subset) {
    m_RemovedSubsets.push_back(std::move(subset));
}

void GCloudReadWritePolicy::RemoveReference(const GCloud* cloud) {
    const auto found = m_IdsOfClouds.find(cloud);
    if (found == m_IdsOfClouds.end()) return;
    for (const std::uint64_t id : found->second) {
        m_ReadData.erase(id);
        m_ReadContainers.erase(id);
    }
    m_IdsOfClouds.erase(found);
}

}  // namespace kyl::Data::Cloud
