// What all readers of STL files share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string_view>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/platform/File.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::IO {

struct StlFacet {
    Math::Algebra::GPointSimple Normal, Vertex[3];
};

// Binary files: 80 free bytes, the number of triangles, and for each a facet and two bytes without a meaning.
class BinaryStlReader {
public:
    static constexpr std::size_t HeaderSize = 84, RecordSize = 50;
    static constexpr std::size_t BlockCount = 1000;

    explicit BinaryStlReader(FileContainer& file);  // which stands at its start

    bool HasHeader() const { return m_HasHeader; }
    std::uint32_t GetCount() const { return m_Count; }  // as the file says
    // Whether a text stands where the count should be. As a number, that would be more than 150 million.
    bool HasTextForCount() const;
    // Reads the next facets, at most BlockCount, and tells how many. 0 at the end of the file: it may hold more or
    // fewer than it says.
    std::size_t ReadBlock() { return m_HasHeader ? m_File.Read(m_Block.get(), BlockCount, RecordSize) : 0; }
    StlFacet GetFacet(std::size_t i) const {  // of the block
        static_assert(sizeof(StlFacet) == 48);
        StlFacet facet;
        std::memcpy(&facet, m_Block.get() + i * RecordSize, sizeof facet);
        return facet;
    }

private:
    FileContainer& m_File;
    bool m_HasHeader = false;
    std::uint32_t m_Count = 0;
    std::unique_ptr<std::byte[]> m_Block;
};

// ---- Text files

enum class StlKind { Missing, Ascii, Binary, Damaged };
// A text file is one that has three vertices in a row. Missing: it can't be opened; damaged: it has a line that begins
// as a vertex and isn't one, or ends among its first three.
StlKind FindStlKind(const FilePath& path);

// The lines of a text file, whichever way they end; pieces of them where they are longer than MostCharacters.
class TextLines {
public:
    static constexpr std::size_t MostCharacters = 255;

    explicit TextLines(FileContainer& file) : m_File(&file) {}
    explicit TextLines(std::string_view text);  // which begins a line
    bool Next();                                // false at the end
    bool NextFilled() {                         // leaves out lines that are empty
        while (Next())
            if (!m_Line.empty()) return true;
        return false;
    }
    std::string_view Get() const { return m_Line; }  // without its end; good until the next call
    // Of the next line. The file itself is read ahead.
    std::int64_t GetPosition() const { return m_File->GetPosition() - std::int64_t(m_Left.size()); }

private:
    bool Fill();

    FileContainer* m_File = nullptr;
    std::unique_ptr<char[]> m_Buffer;
    std::string_view m_Left, m_Line;
};

inline bool IsWord(std::string_view word, std::string_view lowerCase) {  // of letters, in any spelling
    return std::ranges::equal(word, lowerCase, [](char c, char lower) { return (c | 0x20) == lower; });
}
inline bool IsVertexWord(std::string_view word) { return word == "vertex" || word == "VERTEX"; }

template <class Point>
bool TakePoint(General::TextScanner& line, Point& p) {  // false, and p stays, when a number is missing
    double x, y, z;
    if (!line.Take(x) || !line.Take(y) || !line.Take(z)) return false;
    p = Point(x, y, z);
    return true;
}

}  // namespace kyl::IO
