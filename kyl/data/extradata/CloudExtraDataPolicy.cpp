#include "kyl/data/extradata/CloudExtraDataPolicy.h"

#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::ExtraData::Details {
namespace {

using Collection::TableCluster;
using General::KylString;

void* Append(TableCluster& table, CloudValueType::ElementFunction build, const void* value) {
    void* const place = table.New(false);
    try {
        return build(place, value);
    } catch (...) {
        table.DeleteLast();
        throw;
    }
}

void ForAll(TableCluster& table, CloudValueType::ElementFunction function) {
    for (TableCluster::Iterator i(table, 0); void* element = i.GetElm(); ++i) function(element, nullptr);
}

}  // namespace

// The only values that are objects are names.
ISerializeBase::ExitCodeWrite ICloudExtraDataPolicy::BinaryWrite(const void* value, IO::ReadWrite& stream) const {
    if (!m_Type.IsObject) return ISerializeBase::ExitCodeWrite::Success;
    return NameExtraData::BinaryWrite(*static_cast<const KylString*>(value), stream);
}
ISerializeBase::ExitCodeRead ICloudExtraDataPolicy::BinaryRead(void* value, IO::ReadWrite& stream) const {
    if (!m_Type.IsObject) return ISerializeBase::ExitCodeRead::Success;
    return NameExtraData::BinaryRead(*static_cast<KylString*>(value), stream);
}

void* ICloudExtraDataPolicy::SetElement(TableCluster& table, std::uint32_t i, const void* value) const {
    return m_Type.Assign(table.GetElm(i), value);
}
void* ICloudExtraDataPolicy::AddElement(TableCluster& table, const void* value) const {
    return Append(table, m_Type.Copy, value);
}
void* ICloudExtraDataPolicy::NewElement(TableCluster& table) const { return Append(table, m_Type.Build, nullptr); }
void* ICloudExtraDataPolicy::ConstructElement(TableCluster& table, std::uint32_t i) const {
    return m_Type.Build(table.GetElm(i), nullptr);
}
void* ICloudExtraDataPolicy::ConstructElement(TableCluster& table, std::uint32_t i, const void* value) const {
    return m_Type.Copy(table.GetElm(i), value);
}
void ICloudExtraDataPolicy::ConstructAllObjects(TableCluster& table) const { ForAll(table, m_Type.Build); }
void ICloudExtraDataPolicy::DestructAllObjects(TableCluster& table) const { ForAll(table, m_Type.Destroy); }
void ICloudExtraDataPolicy::DestructElement(TableCluster& table, std::uint32_t i) const {
    m_Type.Destroy(table.GetElm(i), nullptr);
}

}  // namespace kyl::Data::ExtraData::Details
