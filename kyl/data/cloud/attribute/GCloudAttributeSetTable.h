// The range attributes of a block of points: a set for each kind, known by the type id of the kind.
//
// Asking for a kind that the table doesn't hold throws std::out_of_range. That is any other type id, and each one after
// Dispose.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Factory.h"

namespace kyl::Collection {
class LightTableOfBit;
}

namespace kyl::Data::Cloud {

namespace Attribute {
class RangeAttribute;
}
class GCloudAttributeSetBase;
template <class T>
class GCloudAttributeSet;

class GCloudAttributeSetTable {
public:
    GCloudAttributeSetTable();  // with the empty sets "STRIPE", "PATCH" and "TILE"
    GCloudAttributeSetTable(const GCloudAttributeSetTable& other);
    GCloudAttributeSetTable& operator=(const GCloudAttributeSetTable& other);
    ~GCloudAttributeSetTable();

    void Initialize();  // three new, empty sets
    void Dispose();     // no set at all

    bool Add(const Attribute::RangeAttribute& attribute);  // a copy, to the set of its kind
    GCloudAttributeSetBase& GetAttributeSet(int typeId) const;
    template <class T>
    GCloudAttributeSet<T>& GetAttributeSet() const {
        return static_cast<GCloudAttributeSet<T>&>(GetAttributeSet(General::GetFactoryTypeId<T>()));
    }

    std::uint32_t GetNumber() const { return std::uint32_t(m_Sets.size()); }  // of sets
    std::uint64_t GetMemorySize() const;
    // Whether the points of another block can follow those of this one: at most one attribute of a kind on each side,
    // and alike.
    bool IsCompatible(const GCloudAttributeSetTable& other) const;
    static bool IsEqual(const GCloudAttributeSetTable& a, const GCloudAttributeSetTable& b);
    bool Purge(const Collection::LightTableOfBit& keep);  // follows a compaction of the block; always true

    // They give a BinCode. A stream that ends early throws Exception::PrematureEOF.
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);

private:
    std::vector<std::pair<int, std::unique_ptr<GCloudAttributeSetBase>>> m_Sets;  // in the order of their records
};

}  // namespace kyl::Data::Cloud
