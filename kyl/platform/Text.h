// Text of the library: always UTF-8. Names, messages and comments are KylStrings.
#pragma once

#include <compare>
#include <cstdarg>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>

namespace kyl {

std::wstring Utf8ToWideString(std::string_view text);  // one element per code point

namespace General {

class FormatValue;

// A text stored as UTF-8. Narrow input that is not valid UTF-8 is taken as Latin-1.
class KylString {
public:
    KylString() = default;
    KylString(const char* text);  // null gives an empty text
    KylString(std::string_view text);
    KylString(const std::string& text) : KylString(std::string_view(text)) {}
    KylString(const wchar_t* text);  // null gives an empty text
    KylString(const std::wstring& text);

    const std::string& ToUTF8() const { return m_Text; }
    std::wstring ToWide() const { return Utf8ToWideString(m_Text); }
    const char* c_str() const { return m_Text.c_str(); }
    bool IsEmpty() const { return m_Text.empty(); }

    KylString& operator+=(const KylString& other);
    friend KylString operator+(KylString a, const KylString& b) { return a += b; }
    friend bool operator==(const KylString&, const KylString&) = default;
    friend std::strong_ordering operator<=>(const KylString&, const KylString&) = default;

    void Replace(const KylString& from, const KylString& to);  // all places, case-sensitive; an empty "from": nothing

    // printf-style. "%s" takes narrow and wide texts and KylStrings alike. A format that asks for more values than
    // there are, or for a number where a text stands, throws std::runtime_error.
    template <class... Args>
    static KylString Format(const KylString& format, const Args&... args) {
        return FormatValues(format, {FormatValue(args)...});
    }

private:
    static KylString FormatValues(const KylString& format, std::initializer_list<FormatValue> values);

    std::string m_Text;
};

std::ostream& operator<<(std::ostream& stream, const KylString& text);

// One value of a formatted text, packed so that the formatting itself can stand in the source. Texts, numbers,
// enumerations and pointers turn into it. No std::variant: two sources in three would wait for the compiler to build
// it.
class FormatValue {
public:
    FormatValue(const KylString& text) : m_Kind(Kind::Text), m_Text(text.ToUTF8()) {}
    FormatValue(const std::string& text) : FormatValue(KylString(text)) {}
    FormatValue(std::string_view text) : FormatValue(KylString(text)) {}
    FormatValue(const std::wstring& text) : FormatValue(KylString(text)) {}
    FormatValue(const char* text) : FormatValue(KylString(text)) {}
    FormatValue(const wchar_t* text) : FormatValue(KylString(text)) {}
    FormatValue(const void* pointer) : m_Kind(Kind::Pointer), m_Pointer(pointer) {}

    template <class T, std::enable_if_t<std::is_arithmetic_v<T> || std::is_enum_v<T>, int> = 0>
    FormatValue(T number) {
        constexpr bool isSmall = sizeof(T) <= 4;  // the width shows in "%x" of -1
        if constexpr (std::is_enum_v<T>) {
            *this = FormatValue(static_cast<std::underlying_type_t<T>>(number));
        } else if constexpr (std::is_floating_point_v<T>) {
            m_Kind = std::is_same_v<T, float> ? Kind::Float : Kind::Double;
            m_Real = static_cast<double>(number);
        } else {
            m_Kind = std::is_same_v<T, bool>   ? Kind::Bool
                     : std::is_same_v<T, char> ? Kind::Char
                     : std::is_unsigned_v<T>   ? (isSmall ? Kind::UInt32 : Kind::UInt64)
                                               : (isSmall ? Kind::Int32 : Kind::Int64);
            m_Whole = static_cast<std::int64_t>(number);
        }
    }

    // Calls it with the value, which has one of the types that Kind lists.
    template <class Visitor>
    void Visit(const Visitor& visit) const;  // for the source

private:
    enum class Kind : std::uint8_t { Bool, Char, Int32, UInt32, Int64, UInt64, Float, Double, Pointer, Text };
    Kind m_Kind;
    union {
        std::int64_t m_Whole = 0;
        double m_Real;
        const void* m_Pointer;
    };
    std::string m_Text;
};

namespace KylStringUtils {

template <class... Args>
std::string FormatString(const KylString& format, const Args&... args) {
    return KylString::Format(format, args...).ToUTF8();
}
std::string FormatStringV(const char* format, std::va_list args);  // C's own vprintf rules

// Texts with "{}" and "{:.3f}". Throws std::runtime_error like KylString::Format.
std::string FillBraces(std::string_view format, std::initializer_list<FormatValue> values);
template <class... Args>
std::string FormatBraces(std::string_view format, const Args&... args) {
    return FillBraces(format, {FormatValue(args)...});
}

KylString GenerateUUID();  // random, 36 characters in lower case

void ConvertEndLines(char* line);  // CR LF, and a lone CR at the end, become one LF
bool IsNumberChar(char c);         // a digit, sign, point or exponent letter
bool IsNumber(const char* field);  // the whole field is a decimal number; line end and blanks around it ignored

}  // namespace KylStringUtils

namespace Utilities {

// Every character that cannot belong to a number becomes a blank; "e" and "E" stay only after a digit or a point.
void FilterString(char* line);

}  // namespace Utilities
}  // namespace General
}  // namespace kyl

template <>
struct std::hash<kyl::General::KylString> {
    std::size_t operator()(const kyl::General::KylString& text) const noexcept {
        return std::hash<std::string>()(text.ToUTF8());
    }
};
