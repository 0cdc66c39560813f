// An NPY file is a preamble and then the bare values. The preamble is the text of a Python dictionary with the type,
// the order and the shape of the array.
#include "kyl/io/cloud/NpyArray_internal.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <stdexcept>

#include "kyl/platform/LargePages.h"

namespace kyl::IO::Cloud {

namespace {

constexpr std::string_view Magic = "\223NUMPY";
constexpr auto NotOpened = "io error: failed to open a file.";
constexpr auto NotRead = "io error: failed reading file";

// Reports each broken rule by exception, so the functions below can go on without checking
// results.
void Require(bool condition, const char* message) {
    if (!condition) throw std::runtime_error(message);
}

// The count comes from the file: no memory is taken for more than it holds.
template <class Items>
Items ReadItems(FileContainer& file, std::uint64_t count) {
    constexpr std::size_t Size = sizeof(typename Items::value_type);
    const std::int64_t left = file.GetFileSize() - file.GetPosition();
    // Dividing what is left, instead of multiplying the count, can't overflow. With 104 bytes
    // left, at most 26 floats pass, and the UINT64_MAX that CountOf gives for an overflow is
    // refused here too.
    Require(left >= 0 && count <= std::uint64_t(left) / Size, NotRead);
    Items items;
    items.reserve(count);
    // The advice has to come between reserve and resize: the memory exists by then, but resize is
    // the first to touch it.
    AdviseLargePages(items.data(), count * Size);
    items.resize(count);
    Require(count == 0 || file.Read(items.data(), count, Size) == count, NotRead);
    return items;
}

// ---- Python's literals

std::string_view Trimmed(std::string_view text) {
    // In a text of nothing but blanks the search gives npos, which the minimum turns into the
    // whole length.
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    // For an empty text npos + 1 wraps around to 0, so the result is empty as well.
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

std::string_view Between(char open, std::string_view text, char close, const char* otherwise) {
    // Two characters are needed, or a single quote would count as both the opening and the closing
    // one.
    Require(text.size() >= 2 && text.front() == open && text.back() == close, otherwise);
    return text.substr(1, text.size() - 2);
}

// The values of these keys, in their order. Each reaches up to the next key in the text.
template <std::size_t N>
std::array<std::string_view, N> ValuesOf(std::string_view dictionary, const std::array<std::string, N>& keys) {
    const std::string_view entries = Between('{', Trimmed(dictionary), '}', "Not a Python dictionary.");
    std::array<std::size_t, N> places;
    for (std::size_t i = 0; i < N; ++i) {
        // Searched with its quotes, so that a key isn't found inside a longer word.
        places[i] = entries.find("'" + keys[i] + "'");
        if (places[i] == entries.npos) throw std::runtime_error("Missing '" + keys[i] + "' key.");
    }
    std::array<std::string_view, N> values;
    for (std::size_t i = 0; i < N; ++i) {
        std::size_t end = entries.size();
        // The nearest key behind this one ends the entry, whatever the order in the file. Commas
        // inside the shape therefore don't split it.
        for (const std::size_t other : places) end = other > places[i] ? std::min(end, other) : end;
        std::string_view entry = Trimmed(entries.substr(places[i], end - places[i]));
        // Removes the comma between entries; that of a tuple such as (5,) stands before the
        // bracket and stays.
        if (entry.ends_with(',')) entry.remove_suffix(1);
        // Without a colon the value stays empty, and the caller's checks of quotes, brackets or
        // True and False then refuse it.
        if (const std::size_t colon = entry.find(':'); colon != entry.npos)
            values[i] = Trimmed(entry.substr(colon + 1));
    }
    return values;
}

// Takes "<f4" apart into byte order '<', kind 'f' and size 4.
NpyElementType ParseType(std::string_view text) {
    Require(text.size() >= 3, "invalid typestring (length)");
    NpyElementType type{text[0], text[1], 0};
    Require(std::string_view("<>|").find(type.ByteOrder) != text.npos, "invalid typestring (byteorder)");
    Require(std::string_view("fiuc").find(type.Kind) != text.npos, "invalid typestring (kind)");
    const auto [end, error] = std::from_chars(text.data() + 2, text.data() + text.size(), type.Size);
    // The number must reach to the end of the text, so "<f4x" is refused.
    Require(error == std::errc() && end == text.data() + text.size(), "invalid typestring (itemsize)");
    return type;
}

std::vector<std::uint32_t> ParseShape(std::string_view items) {
    std::vector<std::uint32_t> shape;
    while (!(items = Trimmed(items)).empty()) {
        // What follows the digits is passed over: Python 2 wrote "13L".
        const std::errc error = std::from_chars(items.data(), items.data() + items.size(), shape.emplace_back()).ec;
        // A sign ends up here: from_chars reads no minus into an unsigned number, so -2 is refused
        // instead of wrapping around.
        Require(error != std::errc::invalid_argument, "invalid stoul argument");
        Require(error == std::errc(), "stoul argument out of range");
        // Goes past the next comma, or to the end if there is none: "2, 13" leaves " 13", and then
        // nothing. A comma at the end adds no entry.
        items.remove_prefix(std::min(items.find(','), items.size() - 1) + 1);
    }
    return shape;
}

std::string DescriptorOf(const NpyElementType& type) {
    return fmt::format("{}{}{}", type.ByteOrder, type.Kind, type.Size);
}

std::uint64_t CountOf(const std::vector<std::uint32_t>& shape) {  // the greatest number where it overflows
    std::uint64_t count = 1;
    // A size of 0 is kept out of the division and makes the count 0, even after an overflow. An
    // empty shape gives 1, a single value.
    for (const std::uint32_t size : shape) count = size != 0 && count > UINT64_MAX / size ? UINT64_MAX : count * size;
    return count;
}

// All that stands before the values. Blanks fill it up to a multiple of 16 bytes.
std::string PreambleOf(const NpyHeader& header) {
    constexpr std::size_t Alignment = 16, ShortestOfVersion2 = 255 * 255;
    std::string text = WriteNpyHeaderDict(header);
    // The limit lies far enough below 65,536 that the blanks added later still fit a length of two
    // bytes.
    const char version = text.size() + 11 < ShortestOfVersion2 ? 1 : 2;
    const std::size_t lengthBytes = version == 1 ? 2 : 4;
    std::string preamble = std::string(Magic) + version + '\0';
    // For 60 characters of text, 8 + 2 + 60 + 1 is 71, which is 7 over a multiple of 16, so 9
    // blanks bring it to 80. A sum that already fits gets 16 blanks, not none.
    text.append(Alignment - (preamble.size() + lengthBytes + text.size() + 1) % Alignment, ' ').push_back('\n');
    // Written after the filling, as the length includes the blanks and the line feed. The low byte
    // comes first: 70 becomes 70, 0.
    for (std::size_t i = 0; i < lengthBytes; ++i) preamble += char(text.size() >> (8 * i));
    return preamble + text;
}

}  // namespace

// Leaves the file at the first value, where ReadNpyArray goes on reading.
std::string ReadNpyHeader(FileContainer& file) {
    const auto start = ReadItems<std::string>(file, Magic.size() + 2);
    Require(start.starts_with(Magic), "this file does not have a valid npy format.");
    const char major = start[Magic.size()], minor = start[Magic.size() + 1];
    Require((major == 1 || major == 2) && minor == 0, "unsupported file format version");
    std::uint32_t length = 0;
    // Version 1 has two bytes of length, version 2 has four. The zero set before fills the upper
    // half when only two are read.
    Require(file.Read(&length, 1, major == 1 ? 2 : 4) == 1, NotRead);
    return ReadItems<std::string>(file, length);
}

NpyHeader ParseNpyHeaderDict(std::string_view text) {
    // The line feed has to go here: Trimmed removes only blanks and tabs, and the closing brace
    // must come last.
    Require(text.ends_with('\n'), "invalid header");
    text.remove_suffix(1);
    const auto [type, order, shape] = ValuesOf<3>(text, {"descr", "fortran_order", "shape"});
    NpyHeader header;
    header.Type = ParseType(Between('\'', type, '\'', "Invalid python string."));
    Require(order == "True" || order == "False", "Invalid python boolan.");
    header.IsFortranOrder = order == "True";
    header.Shape = ParseShape(Between('(', shape, ')', "Invalid Python tuple."));
    return header;
}

std::string WriteNpyHeaderDict(const NpyHeader& header) {
    // Doubled braces print one. Python needs the comma in a tuple of one entry: (5,) and not (5).
    return fmt::format("{{'descr': '{}', 'fortran_order': {}, 'shape': ({}{}), }}", DescriptorOf(header.Type),
                       header.IsFortranOrder ? "True" : "False", fmt::join(header.Shape, ", "),
                       header.Shape.size() == 1 ? "," : "");
}

NpyArray ReadNpyArray(const FilePath& path) {
    FileContainer file(path, EFileOpenMode::BinaryRead);
    Require(file.IsOpen(), NotOpened);
    const NpyHeader header = ParseNpyHeaderDict(ReadNpyHeader(file));
    // Compared as a whole, so ">f4" and "<f8" are refused before any value is read as a float.
    Require(DescriptorOf(header.Type) == DescriptorOf(NpyElementTypeTable<float>),
            "formatting error: typestrings not matching");
    return {header, ReadItems<std::vector<float>>(file, CountOf(header.Shape))};
}

// The values go out as floats whatever the header says, so its type and shape must fit them.
void WriteNpyArray(const FilePath& path, const NpyArray& array) {
    // Writing goes to another file, which takes the place of the old one only in Finish. An
    // exception before that leaves the old file as it was.
    Replacement replacement(path);
    FileContainer file(replacement.Written(), EFileOpenMode::BinaryWrite);
    Require(file.IsOpen(), NotOpened);
    const std::string preamble = PreambleOf(array.Header);
    file.Write(preamble.data(), preamble.size(), 1);
    file.Write(array.Values.data(), array.Values.size(), sizeof(float));
    // Close comes first: only when it reports success may the new file replace the old one.
    Require(file.Close() && replacement.Finish(), "io error: failed writing file");
}

}  // namespace kyl::IO::Cloud
