#include "kyl/io/surface/ply/RecordReader_internal.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/FilePieces_internal.h"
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

double ToValue(const PLYElmtProperty& property, double number) {
    return IsColour(property.Property) ? ToByte(number, property.Type) : number;
}

}  // namespace

bool Record::ReadText(std::string_view line, const PLYElement& element) {
    Indices.clear();
    if (line.empty()) return false;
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
    Indices.clear();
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
        Values[std::size_t(property.Property)] = ToValue(property, number);
    }
}

namespace {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

std::size_t SizeOf(const PLYElement& element) {
    std::size_t size = 0;
    for (const PLYElmtProperty& property : element.Properties) size += Size(property.Type);
    return size;
}

// What a piece of a file holds.
struct Parsed {
    std::size_t RecordCount = 0, Bytes = 0;
    bool IsOther = false;        // the next record is of another form
    bool IsBroken = false;       // it can't be read at all
    std::vector<double> Values;  // of all properties, record after record
    std::vector<std::uint32_t> ValueCounts;
    FaceList Faces;

    void Clear() {
        RecordCount = Bytes = 0;
        IsOther = IsBroken = false;
        Values.clear();
        ValueCounts.clear();
        Faces.Indices.clear();
        Faces.Ends.clear();
    }
};

// parse(line or record, parsed) reads one of them, unless it finds that the record is other or broken. Then
// take(parsed) gets the pieces in order.
template <class Parse, class Take>
void ParseRecords(const IO::FilePath& path, std::size_t recordSize, const PLYElement& element, Place& place,
                  const Parse& parse, const Take& take) {
    const bool isText = recordSize == 0;
    const auto next = [&](const IO::FilePieces& file, std::string_view& text, std::string_view& record) {
        if (isText) return file.TakeLine(text, record);
        if (text.size() < recordSize) return false;
        record = text.substr(0, recordSize);
        text.remove_prefix(recordSize);
        return true;
    };
    constexpr std::size_t UsualNumber = 16;  // characters
    const std::size_t usualSize = isText ? UsualNumber * (element.Properties.size() + 1) : recordSize;
    IO::FilePieces file(path, place.Offset, std::uint64_t(element.Count) * usualSize);
    std::vector<Parsed> all(IO::FilePieces::MostAtOnce);
    bool isOther = false;
    while (place.Done < element.Count && !isOther && !place.IsBroken) {
        if (!(isText ? file.NextLines() : file.Next(IO::FilePieces::AfterRecords(recordSize)))) {
            place.IsBroken = true;
            return;
        }
        std::vector<std::size_t> counts(file.GetCount());  // of the records in each piece that belong to the element
        file.ForEach([&](std::size_t i, std::string_view text) {
            if (!isText) counts[i] = text.size() / recordSize;
            for (std::string_view line; isText && file.TakeLine(text, line);) ++counts[i];
        });
        std::size_t left = element.Count - place.Done;
        for (std::size_t& count : counts) left -= count = std::min(count, left);

        ParallelForEach(Indices<std::size_t>(0, file.GetCount(), 1), [&](std::size_t i) {
            Parsed& parsed = all[i];
            parsed.Clear();
            std::string_view text = file.Get(i), record;
            while (parsed.RecordCount < counts[i] && next(file, text, record)) {
                parse(record, parsed);
                if (parsed.IsOther || parsed.IsBroken) break;
                ++parsed.RecordCount;
                parsed.Bytes = file.Get(i).size() - text.size();
            }
        });
        for (std::size_t i = 0; i < file.GetCount() && !isOther && !place.IsBroken; ++i) {
            take(all[i]);
            place.Done += std::uint32_t(all[i].RecordCount);
            place.Offset += std::int64_t(all[i].Bytes);
            isOther = all[i].IsOther;
            place.IsBroken = all[i].IsBroken;
        }
    }
}

}  // namespace

void ReadPlainRecords(const IO::FilePath& path, FileFormat format, const PLYElement& element, Place& place,
                      const std::function<void(const Record&)>& add) {
    const std::vector<PLYElmtProperty>& properties = element.Properties;
    const bool isText = format == FileFormat::Text, isReversed = format == FileFormat::BigEndian;
    if (std::ranges::any_of(properties, [&](const PLYElmtProperty& p) {
            return p.IsList || p.Property == PropertyType::VertexIndex || (!isText && p.Type == DataType::Unknown);
        }))
        return;
    const auto parse = [&](std::string_view text, Parsed& parsed) {
        parsed.IsBroken = text.empty();
        if (parsed.IsBroken) return;
        General::TextScanner words(text);
        const auto* bytes = reinterpret_cast<const std::byte*>(text.data());
        const std::size_t before = parsed.Values.size();
        for (const PLYElmtProperty& property : properties) {
            double number = 0.0;
            if (isText) {
                if (!words.Take(number)) break;
            } else {
                number = Number(bytes, property.Type, property.IsUnsigned, isReversed);
                bytes += Size(property.Type);
            }
            parsed.Values.push_back(ToValue(property, number));
        }
        parsed.ValueCounts.push_back(std::uint32_t(parsed.Values.size() - before));
    };
    Record record;
    const auto take = [&](const Parsed& parsed) {
        const double* value = parsed.Values.data();
        for (const std::uint32_t count : parsed.ValueCounts) {
            for (std::size_t i = 0; i < count; ++i) record[properties[i].Property] = *value++;
            add(record);
        }
    };
    ParseRecords(path, isText ? 0 : SizeOf(element), element, place, parse, take);
}

void ReadFaces(const IO::FilePath& path, FileFormat format, const PLYElement& element, Place& place, FaceList& faces) {
    constexpr std::size_t TriangleSize = 1 + 3 * sizeof(std::uint32_t);
    const bool isText = format == FileFormat::Text;
    const PLYElmtProperty& first = element.Properties[0];
    const bool hasUsualForm = element.Properties.size() == 1 && first.Property == PropertyType::VertexIndex &&
                              first.IsList && first.CountType == DataType::Byte && first.Type == DataType::Int;
    if (!isText && !(format == FileFormat::LittleEndian && hasUsualForm)) return;

    const auto parse = [&](std::string_view text, Parsed& parsed) {
        if (isText) {
            thread_local Record record;
            parsed.IsBroken = !record.ReadText(text, element);
            if (!parsed.IsBroken) parsed.Faces.Add(record.Indices);
            return;
        }
        parsed.IsOther = text[0] != 3;
        if (parsed.IsOther) return;
        std::uint32_t corners[3];
        std::memcpy(corners, text.data() + 1, sizeof corners);
        parsed.Faces.Add(corners);
    };
    ParseRecords(path, isText ? 0 : TriangleSize, element, place, parse,
                 [&](const Parsed& parsed) { faces.Append(parsed.Faces); });
}

}  // namespace kyl::LoaderPLY
