/*
 * Reads both kinds of STL files in large pieces. BinaryStlReader takes the header at once and then
 * blocks of records; TextLines cuts lines out of a buffer that Fill tops up. FindStlKind runs
 * through the lines until it can tell the kind, before a reader is chosen.
 */
#include "kyl/io/surface/stl/StlReader_internal.h"

#include <algorithm>

#include "kyl/io/FilePieces_internal.h"

namespace kyl::IO {

BinaryStlReader::BinaryStlReader(FileContainer& file)
    : m_File(file), m_Block(std::make_unique<std::byte[]>(BlockCount * RecordSize)) {
    // Read as one item of 84 bytes, so a shorter file has no header and its count stays 0.
    m_HasHeader = file.Read(m_Block.get(), 1, HeaderSize) == 1;
    if (m_HasHeader) std::memcpy(&m_Count, m_Block.get() + HeaderSize - sizeof m_Count, sizeof m_Count);
}

bool BinaryStlReader::HasTextForCount() const {
    unsigned char bytes[sizeof m_Count];
    std::memcpy(bytes, &m_Count, sizeof bytes);
    return std::ranges::all_of(bytes, [](unsigned char c) { return c >= '\t' && c <= '~'; });
}

TextLines::TextLines(std::string_view text) : m_Left(text.substr(TextStart(text).MarkSize)) {}

bool TextLines::Next() {
    // Refills while a longest line and both characters of its end might not be there, so "\r\n"
    // isn't split and taken for two line ends.
    if (m_Left.size() < MostCharacters + 2 && !Fill() && m_Left.empty()) return false;
    const std::string_view longest = m_Left.substr(0, MostCharacters);
    std::size_t length = std::min(longest.find('\n'), longest.size());
    length = std::min(longest.substr(0, length).find('\r'), length);
    m_Line = m_Left.substr(0, length);
    m_Left.remove_prefix(length);
    if (m_Left.starts_with('\r')) {
        m_Left.remove_prefix(1);
        if (m_Left.starts_with('\n')) m_Left.remove_prefix(1);
    } else if (m_Left.starts_with('\n')) {
        m_Left.remove_prefix(1);
    }
    return true;
}

// False at the end of the file.
bool TextLines::Fill() {
    constexpr std::size_t BufferSize = 64 << 10;
    if (!m_File) return false;
    const bool isStart = !m_Buffer;
    if (isStart) m_Buffer = std::make_unique<char[]>(BufferSize);
    // The unread rest moves to the front, which spoils earlier views into the buffer.
    if (!m_Left.empty()) std::memmove(m_Buffer.get(), m_Left.data(), m_Left.size());
    const std::size_t added = m_File->Read(m_Buffer.get() + m_Left.size(), BufferSize - m_Left.size(), 1);
    m_Left = {m_Buffer.get(), m_Left.size() + added};
    if (isStart) m_Left.remove_prefix(TextStart(m_Left).MarkSize);
    return added != 0;
}

StlKind FindStlKind(const FilePath& path) {
    FileContainer file(path, EFileOpenMode::TextRead);
    if (!file.IsOpen()) return StlKind::Missing;
    TextLines lines(file);
    int vertices = 0;
    while (lines.Next()) {
        if (lines.Get().size() == TextLines::MostCharacters) return StlKind::Binary;
        General::TextScanner line(lines.Get());
        const std::string_view word = line.TakeWord();
        // Empty lines don't break a row of vertices; other words start the count again.
        if (word.empty()) continue;
        if (!IsWord(word, "vertex")) {
            vertices = 0;
            continue;
        }
        Math::Algebra::GPointDouble p;
        if (!TakePoint(line, p)) return StlKind::Damaged;
        if (++vertices == 3) return StlKind::Ascii;
    }
    // One or two vertices at the end are a facet broken off.
    return vertices == 0 ? StlKind::Binary : StlKind::Damaged;
}

}  // namespace kyl::IO
