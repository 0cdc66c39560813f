/*
 * Writes texts to a temporary folder, reads them back line by line and compares the lines with
 * those expected. Small texts go through both FilePieces and FileBytes, which have to agree on
 * line ends and the byte order mark. A large one goes through FilePieces alone, to cross the
 * borders of pieces and buffers.
 */
#include "kyl/io/FilePieces_internal.h"

#include <gtest/gtest.h>

#include <string>

#include "kyl/io/FileBytes_internal.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO {
namespace {

using Lines = std::vector<std::string>;

Lines ReadInPieces(const std::string& path, std::uint64_t needed = ~std::uint64_t(0)) {
    FilePieces file(path, 0, needed);
    Lines lines;
    while (file.NextLines()) {
        // Pieces are parsed at the same time, so each fills its own list; joining these by index
        // restores the order of the file.
        std::vector<Lines> found(file.GetCount());
        file.ForEach([&](std::size_t i, std::string_view text) {
            for (std::string_view line; file.TakeLine(text, line);) found[i].emplace_back(line);
        });
        for (const Lines& some : found) lines.insert(lines.end(), some.begin(), some.end());
    }
    return lines;
}

Lines ReadByBytes(const std::string& path) {
    FileBytes file(path);
    Lines lines;
    for (std::string_view line; file.TakeLine(line);) lines.emplace_back(line);
    return lines;
}

TEST(FilePieces, LineEndsOfAllSystems) {
    const Testing::TempFolder folder;
    const std::string path = folder / "text";
    const std::pair<std::string, Lines> cases[] = {
        {"", {}},
        {"a", {"a"}},
        {"a\n\nb\n", {"a", "", "b"}},
        {"a\r\n\r\nb", {"a", "", "b"}},
        {"a\r\rb\r", {"a", "", "b"}},
        {"a\rb\n\1c\r", {"a", "b\n\1c"}},  // as in binary data behind a header
        {"a\rb\nc\n", {"a\rb", "c"}},
        {"\xEF\xBB\xBF"
         "a\nb",
         {"a", "b"}},
    };
    for (const auto& [text, lines] : cases) {
        Testing::WriteText(path, text);
        EXPECT_EQ(ReadInPieces(path), lines) << text;
        EXPECT_EQ(ReadByBytes(path), lines) << text;
    }
}

// More than is read at once, with a line that is longer than a piece.
TEST(FilePieces, LargeFilesComeWholeAndInOrder) {
    const Testing::TempFolder folder;
    Lines lines;
    std::string text;
    for (std::size_t i = 0; text.size() < 20'000'000; ++i) {
        lines.push_back(std::to_string(i) + std::string(i == 5000 ? 9'000'000 : i * 7919 % 1500, '.'));
        text += lines.back() + "\n";
    }
    Testing::WriteText(folder / "text", text);
    EXPECT_TRUE(ReadInPieces(folder / "text") == lines);
    // Here the buffer begins with 16 KiB, and the same line makes it double ten times.
    EXPECT_TRUE(ReadInPieces(folder / "text", 1) == lines);  // although more is needed than was told
}

}  // namespace
}  // namespace kyl::IO
