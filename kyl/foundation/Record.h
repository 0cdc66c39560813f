// The one reader and writer of records in binary streams: texts as the stream has them, all else as it lies in memory.
//
//     Write(stream, version, name, centre);
//     const auto count = ReadCount<std::int32_t>(stream, sizeof(GPointDouble));
//
// Every call throws when the stream doesn't give or take all of its bytes. There are two exceptions for that, and
// callers catch them by type: a plain stream throws PrematureEOF, and one seen as a FileStream E_PrematureEOF.
// ExitCodeOfFailedRead, in kyl/data/FailedRead_internal.h, turns either into an exit code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <utility>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Stream.h"

namespace kyl::Record {

using Versions = IO::ReadWrite::GlobalVersionStruct;
using Thrower = void (*)();

template <class E>
[[noreturn]] void Throw() {
    throw E();
}

// For the result of an operation on a stream, which is 0 on success.
inline void Expect(int result, Thrower onShort = Throw<Exception::PrematureEOF>) {
    if (result != 0) onShort();
}

// A borrowed stream, and what to throw when it runs short. Passed by value; converts from and to the stream.
class Stream {
public:
    Stream(IO::ReadWrite& bytes, Thrower onShort = Throw<Exception::PrematureEOF>)
        : m_Bytes(&bytes), m_OnShort(onShort) {}

    operator IO::ReadWrite&() const { return *m_Bytes; }
    IO::ReadWrite* operator->() const { return m_Bytes; }
    void Expect(int result) const { Record::Expect(result, m_OnShort); }

private:
    IO::ReadWrite* m_Bytes;
    Thrower m_OnShort;
};

struct FileStream : Stream {
    FileStream(IO::ReadWrite& bytes) : Stream(bytes, Throw<Exception::EFileError::E_PrematureEOF>) {}
};

template <class T>
constexpr bool IsText = std::is_same_v<T, std::string> || std::is_same_v<T, General::KylString>;

// ---- Writing

template <class T>
void Write(Stream stream, const T& value) {
    if constexpr (IsText<T>) {
        stream.Expect(stream->WriteString(value));
    } else {
        static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>);
        static_assert(!std::is_same_v<std::decay_t<T>, char*>, "a text is to be given as a std::string");
        stream.Expect(stream->WriteNext(&value, sizeof value));
    }
}

template <class... T>
void Write(Stream stream, const T&... values) {
    (Write(stream, values), ...);
}

// Writes the version of a record that the stream wants, and returns it.
template <std::size_t N>
std::uint32_t WriteVersion(Stream stream, const Versions (&versions)[N]) {
    const auto version = std::uint32_t(stream->GetLocalVersion(versions, N));
    Write(stream, version);
    return version;
}

// ---- Reading. A value that can't be read whole stays as it was.

template <class T>
void Read(Stream stream, T& value) {
    if constexpr (IsText<T>) {
        stream.Expect(stream->ReadString(value));
    } else {
        static_assert(std::is_trivially_copyable_v<T>);
        unsigned char bytes[sizeof value];
        stream.Expect(stream->ReadNext(bytes, sizeof bytes));
        if constexpr (std::is_same_v<T, bool>) bytes[0] = bytes[0] != 0;  // a damaged byte is no bool
        std::memcpy(static_cast<void*>(&value), bytes, sizeof bytes);
    }
}

template <class... T>
requires(sizeof...(T) > 1) void Read(Stream stream, T&... values) { (Read(stream, values), ...); }

template <class T>
T Read(Stream stream) {
    T value{};
    Read(stream, value);
    return value;
}

inline std::string ReadText(Stream stream) { return Read<std::string>(stream); }

// A stored count may be damaged. It counts as a short stream when it is negative, or when the stream is known to hold
// fewer items of at least that many bytes.
template <class Count>
std::make_unsigned_t<Count> CheckedCount(Stream stream, Count count, std::size_t itemSize) {
    stream.Expect(std::cmp_less(count, 0) || !stream->MayHold(std::uint64_t(count), itemSize));
    return std::make_unsigned_t<Count>(count);
}

template <class Count>
std::make_unsigned_t<Count> ReadCount(Stream stream, std::size_t itemSize) {
    return CheckedCount(stream, Read<Count>(stream), itemSize);
}

inline void Skip(Stream stream, std::uint64_t size) {
    char dropped[4096];
    for (std::uint64_t n = 0; size > 0; size -= n) {
        n = size < sizeof dropped ? size : sizeof dropped;
        stream.Expect(stream->ReadNext(dropped, n));
    }
}

}  // namespace kyl::Record
