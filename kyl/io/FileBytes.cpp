/*
 * Hands out a file line by line from a buffer, in which m_Next to m_End are the bytes read but not
 * yet taken. When they don't suffice, Fill moves them to the front and reads on behind them. A
 * line is a view into the buffer, so it holds only until the next Fill.
 */
#include "kyl/io/FileBytes_internal.h"

#include <cstring>

#include "kyl/io/FilePieces_internal.h"

namespace kyl::IO {

namespace {

std::size_t BufferSize(const FileContainer& file) {
    constexpr std::int64_t Most = 256 << 10;
    const std::int64_t size = file.GetFileSize();
    // The extra byte lets a last line without an end ask for one byte beyond the file without
    // making the buffer grow.
    return std::size_t(size > 0 && size < Most ? size + 1 : Most);  // pipes have no size
}

}  // namespace

FileBytes::FileBytes(const FilePath& path, std::int64_t start)
    : m_File(path, EFileOpenMode::BinaryRead), m_Buffer(BufferSize(m_File)), m_Next(m_Buffer.data()), m_End(m_Next) {
    if (m_File.IsOpen() && start != 0) m_File.SetPosition(FileContainer::Origin::Start, start);
}

bool FileBytes::Fill(std::size_t count) {
    const auto left = std::size_t(m_End - m_Next);
    std::memmove(m_Buffer.data(), m_Next, left);
    if (m_Buffer.size() < count) m_Buffer.resize(2 * count);
    m_Next = m_Buffer.data();
    m_End = m_Next + left + m_File.Read(m_Buffer.data() + left, m_Buffer.size() - left, 1);
    return std::size_t(m_End - m_Next) >= count;
}

bool FileBytes::TakeLine(std::string_view& line) {
    if (m_LineEnd == 0 && LookAhead(1)) {
        const TextStart start({reinterpret_cast<const char*>(m_Next), std::size_t(m_End - m_Next)});
        if (GetPosition() == 0) m_Next += start.MarkSize;
        m_LineEnd = start.LineEnd;
    }
    std::size_t length = 0;
    const void* end = nullptr;
    do {
        const auto all = std::size_t(m_End - m_Next);
        end = std::memchr(m_Next + length, m_LineEnd, all - length);
        // The next search starts behind the bytes already searched.
        length = end ? std::size_t(static_cast<const std::byte*>(end) - m_Next) : all;
    } while (!end && Fill(length + 1));
    if (!end && length == 0) return false;

    line = {reinterpret_cast<const char*>(m_Next), length};
    if (line.ends_with('\r')) line.remove_suffix(1);
    m_Next += length + (end ? 1 : 0);
    return true;
}

}  // namespace kyl::IO
