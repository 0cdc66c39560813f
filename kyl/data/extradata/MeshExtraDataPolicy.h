// What can be done with a mesh extra datum whose class isn't known: copy it, write it, read it.
#pragma once

#include <new>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/ISerializeBase.h"

namespace kyl::Data::ExtraData::Details {

// The data given must be of the policy's own class. Safe from any thread.
class IMeshExtraDataPolicy {
public:
    virtual ~IMeshExtraDataPolicy() = default;
    virtual MeshExtraDataBase* Copy(const MeshExtraDataBase& data) const = 0;  // for the caller; null without memory
    virtual bool IsSerializable() const = 0;                                   // else the next two do nothing
    virtual ISerializeBase::ExitCodeWrite BinaryWrite(const MeshExtraDataBase& data, IO::ReadWrite& stream) const = 0;
    virtual ISerializeBase::ExitCodeRead BinaryRead(MeshExtraDataBase& data, IO::ReadWrite& stream) const = 0;
};

// The classes that go into files are those with BinaryWrite(stream) and BinaryRead(stream).
template <class T>
class MeshExtraDataPolicy : public IMeshExtraDataPolicy {
    static constexpr bool Serializable = requires(T data, IO::ReadWrite& stream) {
        data.BinaryWrite(stream);
        data.BinaryRead(stream);
    };

public:
    MeshExtraDataBase* Copy(const MeshExtraDataBase& data) const override {
        return new (std::nothrow) T(static_cast<const T&>(data));
    }
    bool IsSerializable() const override { return Serializable; }
    ISerializeBase::ExitCodeWrite BinaryWrite([[maybe_unused]] const MeshExtraDataBase& data,
                                              [[maybe_unused]] IO::ReadWrite& stream) const override {
        if constexpr (Serializable) return static_cast<const T&>(data).BinaryWrite(stream);
        return ISerializeBase::ExitCodeWrite::Success;
    }
    ISerializeBase::ExitCodeRead BinaryRead([[maybe_unused]] MeshExtraDataBase& data,
                                            [[maybe_unused]] IO::ReadWrite& stream) const override {
        if constexpr (Serializable) return static_cast<T&>(data).BinaryRead(stream);
        return ISerializeBase::ExitCodeRead::Success;
    }
};

}  // namespace kyl::Data::ExtraData::Details
