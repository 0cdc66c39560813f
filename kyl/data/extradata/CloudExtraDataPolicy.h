// What can be done with the values of a cloud's extra data when their type isn't known: build, copy, compare, move and
// store them, and convert them to numbers.
//
// A value pointer is the address of one stored value of the policy's own type. A table is the TableCluster that holds
// them, with elements of GetTypeSize bytes. Nothing is checked. Safe from any thread.
#pragma once

#include <cstdint>
#include <string>

#include "kyl/data/ISerializeBase.h"
#include "kyl/Fwd.h"

namespace kyl::Collection {
class TableCluster;
}
namespace kyl::Data::Cloud {
struct CloudCursorInfo;
}

namespace kyl::Data::ExtraData {

// Tags of numbers that extra data turn into, as in NamedType<unsigned, ExtraDataToIndex>.
struct ExtraDataToIndex;  // the number of a class or group
struct ExtraDataToColor;  // 0x00BBGGRR

namespace Details {

// What tells one type of values from another.
struct CloudValueType {
    // Builds, copies or destroys a value in its place, which it returns.
    using ElementFunction = void* (*)(void* place, const void* value);

    const std::string& (*GetLabel)();
    std::uint16_t Size;
    bool IsExtended;
    bool IsObject;
    ElementFunction Build, Copy, Assign, Destroy;
    void (*Transform)(void* value, const Math::Algebra::Matrix3x4& matrix);
    bool (*IsEqual)(const void* a, const void* b);
};

class ICloudExtraDataPolicy {
public:
    using TableCluster = Collection::TableCluster;

    explicit ICloudExtraDataPolicy(const CloudValueType& type) : m_Type(type) {}
    virtual ~ICloudExtraDataPolicy() = default;

    const std::string& GetStaticType() const { return m_Type.GetLabel(); }  // the label of the type in files
    std::uint16_t GetTypeSize() const { return m_Type.Size; }               // bytes of a value
    // Clouds that lack the type get default values when they are joined with one that has it.
    bool ShouldExtendExtraData() const { return m_Type.IsExtended; }
    // Whether values are objects, so that each one needs the calls below. Others may be copied and dropped as bytes.
    bool ManageData() const { return m_Type.IsObject; }

    // Whether values are stored one by one, by the next two. Else the bytes of their table are stored, and these do
    // nothing.
    bool IsSerializedByValue() const { return m_Type.IsObject; }
    ISerializeBase::ExitCodeWrite BinaryWrite(const void* value, IO::ReadWrite& stream) const;
    ISerializeBase::ExitCodeRead BinaryRead(void* value, IO::ReadWrite& stream) const;

    void Transform(void* value, const Math::Algebra::Matrix3x4& matrix) const { m_Type.Transform(value, matrix); }
    bool IsEqual(const void* a, const void* b) const { return m_Type.IsEqual(a, b); }

    // These return the address of the element. "Construct" builds a value where there is none.
    void* SetElement(TableCluster& table, std::uint32_t i, const void* value) const;
    void* AddElement(TableCluster& table, const void* value) const;
    void* NewElement(TableCluster& table) const;  // appends the default value
    void* ConstructElement(TableCluster& table, std::uint32_t i) const;
    void* ConstructElement(TableCluster& table, std::uint32_t i, const void* value) const;
    void ConstructAllObjects(TableCluster& table) const;
    void DestructAllObjects(TableCluster& table) const;
    void DestructElement(TableCluster& table, std::uint32_t i) const;

private:
    const CloudValueType& m_Type;
};

// Reads and writes the same values as V: their own type, float, double, or one of the named numbers above. Directions
// and places are in world coordinates: the cursor knows the frame in which they are stored.
template <class V>
class ICloudExtraDataConversionPolicy : public ICloudExtraDataPolicy {
public:
    using ICloudExtraDataPolicy::ICloudExtraDataPolicy;
    virtual V GetValue(const void* stored, const Cloud::CloudCursorInfo& cursor) const = 0;
    virtual void SetValue(void* stored, const V& value, const Cloud::CloudCursorInfo& cursor) const = 0;
};

}  // namespace Details
}  // namespace kyl::Data::ExtraData
