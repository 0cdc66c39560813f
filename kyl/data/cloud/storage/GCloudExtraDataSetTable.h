// The containers of extra data that a subset uses: at most one of each type, all as long as its block of points.
//
// The subset passes itself along, so that the containers know who uses them; null leaves that out.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Collection {
class LightTableOfBit;
}

namespace kyl::Data::Cloud {

class GCloudExtraDataContainer;
class GCloudSubset;

class GCloudExtraDataSetTable {
public:
    using Container = std::shared_ptr<GCloudExtraDataContainer>;
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    GCloudExtraDataSetTable() = default;
    GCloudExtraDataSetTable(const GCloudExtraDataSetTable& source, GCloudSubset* subset);  // shares the containers
    GCloudExtraDataSetTable(const GCloudExtraDataSetTable&) = delete;
    GCloudExtraDataSetTable& operator=(const GCloudExtraDataSetTable&) = delete;

    // Gives up what it has, and shares or copies the containers of the source.
    GCloudExtraDataSetTable& Equals(const GCloudExtraDataSetTable& source, GCloudSubset* subset, bool clone);
    void Dispose(GCloudSubset* subset);  // call it before the subset dies

    int AddExtraData(int typeId, std::size_t count, GCloudSubset* subset);  // its position; -1 when the type is there
    void AddExtraData(const Container& container);                          // unless the type is there
    bool RemoveExtraData(int typeId, GCloudSubset* subset);                 // the last one moves into the gap
    void ReplaceExtraData(GCloudExtraDataContainer* old, const Container& replacement, GCloudSubset* subset);

    Container GetExtraData(int typeId) const;              // null when there is none
    Container GetExtraData(int typeId, int& index) const;  // and its position, or -1
    Container GetExtraDataIndex(unsigned index) const;     // null beyond the end
    Container GetColorExtraData() const;                   // the first one of a colour type, or null
    bool IsExtraDataDefined(int typeId) const;
    std::vector<int> GetContainedExtraData() const;  // type ids, in the order of the table
    std::vector<GCloudExtraDataContainer*> GetContainerPointers() const;
    const std::vector<Container>& GetContainers() const { return m_Containers; }
    int GetNumber() const { return int(m_Containers.size()); }
    bool IsEmpty() const { return m_Containers.empty(); }
    unsigned GetNonExtendableNumber() const { return m_NonExtendable; }  // of those that subsets can't get by default

    bool IsSharingExtraData() const;
    std::vector<GCloudSubset*> GetAllReferenceSubsets() const;  // that use one of the containers; each once
    bool UnshareExtraData(int typeId, GCloudSubset* subset);    // true when a shared container was copied

    // These do the same to all containers.
    std::size_t NewElement(bool initialise);  // the new count; 0 without containers, here and below
    std::size_t NewElements(std::size_t count);
    std::size_t DeleteLastElement();
    bool Resize(std::size_t count);
    bool CopyBlock(std::size_t to, std::size_t first, std::size_t last);
    void TransformAllExtraData(const Matrix3x4& first, const Matrix3x4& second);
    // Keeps the values whose bits are on. What others use too is copied instead.
    void CompactTables(const Collection::LightTableOfBit& keep, GCloudSubset* subset);

    static bool IsClone(const GCloudExtraDataSetTable& a, const GCloudExtraDataSetTable& b);  // the same containers
    static bool IsEqual(const GCloudExtraDataSetTable& a, const GCloudExtraDataSetTable& b);  // equal ones
    bool IsCompatible(const GCloudExtraDataSetTable& other) const;
    std::uint64_t GetMemorySize(bool skipShared) const;
    std::size_t GetPointNumber() const;  // of the first container
    std::string GetProperty() const;     // a description for people

    // They give a BinCode. A stream that ends early throws Exception::PrematureEOF.
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    int SaveInExternalFileNoVersion(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message,
                             GCloudSubset* subset);
    int LoadFromExternalFileNoVersion(IO::ReadWrite& stream, General::Thermometer* progress, char* message,
                                      GCloudSubset* subset);
    void OldVersion_AddExtradata(const GCloudExtraDataSetTable& legacy, GCloudSubset* subset);

private:
    void Recount();

    std::vector<Container> m_Containers;
    unsigned m_NonExtendable = 0;
};

}  // namespace kyl::Data::Cloud
