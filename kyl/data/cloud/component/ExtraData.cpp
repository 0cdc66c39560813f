#include "kyl/data/cloud/component/ExtraData.h"

#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/math/CompressedVector32Bits.h"

namespace kyl::Data::Cloud::Component {

using ExtraData::Details::GetCloudExtraDataConversionPolicy;
using Math::Algebra::CompressedVector32Bits;

namespace {

GVector3 Load(const void* value, const CloudCursor& cursor) {
    GVector3 local;
    if (value) static_cast<const CompressedVector32Bits*>(value)->VectorGet(local);
    return cursor.GetMatrix() * local;
}

int ColorTypeToWrite(GCloud& cloud) {
    if (cloud.GetType() == GCloud::NoValue) SetValueType(cloud, GCloud::RgbColor);
    return cloud.GetColorPID();
}

}  // namespace

StoredValue::StoredValue(int typeId, GCloud& cloud) : m_TypeId(typeId) {
    if (typeId == -1) return;
    if (!cloud.IsExtraDataDefinedOnAllPoints(typeId)) cloud.AddExtraData(typeId);
    cloud.UnshareExtraData(typeId);
}

ReadUntypedColor::Reader::Reader(const ReadUntypedColor&, const GCloud& cloud)
    : StoredValue(cloud.GetColorPID(), cloud) {}
WriteUntypedColor::Writer::Writer(const WriteUntypedColor&, GCloud& cloud)
    : StoredValue(ColorTypeToWrite(cloud), cloud) {}

// ---- As numbers

template <class V>
ReadExtraDataPID<V>::Reader::Reader(const ReadExtraDataPID& tag, const GCloud& cloud)
    : StoredValue(tag.TypeId, cloud), m_Policy(GetCloudExtraDataConversionPolicy<V>(tag.TypeId)) {}
template <class V>
V ReadExtraDataPID<V>::Reader::Get(const CloudCursor& cursor) const {
    return m_Policy->GetValue(GetAddress(), cursor.GetInfo());
}

template <class V, int IsConst>
WriteExtraDataPID<V, IsConst>::Writer::Writer(const WriteExtraDataPID& tag, GCloud& cloud)
    : StoredValue(tag.TypeId, cloud), m_Policy(GetCloudExtraDataConversionPolicy<V>(tag.TypeId)) {}
template <class V, int IsConst>
WriteExtraDataPID<V, IsConst>::Writer::Value::operator V() const {
    return m_Writer->m_Policy->GetValue(m_Writer->GetAddress(), m_Cursor->GetInfo());
}
template <class V, int IsConst>
auto WriteExtraDataPID<V, IsConst>::Writer::Value::operator=(const V& value) const -> const Value& {
    m_Writer->m_Policy->SetValue(m_Writer->GetAddress(), value, m_Cursor->GetInfo());
    return *this;
}

template struct ReadExtraDataPID<float>;
template struct ReadExtraDataPID<double>;
template struct WriteExtraDataPID<float>;
template struct WriteExtraDataPID<double>;

// ---- Compressed vectors

template <class T>
ReadCompressedVectorExtraData<T>::Reader::Reader(const ReadCompressedVectorExtraData&, const GCloud& cloud)
    : StoredValue(General::GetFactoryTypeId<T>(), cloud) {}
template <class T>
GVector3 ReadCompressedVectorExtraData<T>::Reader::Get(const CloudCursor& cursor) const {
    return Load(GetAddress(), cursor);
}

template <class T>
WriteCompressedVectorExtraData<T>::Writer::Writer(const WriteCompressedVectorExtraData&, GCloud& cloud)
    : StoredValue(General::GetFactoryTypeId<T>(), cloud) {}
template <class T>
GVector3 WriteCompressedVectorExtraData<T>::Writer::Vector::GetValue() const {
    return Load(m_Value, *m_Cursor);
}
template <class T>
auto WriteCompressedVectorExtraData<T>::Writer::Vector::operator=(const GVector3& world) const -> const Vector& {
    static_cast<CompressedVector32Bits*>(m_Value)->VectorSet((m_Cursor->GetInverseMatrix() * world).Normalized());
    return *this;
}

template struct ReadCompressedVectorExtraData<ExtraData::CloudNormalExtraData>;
template struct WriteCompressedVectorExtraData<ExtraData::CloudNormalExtraData>;

}  // namespace kyl::Data::Cloud::Component
