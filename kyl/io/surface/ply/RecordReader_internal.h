// The records of PLY files, one after the other: each property's value goes into the slot of its name.
#pragma once

#include <array>
#include <vector>

#include "kyl/io/FileBytes_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"

namespace kyl::LoaderPLY {

using IO::FileBytes;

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
