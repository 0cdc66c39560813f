// What the records in native streams are made of: plain values as they lie in memory, and texts. Only the sources that
// read and write such records include this.
//
// Every call throws Exception::PrematureEOF when the stream doesn't give or take all of its bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Stream.h"

namespace kyl::Record {

using Versions = IO::ReadWrite::GlobalVersionStruct;

inline void Expect(int result) {  // of an operation of the stream
    if (result != 0) throw Exception::PrematureEOF();
}

template <class... T>
void Write(IO::ReadWrite& stream, const T&... values) {
    static_assert((std::is_trivially_copyable_v<T> && ...));
    (Expect(stream.WriteNext(&values, sizeof values)), ...);
}

template <class T>
T Read(IO::ReadWrite& stream) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value{};
    Expect(stream.ReadNext(&value, sizeof value));
    return value;
}

template <class... T>
void Read(IO::ReadWrite& stream, T&... values) {
    ((values = Read<T>(stream)), ...);
}

inline std::string ReadText(IO::ReadWrite& stream) {
    std::string text;
    Expect(stream.ReadString(text));
    return text;
}

inline void Skip(IO::ReadWrite& stream, std::uint64_t size) {
    char dropped[4096];
    for (std::uint64_t n = 0; size > 0; size -= n) {
        n = size < sizeof dropped ? size : sizeof dropped;
        Expect(stream.ReadNext(dropped, n));
    }
}

// Writes the version of a record that the stream wants, and returns it.
template <std::size_t N>
std::uint32_t WriteVersion(IO::ReadWrite& stream, const Versions (&versions)[N]) {
    const auto version = std::uint32_t(stream.GetLocalVersion(versions, N));
    Write(stream, version);
    return version;
}

}  // namespace kyl::Record
