// What a stream remembers of the clouds in it, so that a block of points or a container of values that several subsets
// use, of one cloud or of many, is written once, and shared again after reading.
//
// In the stream an object is known by an id. These are counted up, so that equal clouds give equal bytes; older files
// hold addresses.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/platform/Stream.h"

namespace kyl::Data::Cloud {

class GCloudData;
class GCloudExtraDataContainer;
class GCloudExtraDataSetTable;
class GCloudSubset;

class GCloudReadWritePolicy : public IO::ReadWritePolicy {
public:
    GCloudReadWritePolicy();
    ~GCloudReadWritePolicy() override;

    // Writing. An object that has another length by now counts as a new one; other changes aren't noticed, so whoever
    // writes a cloud again after changing its points or values takes a new stream. The setters return false when the
    // object was there already.
    std::uint64_t GetId(const void* object) { return m_Ids.try_emplace(object, m_Ids.size() + 1).first->second; }
    bool IsCloudDataAlreadySaved(const std::shared_ptr<GCloudData>& data) const;
    bool SetCloudDataAsSaved(const std::shared_ptr<GCloudData>& data);
    bool IsCloudDataContainerAlreadySaved(const std::shared_ptr<GCloudExtraDataContainer>& container) const;
    bool SetCloudDataContainerAsSaved(const std::shared_ptr<GCloudExtraDataContainer>& container);

    // Reading. The getters return null for an unknown id, and for a block that no subset views any more, such as one of
    // a cloud that couldn't be read.
    void AddToMap(std::uint64_t id, const std::shared_ptr<GCloudData>& data);
    std::shared_ptr<GCloudData> GetFromMap(std::uint64_t id) const;
    std::size_t GetLengthAsRead(std::uint64_t id) const;  // of a block, which may have grown since; 0 for none
    void AddToContainerMap(std::uint64_t id, const std::shared_ptr<GCloudExtraDataContainer>& container);
    std::shared_ptr<GCloudExtraDataContainer> GetFromContainerMap(std::uint64_t id) const;
    void AddToExtraDataMap(std::uint64_t id, std::unique_ptr<GCloudExtraDataSetTable> table);  // of old files
    const GCloudExtraDataSetTable* GetFromExtraDataMap(std::uint64_t id) const;
    // Keeps a subset that its cloud gave up, for the sake of its block, which later records may name.
    void AddRemovedSubset(std::unique_ptr<GCloudSubset> subset);
    // Default values for all points of a block, in place of values that the stream lacks. All subsets of the block get
    // the same container: a few bytes of a damaged stream must not cost a container each.
    std::shared_ptr<GCloudExtraDataContainer> GetDefaultValues(const GCloudData& data, int typeId);

private:
    // The weak pointer tells an object from a later one at the same address.
    template <class T>
    struct Known {
        std::weak_ptr<T> Object;
        std::size_t Length = 0;
    };

    std::unordered_map<const void*, std::uint64_t> m_Ids;
    std::unordered_map<const void*, Known<const void>> m_Saved;
    std::map<std::uint64_t, Known<GCloudData>> m_ReadData;
    std::map<std::pair<const GCloudData*, int>, std::shared_ptr<GCloudExtraDataContainer>> m_DefaultValues;
    std::map<std::uint64_t, std::shared_ptr<GCloudExtraDataContainer>> m_ReadContainers;
    std::map<std::uint64_t, std::unique_ptr<GCloudExtraDataSetTable>> m_LegacyTables;
    std::vector<std::unique_ptr<GCloudSubset>> m_RemovedSubsets;
};

}  // namespace kyl::Data::Cloud
