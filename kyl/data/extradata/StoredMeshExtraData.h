// Base of the mesh classes that go into files as a few fields, one after the other as they lie in memory:
//
//     class Weight : public StoredMeshExtraData<Weight> {
//     public:
//         static std::string GetStaticType() { return "Weight"; }
//         float Value = 0.0f;
//         static constexpr std::tuple Stored{&Weight::Value};
//         static constexpr std::tuple Mixed = Stored;
//     };
//
// Mixed lists measured quantities: a new vertex on an edge gets the mean of both ends. All other data it copies from
// the nearer one.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <tuple>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/ISerializeBase.h"

namespace kyl::Data::ExtraData {

template <class Byte>
struct StoredField {
    static constexpr std::size_t MaxSize = 128;

    template <class Field>
    StoredField(Field& field) : Bytes(reinterpret_cast<Byte*>(&field)), Size(sizeof field) {
        static_assert(sizeof field <= MaxSize);
    }
    Byte* Bytes;
    std::size_t Size;
};

// These stop at the first field that fails. One that can't be read whole keeps its value.
ISerializeBase::ExitCodeWrite WriteFields(IO::ReadWrite& stream,
                                          std::initializer_list<StoredField<const std::byte>> fields);
ISerializeBase::ExitCodeRead ReadFields(IO::ReadWrite& stream, std::initializer_list<StoredField<std::byte>> fields);

template <class T>
class StoredMeshExtraData : public MeshExtraData<T> {
public:
    ISerializeBase::ExitCodeWrite BinaryWrite(IO::ReadWrite& stream) const {
        const T& self = static_cast<const T&>(*this);
        return std::apply([&](auto... field) { return WriteFields(stream, {self.*field...}); }, T::Stored);
    }
    ISerializeBase::ExitCodeRead BinaryRead(IO::ReadWrite& stream) {
        T& self = static_cast<T&>(*this);
        return std::apply([&](auto... field) { return ReadFields(stream, {self.*field...}); }, T::Stored);
    }
};

}  // namespace kyl::Data::ExtraData
