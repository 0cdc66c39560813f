// The records of PLY files, one after the other: each property's value goes into the slot of its name.
#pragma once

#include <array>
#include <string_view>
#include <utility>
#include <vector>

#include "kyl/io/ply/PLYFileLoader.h"

namespace kyl::LoaderPLY {

// A part of a file in memory, which moves along as it is read.
class FileBytes {
public:
    FileBytes(const IO::FilePath& path, std::int64_t start);
    bool IsOpen() const { return m_File.IsOpen(); }

    const std::byte* Take(std::size_t count) {  // null when the file ends before
        if (std::size_t(m_End - m_Next) < count && !Fill(count)) return nullptr;
        return std::exchange(m_Next, m_Next + count);
    }
    // Without its end; false at the end of the file. The line is good until the next call.
    bool TakeLine(std::string_view& line);
    std::int64_t GetPosition() const { return m_File.GetPosition() - (m_End - m_Next); }

private:
    bool Fill(std::size_t count);  // false when the file doesn't hold so much

    IO::FileContainer m_File;
    std::vector<std::byte> m_Buffer;
    const std::byte *m_Next = nullptr, *m_End = nullptr;
};

struct Record {
    std::array<double, std::size_t(PropertyType::Other) + 1> Values{};  // colours and labels: from 0 to 255
    std::vector<std::uint32_t> Indices;

    double operator[](PropertyType property) const { return Values[std::size_t(property)]; }
    double& operator[](PropertyType property) { return Values[std::size_t(property)]; }

    // False at the end of the file, and for what can't be read. Numbers that are missing in a line of text stay as the
    // last record had them.
    bool Read(FileBytes& file, FileFormat format, const PLYElement& element) {
        Indices.clear();
        return format == FileFormat::Text ? ReadText(file, element) : ReadBinary(file, format, element);
    }

private:
    bool ReadText(FileBytes& file, const PLYElement& element);
    bool ReadBinary(FileBytes& file, FileFormat format, const PLYElement& element);
    void Store(const PLYElmtProperty& property, double number);
};

}  // namespace kyl::LoaderPLY
