// Text of the library: always UTF-8. Names, messages and comments are KylStrings.
#pragma once

#include <compare>
#include <cstdarg>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

namespace kyl {

std::wstring Utf8ToWideString(std::string_view text);  // one element per code point

namespace General {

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
    // The values of one Format call, so that the formatting itself can stand in the source.
    struct FormatValue {
        std::variant<std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, double, const void*, std::string> value;
        FormatValue(const KylString& text) : value(text.m_Text) {}
        FormatValue(const std::string& text) : value(KylString(text).m_Text) {}
        FormatValue(const std::wstring& text) : value(KylString(text).m_Text) {}
        FormatValue(const char* text) : value(KylString(text).m_Text) {}
        FormatValue(const wchar_t* text) : value(KylString(text).m_Text) {}
        FormatValue(const void* pointer) : value(pointer) {}
        template <class T>
        requires std::is_arithmetic_v<T> || std::is_enum_v<T> FormatValue(T number) {
            constexpr bool isSmall = sizeof(T) <= 4;  // kept apart: "%x" of -1 shows the width
            if constexpr (std::is_floating_point_v<T>)
                value = double(number);
            else if constexpr (std::is_unsigned_v<T>)
                value = std::conditional_t<isSmall, std::uint32_t, std::uint64_t>(number);
            else
                value = std::conditional_t<isSmall, std::int32_t, std::int64_t>(number);
        }
    };
    static KylString FormatValues(const KylString& format, const std::vector<FormatValue>& values);

    std::string m_Text;
};

std::ostream& operator<<(std::ostream& stream, const KylString& text);

namespace KylStringUtils {

template <class... Args>
std::string FormatString(const KylString& format, const Args&... args) {
    return KylString::Format(format, args...).ToUTF8();
}
std::string FormatStringV(const char* format, std::va_list args);  // C's own vprintf rules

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
