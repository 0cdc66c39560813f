#include "kyl/io/surface/ply/RecordReader_internal.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "kyl/platform/TextNumbers.h"

namespace kyl::LoaderPLY {

namespace {

template <class T>
T Value(const std::byte* bytes, bool isReversed) {
    std::byte ordered[sizeof(T)];
    std::memcpy(ordered, bytes, sizeof(T));
    if (isReversed) std::reverse(ordered, ordered + sizeof(T));
    T value;
    std::memcpy(&value, ordered, sizeof value);
    return value;
}

constexpr std::size_t Size(DataType type) {
    constexpr std::size_t sizes[] = {1, 2, 4, 4, 8};
    return sizes[int(type)];
}

inline double Number(const std::byte* bytes, DataType type, bool isUnsigned, bool isReversed) {
    switch (type) {
        case DataType::Byte:
            return isUnsigned ? double(std::uint8_t(*bytes)) : double(std::int8_t(*bytes));
        case DataType::Short:
            return isUnsigned ? double(Value<std::uint16_t>(bytes, isReversed))
                              : double(Value<std::int16_t>(bytes, isReversed));
        case DataType::Int:
            return isUnsigned ? double(Value<std::uint32_t>(bytes, isReversed))
                              : double(Value<std::int32_t>(bytes, isReversed));
        case DataType::Float:
            return double(Value<float>(bytes, isReversed));
        default:
            return Value<double>(bytes, isReversed);
    }
}

// Counts and indices have no sign, whatever the file says. What doesn't fit becomes an index that no vertex has.
std::uint32_t ToIndex(double value) {
    return value > -1.0 && value < 4294967296.0 ? std::uint32_t(std::max(value, 0.0)) : ~std::uint32_t(0);
}

bool IsColour(PropertyType p) {
    return (p >= PropertyType::Red && p <= PropertyType::Alpha) ||
           (p >= PropertyType::DiffuseRed && p <= PropertyType::DiffuseBlue);
}

// Real numbers go from 0 to 1.
double ToByte(double colour, DataType type) {
    const double value = type == DataType::Float || type == DataType::Double ? colour * 255.0 : colour;
    return value > 0.0 ? std::floor(std::min(value, 255.0)) : 0.0;
}

}  // namespace

bool Record::ReadText(FileBytes& file, const PLYElement& element) {
    std::string_view line;
    if (!file.TakeLine(line) || line.empty()) return false;
    General::TextScanner words(line);
    for (const PLYElmtProperty& property : element.Properties) {
        double number = 1.0;
        if (property.IsList && !words.Take(number)) break;
        for (std::uint32_t i = ToIndex(number); i > 0 && words.Take(number); --i) Store(property, number);
    }
    return true;
}

bool Record::ReadBinary(FileBytes& file, FileFormat format, const PLYElement& element) {
    const bool isReversed = format == FileFormat::BigEndian;
    for (const PLYElmtProperty& property : element.Properties) {
        if (property.Type == DataType::Unknown) return false;
        const std::size_t size = Size(property.Type);
        if (property.Property <= PropertyType::NormalZ && !property.IsList) {  // most of a vertex
            const std::byte* const bytes = file.Take(size);
            if (!bytes) return false;
            (*this)[property.Property] = Number(bytes, property.Type, property.IsUnsigned, isReversed);
            continue;
        }
        const bool isIndex = property.Property == PropertyType::VertexIndex;
        std::uint32_t count = 1;
        if (property.IsList) {
            if (property.CountType == DataType::Unknown) return false;
            const std::byte* const bytes = file.Take(Size(property.CountType));
            if (!bytes) return false;
            count = property.CountType == DataType::Byte ? std::uint32_t(*bytes)
                                                         : ToIndex(Number(bytes, property.CountType, true, isReversed));
        }
        if (isIndex && property.Type == DataType::Int && count <= 255) {  // as nearly all faces are
            const std::byte* const bytes = file.Take(4 * count);
            if (!bytes) return false;
            for (std::uint32_t i = 0; i < count; ++i)
                Indices.push_back(Value<std::uint32_t>(bytes + 4 * i, isReversed));
            continue;
        }
        for (; count > 0; --count) {
            const std::byte* const bytes = file.Take(size);
            if (!bytes) return false;
            Store(property, Number(bytes, property.Type, property.IsUnsigned || isIndex, isReversed));
        }
    }
    return true;
}

inline void Record::Store(const PLYElmtProperty& property, double number) {
    if (property.Property == PropertyType::VertexIndex) {
        Indices.push_back(ToIndex(number));
    } else {
        Values[std::size_t(property.Property)] = IsColour(property.Property) ? ToByte(number, property.Type) : number;
    }
}

}  // namespace kyl::LoaderPLY
