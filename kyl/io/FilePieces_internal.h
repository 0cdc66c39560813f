// A large file in pieces, which all cores parse at once while the next ones are read:
//
//     FilePieces file(path);
//     std::vector<Parsed> parsed(FilePieces::MostAtOnce);
//     while (file.NextLines()) {
//         file.ForEach([&](std::size_t i, std::string_view text) { parsed[i] = Parse(text); });
//         for (std::size_t i = 0; i < file.GetCount(); ++i) Take(parsed[i]);
//     }
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "kyl/platform/File.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::IO {

class FilePieces {
public:
    static constexpr std::size_t MostAtOnce = 32;

    // How much of a text can go without the rest, as the longest start of it; 0 when no start can.
    using FindCut = std::function<std::size_t(std::string_view text)>;
    static FindCut AfterRecords(std::size_t size) {
        return [size](std::string_view text) { return text.size() / size * size; };
    }

    // Who needs few bytes from the start on tells about how many, so that not much more is read.
    explicit FilePieces(const FilePath& path, std::int64_t start = 0, std::uint64_t needed = ~std::uint64_t(0));
    bool IsOpen() const { return m_File.IsOpen(); }
    std::int64_t GetFileSize() const { return m_File.GetFileSize(); }

    // Goes on to the next pieces, the last of which may end anywhere. False at the end of the file; throws E_FileError
    // when the device fails.
    bool Next(const FindCut& findCut);
    // For texts: pieces of whole lines, which TakeLine takes out of them one by one, without their ends.
    bool NextLines();
    std::string_view LookAtFirstLine();  // before the first NextLines
    bool TakeLine(std::string_view& text, std::string_view& line) const {
        if (text.empty()) return false;
        const std::size_t length = std::min(text.find(m_LineEnd), text.size());
        line = text.substr(0, length);
        if (line.ends_with('\r')) line.remove_suffix(1);
        text.remove_prefix(std::min(length + 1, text.size()));
        return true;
    }
    std::size_t GetCount() const { return m_Pieces.size(); }
    std::string_view Get(std::size_t i) const { return m_Pieces[i]; }
    // Calls parse(i, text) for each piece, once after each Next.
    void ForEach(const std::function<void(std::size_t, std::string_view)>& parse);
    std::int64_t GetPosition() const { return m_Position; }  // behind these pieces

private:
    void Read();  // behind what m_Next holds

    FilePath m_Path;
    FileContainer m_File;
    LargeArray<char> m_Present, m_Next;  // the bytes that are parsed, and those to come
    std::size_t m_Held = 0;              // bytes in m_Next
    bool m_IsAtEnd = false;
    std::vector<std::string_view> m_Pieces;
    std::int64_t m_Position;
    char m_LineEnd = 0;  // 0: not known yet
};

// How a text begins, as its first bytes tell.
struct TextStart {
    explicit TextStart(std::string_view bytes)
        : MarkSize(bytes.starts_with("\xEF\xBB\xBF") ? 3 : 0), LineEnd(FindLineEnd(bytes)) {}

    std::size_t MarkSize;  // of a byte order mark, which is no text
    char LineEnd;          // the last character of each line: old files have CR alone

private:
    // Binary data behind a header may hold LF, too: there the first line tells. In a text, a CR may just stand in it.
    static char FindLineEnd(std::string_view bytes) {
        const std::string_view atEnd = bytes.substr(std::min(bytes.find_first_of("\r\n"), bytes.size()));
        if (!atEnd.starts_with('\r')) return '\n';
        if (atEnd.find('\n') == atEnd.npos) return '\r';
        const auto isInNoText = [](char c) { return static_cast<unsigned char>(c) < '\t'; };
        return atEnd.find_first_not_of("\r\n") == 1 && std::ranges::any_of(atEnd, isInNoText) ? '\r' : '\n';
    }
};

}  // namespace kyl::IO
