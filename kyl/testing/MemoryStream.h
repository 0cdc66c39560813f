// A binary stream over bytes in memory, for tests of what is stored and of damaged files.
//
//     MemoryStream stream;
//     box.SaveBin(stream);
//     MemoryStream damaged(stream.Bytes.substr(0, 20));
//     EXPECT_EQ(box.ReadBin(damaged), 1);
#pragma once

#include <string>
#include <utility>

#include "kyl/platform/Stream.h"

namespace kyl::Testing {

class MemoryStream : public IO::ReadWrite {
public:
    explicit MemoryStream(std::string bytes = {})
        : ReadWrite(this, ReadBytes, WriteBytes, TellPosition, MoveTo), Bytes(std::move(bytes)) {}

    std::string Bytes;
    std::size_t Position = 0;  // of the next byte read or written

private:
    static MemoryStream& Of(ReadWrite& stream) { return *static_cast<MemoryStream*>(stream.GetContext()); }
    static std::size_t ReadBytes(ReadWrite& stream, void* data, std::size_t size) {
        MemoryStream& s = Of(stream);
        if (s.Position > s.Bytes.size()) return 0;
        const std::size_t done = s.Bytes.copy(static_cast<char*>(data), size, s.Position);
        s.Position += done;
        return done;
    }
    static std::size_t WriteBytes(ReadWrite& stream, const void* data, std::size_t size) {
        MemoryStream& s = Of(stream);
        if (s.Position > s.Bytes.size()) s.Bytes.resize(s.Position);
        s.Bytes.replace(s.Position, size, static_cast<const char*>(data), size);
        s.Position += size;
        return size;
    }
    static int TellPosition(ReadWrite& stream, std::int64_t& position) {
        position = std::int64_t(Of(stream).Position);
        return 0;
    }
    static int MoveTo(ReadWrite& stream, std::int64_t position) {
        Of(stream).Position = std::size_t(position);
        return 0;
    }
};

}  // namespace kyl::Testing
