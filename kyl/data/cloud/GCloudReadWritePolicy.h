// What a stream remembers of the clouds in it, so that a block of points or a container of values that several subsets
// use, of one cloud or of many, is written once, and shared again after reading.
//
// In the stream an object is known by an id, its address in the program that wrote it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <unordered_set>
#include <vector>

#include "kyl/platform/Stream.h"

namespace kyl::Data::Cloud {

class GCloud;
class GCloudData;
class GCloudExtraDataContainer;
class GCloudExtraDataSetTable;
class GCloudSubset;

class GCloudReadWritePolicy : public IO::ReadWritePolicy {
public:
    GCloudReadWritePolicy();
    ~GCloudReadWritePolicy() override;

    // Writing. The setters return false when the object was there already.
    bool IsCloudDataAlreadySaved(const GCloudData& data) const;
    bool SetCloudDataAsSaved(const GCloudData& data);
    bool IsCloudDataContainerAlreadySaved(const GCloudExtraDataContainer& container) const;
    bool SetCloudDataContainerAsSaved(const GCloudExtraDataContainer& container);

    // Reading. The getters return null for an unknown id, and for a block that no subset views any more.
    void AddToMap(std::uint64_t id, const std::shared_ptr<GCloudData>& data);
    std::shared_ptr<GCloudData> GetFromMap(std::uint64_t id) const;
    void AddToMap(const GCloud* cloud, std::uint64_t id);  // notes that the block was read for the cloud
    void AddToContainerMap(std::uint64_t id, const std::shared_ptr<GCloudExtraDataContainer>& container);
    std::shared_ptr<GCloudExtraDataContainer> GetFromContainerMap(std::uint64_t id) const;
    void AddToExtraDataMap(std::uint64_t id, std::unique_ptr<GCloudExtraDataSetTable> table);  // of old files
    const GCloudExtraDataSetTable* GetFromExtraDataMap(std::uint64_t id) const;
    // Keeps a subset that its cloud gave up, for the sake of its block, which later records may name.
    void AddRemovedSubset(std::unique_ptr<GCloudSubset> subset);
    void RemoveReference(const GCloud* cloud);  // forgets the blocks of a cloud that couldn't be read

private:
    std::unordered_set<const GCloudData*> m_SavedData;
    std::unordered_set<const GCloudExtraDataContainer*> m_SavedContainers;
    std::map<std::uint64_t, std::weak_ptr<GCloudData>> m_ReadData;
    std::map<std::uint64_t, std::shared_ptr<GCloudExtraDataContainer>> m_ReadContainers;
    std::map<std::uint64_t, std::unique_ptr<GCloudExtraDataSetTable>> m_LegacyTables;
    std::map<const GCloud*, std::unordered_set<std::uint64_t>> m_IdsOfClouds;
    std::vector<std::unique_ptr<GCloudSubset>> m_RemovedSubsets;
};

}  // namespace kyl::Data::Cloud
