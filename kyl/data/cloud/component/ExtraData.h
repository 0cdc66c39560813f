// Extra data of points, to read and to write.
//
// What is read must be there in every subset (GCloud::IsExtraDataDefinedOnAllPoints). What is written gets default
// values first where it is missing.
#pragma once

#include "kyl/data/cloud/CloudCursor.h"
#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/primitive/ColorValue.h"

namespace kyl::Data::ExtraData {
class CloudNormalExtraData;
namespace Details {
template <class V>
class ICloudExtraDataConversionPolicy;
}
}  // namespace kyl::Data::ExtraData

namespace kyl::Data::Cloud::Component {

// The value of one type under a cursor.
class StoredValue {
public:
    StoredValue(int typeId, const GCloud&) : m_TypeId(typeId) {}
    StoredValue(int typeId, GCloud& cloud);  // for writing: makes sure of the values, and unshares them

    void Start(const CloudCursor& cursor) {
        if (m_TypeId != -1) m_Value = cursor.GetExtraDataIterator(m_TypeId, cursor.GetPosition());
    }
    void Advance(std::uint64_t step) { m_Value += step; }
    void* GetAddress() const { return m_Value.GetElm(); }  // null without one
    int GetTypeId() const { return m_TypeId; }

private:
    int m_TypeId;
    Collection::TableCluster::Iterator m_Value;
};

// The stored values of an extra data class T, such as CloudInspectionExtraData: a const T::Value&.
template <class T>
struct ReadExtraData {
    static constexpr bool Writes = false;
    class Reader : public StoredValue {
    public:
        Reader(const ReadExtraData&, const GCloud& cloud) : StoredValue(General::GetFactoryTypeId<T>(), cloud) {}
        const typename T::Value& Get(const CloudCursor&) const {
            return *static_cast<const typename T::Value*>(GetAddress());
        }
    };
    template <int IsConst>
    using Access = Reader;
};

// The same to write to: a T::Value&.
template <class T, int IsConst = 0>
struct WriteExtraData {
    static constexpr bool Writes = true;
    class Writer : public StoredValue {
    public:
        Writer(const WriteExtraData&, GCloud& cloud) : StoredValue(General::GetFactoryTypeId<T>(), cloud) {}
        typename T::Value& Get(const CloudCursor&) const { return *static_cast<typename T::Value*>(GetAddress()); }
    };
    template <int>
    using Access = Writer;
};

// Any type of extra data as a number: V is float or double. Directions come out in world coordinates. The type must
// have a conversion policy for V.
template <class V>
struct ReadExtraDataPID {
    static constexpr bool Writes = false;
    int TypeId;

    class Reader : public StoredValue {
    public:
        Reader(const ReadExtraDataPID& tag, const GCloud& cloud);
        V Get(const CloudCursor& cursor) const;

    private:
        const ExtraData::Details::ICloudExtraDataConversionPolicy<V>* m_Policy;
    };
    template <int IsConst>
    using Access = Reader;
};

//     for (auto&& value : CloudRange(cloud, Component::WriteExtraDataPID<float>{typeId})) value = 2.0f * value;
template <class V, int IsConst = 0>
struct WriteExtraDataPID {
    static constexpr bool Writes = true;
    int TypeId;

    class Writer : public StoredValue {
    public:
        Writer(const WriteExtraDataPID& tag, GCloud& cloud);

        class Value {
        public:
            Value(const Writer& writer, const CloudCursor& cursor) : m_Writer(&writer), m_Cursor(&cursor) {}
            operator V() const;
            const Value& operator=(const V& value) const;

        private:
            const Writer* m_Writer;
            const CloudCursor* m_Cursor;
        };
        Value Get(const CloudCursor& cursor) const { return {*this, cursor}; }

    private:
        const ExtraData::Details::ICloudExtraDataConversionPolicy<V>* m_Policy;
    };
    template <int>
    using Access = Writer;
};

extern template struct ReadExtraDataPID<float>;
extern template struct ReadExtraDataPID<double>;
extern template struct WriteExtraDataPID<float>;
extern template struct WriteExtraDataPID<double>;

// The colour or value of the point, whatever the value type of the cloud; in one without any, ColorValue::NoValue.
struct ReadUntypedColor {
    static constexpr bool Writes = false;
    class Reader : public StoredValue {
    public:
        Reader(const ReadUntypedColor&, const GCloud& cloud);
        const Primitive::ColorValue& Get(const CloudCursor&) const {
            const void* const value = GetAddress();
            return value ? *static_cast<const Primitive::ColorValue*>(value) : None;
        }

    private:
        static constexpr Primitive::ColorValue None{std::bit_cast<std::uint32_t>(Primitive::ColorValue::NoValue)};
    };
    template <int IsConst>
    using Access = Reader;
};
// A cloud of type 0 becomes one of RgbColor first, all grey. After writing values, call GCloud::UpdateGradientRange.
struct WriteUntypedColor {
    static constexpr bool Writes = true;
    class Writer : public StoredValue {
    public:
        Writer(const WriteUntypedColor&, GCloud& cloud);
        Primitive::ColorValue& Get(const CloudCursor&) const {
            return *static_cast<Primitive::ColorValue*>(GetAddress());
        }
    };
    template <int IsConst>
    using Access = Writer;
};

// Unit vectors that are stored compressed, in world coordinates; null for none, also in subsets without the type.
template <class T>
struct ReadCompressedVectorExtraData {
    static constexpr bool Writes = false;
    class Reader : public StoredValue {
    public:
        Reader(const ReadCompressedVectorExtraData&, const GCloud& cloud);
        Math::Algebra::GVector3 Get(const CloudCursor& cursor) const;
    };
    template <int IsConst>
    using Access = Reader;
};

//     for (auto&& normal : CloudRange(cloud, Component::WriteNormal)) normal = -normal.GetValue();
template <class T>
struct WriteCompressedVectorExtraData {
    static constexpr bool Writes = true;
    class Writer : public StoredValue {
    public:
        Writer(const WriteCompressedVectorExtraData&, GCloud& cloud);

        class Vector {
        public:
            Vector(void* value, const CloudCursor& cursor) : m_Value(value), m_Cursor(&cursor) {}
            Math::Algebra::GVector3 GetValue() const;
            const Vector& operator=(const Math::Algebra::GVector3& world) const;

        private:
            void* m_Value;
            const CloudCursor* m_Cursor;
        };
        Vector Get(const CloudCursor& cursor) const { return {GetAddress(), cursor}; }
    };
    template <int IsConst>
    using Access = Writer;
};

extern template struct ReadCompressedVectorExtraData<ExtraData::CloudNormalExtraData>;
extern template struct WriteCompressedVectorExtraData<ExtraData::CloudNormalExtraData>;

inline constexpr ReadCompressedVectorExtraData<ExtraData::CloudNormalExtraData> ReadNormal;
inline constexpr WriteCompressedVectorExtraData<ExtraData::CloudNormalExtraData> WriteNormal;

}  // namespace kyl::Data::Cloud::Component
