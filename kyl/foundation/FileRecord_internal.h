// Plain values as they lie in memory, like those of Record.h, for the formats whose callers expect the other exception:
// every call throws EFileError::E_PrematureEOF when the stream doesn't give or take all of its bytes.
#pragma once

#include <type_traits>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Stream.h"

namespace kyl::FileRecord {

template <class T>
void Write(IO::ReadWrite& stream, const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    if (stream.WriteNext(&value, sizeof value) != 0) throw Exception::EFileError::E_PrematureEOF();
}

template <class T>
T Read(IO::ReadWrite& stream) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    if (stream.ReadNext(&value, sizeof value) != 0) throw Exception::EFileError::E_PrematureEOF();
    return value;
}

}  // namespace kyl::FileRecord
