// A part of a file in memory, which moves along as it is read: bytes and lines are handed out without a copy.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "kyl/platform/File.h"

namespace kyl::IO {

class FileBytes {
public:
    explicit FileBytes(const FilePath& path, std::int64_t start = 0);
    bool IsOpen() const { return m_File.IsOpen(); }
    bool HasErrors() const { return m_File.HasErrors(); }  // then the end may have come early

    const std::byte* Take(std::size_t count) {  // null when the file ends before
        if (std::size_t(m_End - m_Next) < count && !Fill(count)) return nullptr;
        return std::exchange(m_Next, m_Next + count);
    }
    const std::byte* LookAhead(std::size_t count) {  // at what Take would give
        return std::size_t(m_End - m_Next) >= count || Fill(count) ? m_Next : nullptr;
    }
    // Without its end; false at the end of the file. The line is good until the next call. A byte order mark is no part
    // of the first one.
    bool TakeLine(std::string_view& line);
    std::int64_t GetPosition() const { return m_File.GetPosition() - (m_End - m_Next); }
    std::int64_t GetFileSize() const { return m_File.GetFileSize(); }

private:
    bool Fill(std::size_t count);  // false when the file doesn't hold so much

    FileContainer m_File;
    std::vector<std::byte> m_Buffer;
    const std::byte *m_Next = nullptr, *m_End = nullptr;
    char m_LineEnd = 0;  // 0: not known yet
};

}  // namespace kyl::IO
