// What can be done with a mesh extra datum whose class isn't known: copy it, mix it, write it, read it.
#pragma once

#include <new>
#include <span>
#include <tuple>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/ISerializeBase.h"

namespace kyl::Data::ExtraData::Details {

// The data given must be of the policy's own class. Safe from any thread.
class IMeshExtraDataPolicy {
public:
    virtual ~IMeshExtraDataPolicy() = default;
    virtual MeshExtraDataBase* Copy(const MeshExtraDataBase& data) const = 0;  // for the caller; null without memory
    // Gives a datum what lies between several, which may include it: the mean of the fields that its class lists as
    // Mixed, by shares that add up to 1.
    virtual void Mix(MeshExtraDataBase& data, std::span<const MeshExtraDataBase* const> of,
                     std::span<const double> shares) const = 0;
    virtual bool IsSerializable() const = 0;  // else the next two do nothing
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
    void Mix([[maybe_unused]] MeshExtraDataBase& data, [[maybe_unused]] std::span<const MeshExtraDataBase* const> of,
             [[maybe_unused]] std::span<const double> shares) const override {
        const auto mixField = [&](auto field) {
            auto sum = static_cast<const T&>(*of[0]).*field * shares[0];
            for (std::size_t i = 1; i < of.size(); ++i) sum = sum + static_cast<const T&>(*of[i]).*field * shares[i];
            static_cast<T&>(data).*field = sum;
        };
        if constexpr (requires { T::Mixed; }) std::apply([&](auto... field) { (mixField(field), ...); }, T::Mixed);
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
