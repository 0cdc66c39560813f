// Numbers from texts and into texts, as C's scanf and printf do it in the "C" locale, at several times their speed.
//
//     TextScanner line("vertex 1.5 -2 3e1");
//     if (line.TakeWord() == "vertex" && line.Take(x) && line.Take(y) && line.Take(z)) ...
#pragma once

#include <charconv>
#include <concepts>
#include <cstdlib>
#include <string>
#include <string_view>

namespace kyl::General {

class TextScanner {
public:
    explicit TextScanner(std::string_view text) : m_Next(text.data()), m_End(text.data() + text.size()) {}

    std::string_view GetRest() const { return {m_Next, std::size_t(m_End - m_Next)}; }

    std::string_view TakeWord() {  // up to the next white space; empty at the end
        SkipSpace();
        const char* const first = m_Next;
        while (m_Next != m_End && !IsSpace(*m_Next)) ++m_Next;
        return {first, std::size_t(m_Next - first)};
    }
    // The number that stands next, as far as it goes. False, and the value stays, when there is none. Integers out of
    // their range aren't numbers; real ones become 0 or infinite.
    template <class Number>
    bool Take(Number& value) {
        SkipSpace();
        const char* const first = m_Next != m_End && *m_Next == '+' ? m_Next + 1 : m_Next;
        const auto [end, error] = std::from_chars(first, m_End, value);
        if (error == std::errc::invalid_argument) return false;
        if (error == std::errc::result_out_of_range) {
            if constexpr (std::integral<Number>) return false;
            value = Number(std::strtod(std::string(first, end).c_str(), nullptr));
        }
        m_Next = end;
        return true;
    }

private:
    static bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
    void SkipSpace() {
        while (m_Next != m_End && IsSpace(*m_Next)) ++m_Next;
    }

    const char *m_Next, *m_End;
};

// Append a number as "%.<precision>f" and "%.<precision>G" write it.
inline void AppendFixed(std::string& text, double value, int precision) {
    char digits[512];  // the greatest double has 309 of them before the point
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value, std::chars_format::fixed, precision).ptr);
}
inline void AppendGeneral(std::string& text, double value, int precision) {
    char digits[64];
    char* const end = std::to_chars(digits, digits + sizeof digits, value, std::chars_format::general, precision).ptr;
    for (char* c = digits; c != end; ++c)
        if (*c >= 'a') *c = char(*c - 'a' + 'A');  // the exponent's letter, and those of infinity and NaN
    text.append(digits, end);
}
template <std::integral Integer>
void AppendInteger(std::string& text, Integer value) {
    char digits[24];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

}  // namespace kyl::General
