/*
 * Decodes PLY records, as text or binary, from a file that is read in blocks. FileBytes keeps what
 * is read but not yet taken between m_Next and m_End, and refills its buffer when that is too
 * little. Record goes through the properties in the element's order, takes the bytes or words of
 * each and hands them to Store, which puts them into Indices or a slot of Values. Numbers travel
 * as double, which holds any 32-bit integer exactly.
 */
#include "kyl/io/ply/RecordReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "kyl/platform/TextNumbers.h"

namespace kyl::LoaderPLY {

namespace {

constexpr std::size_t BlockSize = 256 << 10;

template <class T>
T Value(const std::byte* bytes, bool isReversed) {
    // Copied, because a value in a packed record may lie at any address. Reversed, the bytes 0, 0,
    // 1, 2 are read as 2, 1, 0, 0, which is 258 on a little-endian machine.
    std::byte ordered[sizeof(T)];
    std::memcpy(ordered, bytes, sizeof(T));
    if (isReversed) std::reverse(ordered, ordered + sizeof(T));
    T value;
    std::memcpy(&value, ordered, sizeof value);
    return value;
}

constexpr std::size_t Size(DataType type) {
    // Indexed by the enum's value, so both must keep the same order. Unknown has no size here;
    // ReadBinary turns it away before it asks.
    constexpr std::size_t sizes[] = {1, 2, 4, 4, 8};
    return sizes[int(type)];
}

double Number(const std::byte* bytes, DataType type, bool isUnsigned, bool isReversed) {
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
    // 3.7 gives 3 and -0.5 gives 0, while -1, 4294967296 and NaN give 4294967295. NaN fails both
    // comparisons.
    return value > -1.0 && value < 4294967296.0 ? std::uint32_t(std::max(value, 0.0)) : ~std::uint32_t(0);
}

bool IsColour(PropertyType p) {
    return (p >= PropertyType::Red && p <= PropertyType::Alpha) ||
           (p >= PropertyType::DiffuseRed && p <= PropertyType::DiffuseBlue);
}

// Real numbers go from 0 to 1.
double ToByte(double colour, DataType type) {
    // 0.5 as a real number gives 127.5 and so 127; 300 as an integer gives 255. Negative numbers
    // and NaN become 0.
    const double value = type == DataType::Float || type == DataType::Double ? colour * 255.0 : colour;
    return value > 0.0 ? std::floor(std::min(value, 255.0)) : 0.0;
}

}  // namespace

// The buffer starts out empty, with both pointers at its front, so the first Take or TakeLine
// reads from the file.
FileBytes::FileBytes(const IO::FilePath& path, std::int64_t start)
    : m_File(path, IO::EFileOpenMode::BinaryRead), m_Buffer(BlockSize), m_Next(m_Buffer.data()), m_End(m_Next) {
    if (m_File.IsOpen() && start != 0) m_File.SetPosition(0, start);
}

// Moves the unread bytes to the front and reads behind them, so pointers and lines handed out
// before are no longer good. A request for 300000 bytes makes a buffer of 262144 grow to 600000.
bool FileBytes::Fill(std::size_t count) {
    const auto left = std::size_t(m_End - m_Next);
    std::memmove(m_Buffer.data(), m_Next, left);
    if (m_Buffer.size() < count) m_Buffer.resize(2 * count);
    m_Next = m_Buffer.data();
    m_End = m_Next + left + m_File.Read(m_Buffer.data() + left, m_Buffer.size() - left, 1);
    return std::size_t(m_End - m_Next) >= count;
}

bool FileBytes::TakeLine(std::string_view& line) {
    std::size_t length = 0;
    const void* end = nullptr;
    do {
        const auto all = std::size_t(m_End - m_Next);
        // Length is what has been searched already, so after a refill just the new bytes are
        // looked through. Asking for length + 1 makes Fill bring at least one more byte, or tell
        // that the file has ended; then the rest is the last line.
        end = std::memchr(m_Next + length, '\n', all - length);
        length = end ? std::size_t(static_cast<const std::byte*>(end) - m_Next) : all;
    } while (!end && Fill(length + 1));
    if (!end && length == 0) return false;

    line = {reinterpret_cast<const char*>(m_Next), length};
    if (line.ends_with('\r')) line.remove_suffix(1);
    m_Next += length + (end ? 1 : 0);
    return true;
}

bool Record::ReadText(FileBytes& file, const PLYElement& element) {
    std::string_view line;
    if (!file.TakeLine(line) || line.empty()) return false;
    General::TextScanner words(line);
    for (const PLYElmtProperty& property : element.Properties) {
        // A property that is no list counts as a list of one. For the words "3 7 8 9" a list takes
        // 3 as its count and stores the other three.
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
        const bool isIndex = property.Property == PropertyType::VertexIndex;
        std::uint32_t count = 1;
        if (property.IsList) {
            if (property.CountType == DataType::Unknown) return false;
            const std::byte* const bytes = file.Take(Size(property.CountType));
            if (!bytes) return false;
            // Read without a sign: a count byte of 0xC8 is 200, not -56.
            count = ToIndex(Number(bytes, property.CountType, true, isReversed));
        }
        for (; count > 0; --count) {
            const std::byte* const bytes = file.Take(size);
            if (!bytes) return false;
            Store(property, Number(bytes, property.Type, property.IsUnsigned || isIndex, isReversed));
        }
    }
    return true;
}

void Record::Store(const PLYElmtProperty& property, double number) {
    if (property.Property == PropertyType::VertexIndex) {
        Indices.push_back(ToIndex(number));
    } else {
        // The values of a list that isn't the vertex indices share one slot, where the last one
        // stays.
        Values[std::size_t(property.Property)] = IsColour(property.Property) ? ToByte(number, property.Type) : number;
    }
}

}  // namespace kyl::LoaderPLY
