// The range attributes of one kind that belong to a block of points, in the order of their ranges. All indices are
// storage positions of that block.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Cloud {

class GCloudAttributeSetBase : public AllocatedObject {
public:
    using RangeAttribute = Attribute::RangeAttribute;
    using LightTableOfBit = Collection::LightTableOfBit;
    using Iterator = Collection::TableCluster::Iterator;

    virtual ~GCloudAttributeSetBase() = default;
    virtual const std::string& GetName() const = 0;
    virtual bool Add(const RangeAttribute& attribute) = 0;            // a copy; false for one of another kind
    virtual bool Remove(RangeAttribute* attribute) = 0;               // false when it isn't an element of this set
    virtual RangeAttribute* Find(const std::uint64_t& position) = 0;  // the one that covers it, or null
    virtual RangeAttribute* GetLast() = 0;                            // null in an empty set
    virtual std::unique_ptr<GCloudAttributeSetBase> Clone() const = 0;
    virtual std::uint32_t GetNumber() const = 0;
    // They give a BinCode. A stream that ends early throws Exception::PrematureEOF.
    // Loading appends to the set. The message is not used.
    virtual int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const = 0;
    virtual int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) = 0;
    // Follows a compaction that keeps the points whose bits are on. The last attribute stays, open, to cover what will
    // be appended. Always true.
    virtual bool Purge(const LightTableOfBit& keep) = 0;
    virtual Iterator GetIterator(std::uint64_t index) const = 0;
    virtual RangeAttribute* GetElm(const Iterator& iterator) const = 0;  // null at the end
    virtual RangeAttribute* GetElm(std::uint64_t index) const = 0;       // null beyond the end
    virtual std::uint64_t GetMemorySize() const = 0;
    virtual void Transform(const Math::Algebra::Matrix3x4& matrix) = 0;
    virtual bool IsEqual(const GCloudAttributeSetBase& other) const = 0;
    virtual bool IsCompatible(const GCloudAttributeSetBase& other) const = 0;
    virtual bool AreAllCompletelyDefined() const = 0;
    virtual bool DoAllKnow(ScanFeature feature) const = 0;  // a scanner's position also tells the direction
    virtual void Review() = 0;  // call it after changing attributes in place, for the two questions above
};

// T is CloudPatch, CloudStripe or CloudTile.
template <class T>
class GCloudAttributeSet final : public GCloudAttributeSetBase {
public:
    GCloudAttributeSet(std::string name, std::size_t clusterSize) : m_Name(std::move(name)), m_Table(0, clusterSize) {}

    const std::string& GetName() const override { return m_Name; }
    bool Add(const RangeAttribute& attribute) override;
    bool Remove(RangeAttribute* attribute) override;
    T* Find(const std::uint64_t& position) override;
    T* GetLast() override { return m_Table.empty() ? nullptr : &m_Table[m_Table.size() - 1]; }
    std::unique_ptr<GCloudAttributeSetBase> Clone() const override;
    std::uint32_t GetNumber() const override { return std::uint32_t(m_Table.size()); }
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const override;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) override;
    bool Purge(const LightTableOfBit& keep) override;
    Iterator GetIterator(std::uint64_t index) const override { return Iterator(m_Table, index); }
    T* GetElm(const Iterator& iterator) const override { return static_cast<T*>(iterator.GetElm()); }
    T* GetElm(std::uint64_t index) const override { return const_cast<T*>(m_Table.GetElm(index)); }
    std::uint64_t GetMemorySize() const override { return m_Table.size() * sizeof(T); }
    void Transform(const Math::Algebra::Matrix3x4& matrix) override;
    bool IsEqual(const GCloudAttributeSetBase& other) const override;
    bool IsCompatible(const GCloudAttributeSetBase& other) const override;
    bool AreAllCompletelyDefined() const override { return m_Lacking.Definition == 0; }
    bool DoAllKnow(ScanFeature feature) const override {
        return (feature == ScanFeature::Position ? m_Lacking.Position : m_Lacking.Direction) == 0;
    }
    void Review() override;

private:
    // The numbers of attributes that lack something.
    struct Lacking {
        void Count(const T& attribute, int change);
        std::int64_t Definition = 0, Position = 0, Direction = 0;
    };

    std::string m_Name;
    Collection::TableClusterOf<T> m_Table;
    Lacking m_Lacking;
};

extern template class GCloudAttributeSet<Attribute::CloudPatch>;
extern template class GCloudAttributeSet<Attribute::CloudStripe>;
extern template class GCloudAttributeSet<Attribute::CloudTile>;

}  // namespace kyl::Data::Cloud
