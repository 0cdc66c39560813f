/*
 * Keeps a list of type ids with one attribute set each, and passes requests on to the set that a
 * linear search finds. Beyond registration and Initialize, the sets are handled through their base
 * class, whatever their kind. The table owns them: Dispose, Initialize and assignment destroy the
 * old sets, and references that GetAttributeSet gave out end with them.
 */
#include "kyl/data/cloud/attribute/GCloudAttributeSetTable.h"

#include <algorithm>
#include <stdexcept>

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"

namespace kyl::Data::Cloud {

using namespace Attribute;

namespace {

// Lets the factory make attributes by name.
template <class T>
int Register() {
    return General::IFactory::GetInstance().Register(
        typeid(T), T::GetStaticType(),
        {ExtraData::Details::CreateProduct<T>, ExtraData::Details::CreateProductArray<T>});
}
// The array exists for its initializers, which register the kinds during start-up.
[[maybe_unused]] const int AttributeIds[] = {Register<CloudStripe>(), Register<CloudPatch>(), Register<CloudTile>()};

template <class Sets>
auto Find(Sets& sets, int typeId) {
    return std::find_if(sets.begin(), sets.end(), [&](const auto& entry) { return entry.first == typeId; });
}

// Whether both tables have sets of the same kinds that are alike.
template <class Sets, class Compare>
bool AreAlike(const Sets& a, const Sets& b, Compare compare) {
    // Sets are matched by type id, not by place. A table has each id once, so with equal sizes and
    // a match for each kind of a, none of b is left over.
    return a.size() == b.size() && std::all_of(a.begin(), a.end(), [&](const auto& entry) {
               const auto other = Find(b, entry.first);
               return other != b.end() && compare(*entry.second, *other->second);
           });
}

}  // namespace

GCloudAttributeSetTable::GCloudAttributeSetTable() { Initialize(); }
GCloudAttributeSetTable::GCloudAttributeSetTable(const GCloudAttributeSetTable& other) { *this = other; }
// Defined here, where the class of the sets is complete, as unique_ptr needs to delete them.
GCloudAttributeSetTable::~GCloudAttributeSetTable() = default;

GCloudAttributeSetTable& GCloudAttributeSetTable::operator=(const GCloudAttributeSetTable& other) {
    // Without this, Dispose would destroy the very sets that are to be cloned.
    if (this == &other) return *this;
    Dispose();
    for (const auto& [typeId, set] : other.m_Sets) m_Sets.emplace_back(typeId, set->Clone());
    return *this;
}

void GCloudAttributeSetTable::Initialize() {
    Dispose();
    // The first argument only serves to deduce T.
    const auto add = [&]<class T>(T, const char* name, std::size_t clusterSize) {
        m_Sets.emplace_back(General::GetFactoryTypeId<T>(), std::make_unique<GCloudAttributeSet<T>>(name, clusterSize));
    };
    add(CloudStripe(), "STRIPE", 2048);
    add(CloudPatch(), "PATCH", 2048);
    add(CloudTile(), "TILE", 64);
}

void GCloudAttributeSetTable::Dispose() { m_Sets.clear(); }

bool GCloudAttributeSetTable::Add(const RangeAttribute& attribute) {
    // A kind without a set makes the lookup throw; it doesn't give false.
    return GetAttributeSet(attribute.GetTypeId()).Add(attribute);
}

GCloudAttributeSetBase& GCloudAttributeSetTable::GetAttributeSet(int typeId) const {
    const auto found = Find(m_Sets, typeId);
    if (found == m_Sets.end()) throw std::out_of_range("invalid hash_map<K, T> key");
    return *found->second;
}

std::uint64_t GCloudAttributeSetTable::GetMemorySize() const {
    std::uint64_t size = 0;
    for (const auto& [typeId, set] : m_Sets) size += set->GetMemorySize();
    return size;
}

bool GCloudAttributeSetTable::IsCompatible(const GCloudAttributeSetTable& other) const {
    return AreAlike(m_Sets, other.m_Sets, [](const auto& a, const auto& b) {
        // One attribute against none is not alike either, since the sets then differ in length.
        return a.GetNumber() <= 1 && b.GetNumber() <= 1 && a.IsCompatible(b);
    });
}

bool GCloudAttributeSetTable::IsEqual(const GCloudAttributeSetTable& a, const GCloudAttributeSetTable& b) {
    return AreAlike(a.m_Sets, b.m_Sets, [](const auto& s, const auto& t) { return s.IsEqual(t); });
}

bool GCloudAttributeSetTable::Purge(const Collection::LightTableOfBit& keep) {
    for (const auto& [typeId, set] : m_Sets) set->Purge(keep);
    return true;
}

}  // namespace kyl::Data::Cloud
