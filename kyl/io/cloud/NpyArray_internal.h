// NumPy's file of one array, versions 1.0 and 2.0, for single-precision numbers: a magic word, the version, the length
// of the header, a Python dictionary that tells type, order and shape, and the values.
//
// All faults throw std::runtime_error.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "kyl/io/cloud/NpyElementTypeTable_internal.h"
#include "kyl/platform/File.h"

namespace kyl::IO::Cloud {

struct NpyHeader {
    NpyElementType Type = NpyElementTypeTable<float>;
    bool IsFortranOrder = false;  // column after column
    std::vector<std::uint32_t> Shape;
};

std::string ReadNpyHeader(FileContainer& file);  // its text; the values come next
NpyHeader ParseNpyHeaderDict(std::string_view text);
std::string WriteNpyHeaderDict(const NpyHeader& header);

struct NpyArray {
    NpyHeader Header;
    std::vector<float> Values;  // as many as the shape says
};

NpyArray ReadNpyArray(const FilePath& path);
void WriteNpyArray(const FilePath& path, const NpyArray& array);  // a failure leaves an older file as it was

}  // namespace kyl::IO::Cloud
