// Every text that comes in becomes valid UTF-8 here, once; nothing behind this file has to ask again.
#include "kyl/platform/Text.h"

#include <fmt/args.h>
#include <fmt/printf.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <optional>
#include <ostream>
#include <random>
#include <stdexcept>
#include <vector>

namespace kyl {

// Gives the stored value back in the type it was packed from, so that the visitor's overloads and
// "if constexpr" can tell the kinds apart. An unsigned 64-bit value from 2^63 up lies in m_Whole
// as a negative number, and the cast restores it.
template <class Visitor>
void General::FormatValue::Visit(const Visitor& visit) const {
    switch (m_Kind) {
        case Kind::Bool:
            return visit(m_Whole != 0);
        case Kind::Char:
            return visit(static_cast<char>(m_Whole));
        case Kind::Int32:
            return visit(static_cast<std::int32_t>(m_Whole));
        case Kind::UInt32:
            return visit(static_cast<std::uint32_t>(m_Whole));
        case Kind::Int64:
            return visit(m_Whole);
        case Kind::UInt64:
            return visit(static_cast<std::uint64_t>(m_Whole));
        case Kind::Float:
            return visit(static_cast<float>(m_Real));
        case Kind::Double:
            return visit(m_Real);
        case Kind::Pointer:
            return visit(m_Pointer);
        case Kind::Text:
            return visit(m_Text);
    }
}

namespace {

// The code point at the start of a text, which is cut off there; nothing when the text isn't valid UTF-8.
std::optional<char32_t> TakeCodePoint(std::string_view& text) {
    // The text must not be empty. It is shortened only on success, so after a failure it still
    // starts at the bad sequence.
    const auto first = static_cast<unsigned char>(text[0]);
    if (first < 0x80) {
        text.remove_prefix(1);
        return first;
    }
    const std::size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    // Bytes 0x80 to 0xBF can only continue a sequence, and 0xC0 and 0xC1 could only start a
    // spelling that is too long. The length is checked here because the loop below reads that many
    // bytes.
    if (first < 0xC2 || first > 0xF4 || text.size() < length) return {};
    // Keeps the payload bits of the first byte: five, four or three for lengths 2, 3 and 4. For E2
    // 82 AC that is 2; the loop then makes 0x82 and 0x20AC of it.
    char32_t point = first & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        const auto next = static_cast<unsigned char>(text[i]);
        if ((next & 0xC0) != 0x80) return {};
        point = point << 6 | (next & 0x3F);
    }
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};  // by length: longer spellings are forbidden
    // Surrogates are no characters of their own, so UTF-8 excludes them even when their bytes are
    // well formed.
    if (point < smallest[length] || (point >= 0xD800 && point < 0xE000) || point > 0x10FFFF) return {};
    text.remove_prefix(length);
    return point;
}

bool IsUtf8(std::string_view text) {
    while (!text.empty())
        if (!TakeCodePoint(text)) return false;
    return true;
}

void AppendUtf8(std::string& text, char32_t point) {
    if ((point >= 0xD800 && point < 0xE000) || point > 0x10FFFF) point = 0xFFFD;  // the replacement character
    // Writes the six bits that start at "shift" as a continuation byte. For 0x20AC the first byte
    // is E2, then tail(6) gives 82 and tail(0) gives AC.
    const auto tail = [&](int shift) { text += static_cast<char>(0x80 | (point >> shift & 0x3F)); };
    if (point < 0x80) {
        text += static_cast<char>(point);
    } else if (point < 0x800) {
        text += static_cast<char>(0xC0 | point >> 6);
        tail(0);
    } else if (point < 0x10000) {
        text += static_cast<char>(0xE0 | point >> 12);
        tail(6), tail(0);
    } else {
        text += static_cast<char>(0xF0 | point >> 18);
        tail(12), tail(6), tail(0);
    }
}

std::string ToUtf8(std::wstring_view wide) {
    std::string text;
    text.reserve(wide.size());
    // Takes each element as a whole code point, which suits a wchar_t of 32 bits. The halves of a
    // surrogate pair would each become U+FFFD.
    for (const wchar_t c : wide) AppendUtf8(text, static_cast<char32_t>(c));
    return text;
}

// Converts numbers to the kind that a printf-style format asks for: no compiler checks these formats, and a slip in a
// message must not hide what it reports.
std::vector<General::FormatValue> SuitTo(std::string_view format, std::initializer_list<General::FormatValue> given) {
    const auto isOneOf = [](char c, std::string_view these) { return these.find(c) != these.npos; };
    std::vector<General::FormatValue> values(given);
    std::size_t next = 0;
    // Walks through the format as printf does: a conversion uses up one value, each "*" before it
    // one more, and "%%" none. In "%*d" the width is value 0 and the number value 1. The final
    // ++at steps over the conversion letter, so the second sign of "%%" doesn't start a new one.
    for (std::size_t at = 0; (at = format.find('%', at)) != format.npos; ++at) {
        while (++at < format.size() && isOneOf(format[at], "-+ #0123456789.*hljztL")) next += format[at] == '*';
        // Too few values are no error here; the formatting that follows reports them.
        if (at >= format.size() || next >= values.size()) break;
        const char kind = format[at];
        if (kind == '%') continue;
        General::FormatValue& value = values[next++];
        const auto suit = [&](auto number) {
            if constexpr (std::is_arithmetic_v<decltype(number)>) {
                if (kind == 's') value = fmt::format("{}", number);
            }
            if constexpr (std::is_floating_point_v<decltype(number)>) {
                // Drops the decimals, so 2.9 prints as 2. The limit lies below 2^63, about
                // 9.22e18, because casting a greater number is undefined. NaN fails the comparison
                // too and gives 0.
                if (isOneOf(kind, "cdiouxX")) value = std::abs(number) < 9e18 ? static_cast<std::int64_t>(number) : 0;
            } else if constexpr (std::is_integral_v<decltype(number)>) {
                if (isOneOf(kind, "aAeEfFgG")) value = static_cast<double>(number);
            }
        };
        // Visits a temporary copy, since "suit" overwrites the value itself.
        General::FormatValue(value).Visit(suit);
    }
    return values;
}

template <class Context, class Values>
fmt::dynamic_format_arg_store<Context> Pack(const Values& values) {
    fmt::dynamic_format_arg_store<Context> packed;
    packed.reserve(values.size(), 0);
    // The order of the calls sets the positions of the arguments. The store keeps its own copies
    // of strings, but the argument lists made from it only refer to it, so it has to outlive them.
    for (const auto& v : values) v.Visit([&](const auto& value) { packed.push_back(value); });
    return packed;
}

}  // namespace

std::wstring Utf8ToWideString(std::string_view text) {
    std::wstring wide;
    wide.reserve(text.size());
    for (std::string_view rest = text; !rest.empty();) {
        const auto point = TakeCodePoint(rest);
        // One bad sequence discards what was decoded so far and starts again with the whole text
        // read as Latin-1. KylString yields valid UTF-8, so the second call can't get here again.
        if (!point) return Utf8ToWideString(General::KylString(text).ToUTF8());
        wide += static_cast<wchar_t>(*point);
    }
    return wide;
}

namespace General {

KylString::KylString(const char* text) : KylString(std::string_view(text ? text : "")) {}

KylString::KylString(std::string_view text) {
    if (IsUtf8(text)) {
        m_Text = text;
    } else {
        // Each byte is a code point in Latin-1: E9 becomes C3 A9. Without the cast to unsigned, a
        // negative char would turn into a huge number and end as U+FFFD.
        for (const char c : text) AppendUtf8(m_Text, static_cast<unsigned char>(c));
    }
}

KylString::KylString(const wchar_t* text) : m_Text(ToUtf8(text ? text : L"")) {}
KylString::KylString(const std::wstring& text) : m_Text(ToUtf8(text)) {}

KylString& KylString::operator+=(const KylString& other) {
    m_Text += other.m_Text;
    return *this;
}

void KylString::Replace(const KylString& from, const KylString& to) {
    // An empty text is found everywhere, and "done" would never move on.
    if (from.IsEmpty()) return;
    std::string replaced;
    std::size_t done = 0;
    // The search goes on behind the match in the old text, so inserted text isn't searched again:
    // "a" to "aa" makes "aabaa" of "aba". As m_Text changes only at the end, either argument may
    // be this very text.
    for (std::size_t at; (at = m_Text.find(from.m_Text, done)) != std::string::npos; done = at + from.m_Text.size()) {
        replaced.append(m_Text, done, at - done);
        replaced += to.m_Text;
    }
    m_Text = replaced.append(m_Text, done);
}

KylString KylString::FormatValues(const KylString& format, std::initializer_list<FormatValue> values) {
    // Needs a name: the argument list in the next line points into it.
    const auto packed = Pack<fmt::printf_context>(SuitTo(format.m_Text, values));
    return fmt::vsprintf(fmt::string_view(format.m_Text), fmt::basic_format_args<fmt::printf_context>(packed));
}

std::ostream& operator<<(std::ostream& stream, const KylString& text) { return stream << text.ToUTF8(); }

namespace KylStringUtils {

std::string FormatStringV(const char* format, std::va_list args) {
    std::va_list again;
    // The first vsnprintf only measures but uses up its list, so the second needs a copy taken
    // beforehand.
    va_copy(again, args);
    const int length = std::vsnprintf(nullptr, 0, format, args);
    std::string text(length > 0 ? length : 0, '\0');
    // The extra byte is for the final zero, which falls on the string's own terminator. A negative
    // length, which means an error, leaves the text empty.
    if (length > 0) std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    return text;
}

std::string FillBraces(std::string_view format, std::initializer_list<FormatValue> values) {
    return fmt::vformat(fmt::string_view(format), Pack<fmt::format_context>(values));
}

KylString GenerateUUID() {
    std::random_device random;
    std::uint32_t part[4];
    for (auto& p : part) p = random();
    part[1] = (part[1] & 0xFFFF0FFF) | 0x4000;      // version 4: random
    part[2] = (part[2] & 0x3FFFFFFF) | 0x80000000;  // the usual variant
    // Cuts four words of 32 bits into groups of 8, 4, 4, 4 and 12 digits. The version is the first
    // digit of the third group; the variant makes the first digit of the fourth 8, 9, a or b.
    return KylString::Format("%08x-%04x-%04x-%04x-%04x%08x", part[0], part[1] >> 16, part[1] & 0xFFFF, part[2] >> 16,
                             part[2] & 0xFFFF, part[3]);
}

void ConvertEndLines(char* line) {
    // Works in place: the result never grows, so "to" can't overtake "from". A CR in the middle of
    // a line stays as it is.
    char* to = line;
    for (const char* from = line; *from; ++from) {
        const bool isEnd = *from == '\r' && (from[1] == '\n' || from[1] == '\0');
        if (isEnd && from[1] == '\n') ++from;
        *to++ = isEnd ? '\n' : *from;
    }
    *to = '\0';
}

bool IsNumberChar(char c) { return (c >= '0' && c <= '9') || c == '.' || c == '-' || c == '+' || c == 'e' || c == 'E'; }

bool IsNumber(const char* field) {
    constexpr std::string_view around = " \t\r\n";
    std::string_view text = field;
    // For a field of blanks the search gives npos, which min turns into the whole length. The next
    // line then adds 1 to npos, which is 0, and the text stays empty.
    text.remove_prefix(std::min(text.find_first_not_of(around), text.size()));
    text = text.substr(0, text.find_last_not_of(around) + 1);
    // from_chars takes a minus but no plus, so the plus is cut off here. "+-5" must then fail,
    // though "-5" alone would pass.
    if (!text.empty() && text[0] == '+') {
        text.remove_prefix(1);
        if (!text.empty() && text[0] == '-') return false;
    }
    for (const char c : text)
        if (!IsNumberChar(c)) return false;  // "inf", "nan"
    double number;
    // Only the end position counts: "1.2.3" stops before ".3" and fails, while "1e999" is read to
    // its end and passes, though no double holds it.
    const auto end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
    return !text.empty() && end == text.data() + text.size();
}

}  // namespace KylStringUtils

namespace Utilities {

void FilterString(char* line) {
    char before = ' ';
    // "before" is the character after filtering, so a removed one counts as a blank: "xe5" becomes
    // "  5", and "1ee5" becomes "1e 5".
    for (char* c = line; *c; before = *c++) {
        const bool isExponent = *c == 'e' || *c == 'E';
        const bool followsNumber = before == '.' || (before >= '0' && before <= '9');
        if (!KylStringUtils::IsNumberChar(*c) || (isExponent && !followsNumber)) *c = ' ';
    }
}

}  // namespace Utilities
}  // namespace General
}  // namespace kyl
