// How cloud files of former versions tell the form of the values in a container.
#pragma once

#include <cstdint>

namespace kyl::Data::Cloud::Old {

// Codes without a name here were never written with a type that is still known.
enum class ExtraDataDataType : std::uint32_t {
    None = 0,
    Byte = 3,
    Short = 5,
    Index = 7,
    Double = 13,
    Color = 14,
    Intensity = 15,
    Inspection = 16,
    Direction = 17,  // three doubles
    Triple = 19,     // three floats
    Name = 20,
    Normal = 21,
    Last = Normal,
};

// Bytes of one value; 0 when the code means nothing.
std::uint16_t GetSizeObject(ExtraDataDataType type);

}  // namespace kyl::Data::Cloud::Old
