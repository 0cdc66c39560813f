// Walks over the patches, stripes or tiles of a cloud:
//
//     for (const CloudPatch& patch : CloudAttributeRange<CloudPatch>(cloud)) ...
//
// Each one comes with the point indices that it covers (First to Last, both included) and in world coordinates. An
// attribute of a block that several subsets view comes once for each of them in which it covers a point. Those that
// cover none are left out.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Cloud {

class GCloudAttributeSetBase;
class GCloudSubset;

class CloudAttributeCursorBase {
public:
    const GCloud& GetCloud() const { return *m_Cloud; }
    const GCloudSubset* GetSubset() const { return m_Subset; }  // null at the end
    std::uint32_t GetSubsetIndex() const { return m_SubsetIndex; }
    std::uint64_t GetSubsetStart() const { return m_SubsetStart; }  // the point index of its first point
    const Collection::LightTableOfBit& GetSubsetBitTable() const;
    const Math::Algebra::Matrix3x4& GetSubsetMatrix() const;
    std::uint64_t GetIndex() const { return m_Index; }  // among all attributes of the walk

protected:
    explicit CloudAttributeCursorBase(const GCloud& cloud) : m_Cloud(&cloud) {}

    const GCloud* m_Cloud;
    const GCloudSubset* m_Subset = nullptr;  // null at the end
    std::uint32_t m_SubsetIndex = 0;
    std::uint64_t m_SubsetStart = 0;
    std::uint64_t m_Index = 0;
    const GCloudAttributeSetBase* m_Set = nullptr;  // of the kind, in the block of the subset
    std::uint64_t m_Element = 0;                    // in the set
};

template <class T>
class CloudAttributeCursor : public CloudAttributeCursorBase {
public:
    explicit CloudAttributeCursor(const GCloud& cloud);
    CloudAttributeCursor(const GCloud& cloud, std::uint64_t attributeIndex);  // the end for one that is too high

    const T& operator*() const { return m_Attribute; }  // not at the end
    const T* operator->() const { return &m_Attribute; }
    CloudAttributeCursor& operator++() { return MoveNext(1), *this; }  // stops at the end
    bool operator==(const CloudAttributeCursor& other) const { return m_Index == other.m_Index; }
    bool IsAtEnd() const { return !m_Subset; }

    void MoveNext(std::uint64_t n);
    // On to the first attribute that doesn't end before the point index. It never goes back.
    void MoveTo(std::uint64_t pointIndex);

private:
    void SetCurrentSubset(std::uint32_t subset);
    void FindValidAttribute();

    T m_Attribute;
};

template <class T>
class CloudAttributeRange {
public:
    // The whole cloud, or the attributes first to last, both included.
    explicit CloudAttributeRange(const GCloud& cloud, T = {});
    explicit CloudAttributeRange(const PointCloud& cloud, T = {});
    CloudAttributeRange(const GCloud& cloud, std::uint64_t first, std::uint64_t last, T = {});
    CloudAttributeRange(const PointCloud& cloud, std::uint64_t first, std::uint64_t last, T = {});

    CloudAttributeCursor<T> begin() const { return {*m_Cloud, m_First}; }
    CloudAttributeCursor<T> end() const { return {*m_Cloud, m_Last + 1}; }

private:
    std::uint64_t m_First, m_Last;
    const GCloud* m_Cloud;
};

extern template class CloudAttributeCursor<Attribute::CloudPatch>;
extern template class CloudAttributeCursor<Attribute::CloudStripe>;
extern template class CloudAttributeCursor<Attribute::CloudTile>;
extern template class CloudAttributeRange<Attribute::CloudPatch>;
extern template class CloudAttributeRange<Attribute::CloudStripe>;
extern template class CloudAttributeRange<Attribute::CloudTile>;

}  // namespace kyl::Data::Cloud
