// Numbers from texts and into texts, as C's scanf and printf do it in the "C" locale, at several times their speed.
//
//     TextScanner line("vertex 1.5 -2 3e1");
//     if (line.TakeWord() == "vertex" && line.Take(x) && line.Take(y) && line.Take(z)) ...
#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>

namespace kyl::General {

// The value of a number in a text that is beyond a double's range: 0 or infinite, or nearly so. Its decimals follow a
// point, whatever the locale.
double ReadOutOfRange(const std::string& number);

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
    std::string_view TakeRest() {  // without white space around it
        SkipSpace();
        while (m_End != m_Next && IsSpace(m_End[-1])) --m_End;
        return {std::exchange(m_Next, m_End), m_End};
    }
    // The number that stands next, as far as it goes. False, and the value stays, when there is none. Integers out of
    // their range aren't numbers; real ones become 0 or infinite.
    template <class Number>
    bool Take(Number& value) {
        SkipSpace();
        if constexpr (std::same_as<Number, double>) {
            if (TakeShortDecimal(value)) return true;
        } else if constexpr (std::integral<Number> && sizeof(Number) >= 4) {
            if (TakeShortInteger(value)) return true;
        }
        return TakeAny(value);
    }
    template <class Numbers>
    std::size_t TakeUpTo(Numbers& numbers) {  // fills an array as far as there are numbers, and tells how far
        std::size_t count = 0;
        while (count < std::size(numbers) && Take(numbers[count])) ++count;
        return count;
    }

private:
    template <class Number>
    [[gnu::noinline]] bool TakeAny(Number& value) {
        const char* const first = m_Next != m_End && *m_Next == '+' ? m_Next + 1 : m_Next;
        const auto [end, error] = std::from_chars(first, m_End, value);
        if (error == std::errc::invalid_argument) return false;
        if (error == std::errc::result_out_of_range) {
            if constexpr (std::integral<Number>) return false;
            value = Number(ReadOutOfRange({first, end}));
        }
        m_Next = end;
        return true;
    }

    // Appends the digits at "next" to the integer, and tells how many they were.
    std::ptrdiff_t TakeDigits(const char*& next, std::uint64_t& integer) const {
        const char* const first = next;
        for (; next != m_End && *next >= '0' && *next <= '9'; ++next) integer = 10 * integer + unsigned(*next - '0');
        return next - first;
    }

    template <class Integer>
    bool TakeShortInteger(Integer& value) {  // without a sign, and sure to fit
        const char* next = m_Next;
        std::uint64_t integer = 0;
        const std::ptrdiff_t digits = TakeDigits(next, integer);
        if (digits == 0 || digits > 9) return false;
        value = Integer(integer);
        m_Next = next;
        return true;
    }

    // What files mostly hold: digits that make an integer which a double holds exactly, as it does the power of ten. So
    // a single product or quotient rounds as it should.
    bool TakeShortDecimal(double& value) {
        static constexpr double Powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                            1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
        const bool isNegative = m_Next != m_End && *m_Next == '-';
        const char* next = m_Next + isNegative;
        std::uint64_t integer = 0;
        std::ptrdiff_t digits = TakeDigits(next, integer), decimals = 0;
        if (next != m_End && *next == '.') digits += decimals = TakeDigits(++next, integer);
        if (digits == 0 || digits > 19 || integer > std::uint64_t(1) << 53) return false;
        if (next != m_End && (*next == 'e' || *next == 'E')) {
            const char sign = ++next != m_End && (*next == '-' || *next == '+') ? *next++ : '+';
            std::uint64_t exponent = 0;
            const std::ptrdiff_t length = TakeDigits(next, exponent);
            if (length == 0 || length > 3) return false;
            decimals += sign == '-' ? std::ptrdiff_t(exponent) : -std::ptrdiff_t(exponent);
            if (std::abs(decimals) >= std::ssize(Powers)) return false;
        }
        const auto exact = double(std::int64_t(integer));
        value = (decimals < 0 ? exact * Powers[-decimals] : exact / Powers[decimals]) * (1 - 2 * isNegative);
        m_Next = next;
        return true;
    }

    static bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
    void SkipSpace() {
        while (m_Next != m_End && IsSpace(*m_Next)) ++m_Next;
    }

    const char *m_Next, *m_End;
};

// Append a number as "%.<precision>f", "%.<precision>g" and "%.<precision>G" write it.
void AppendFixed(std::string& text, double value, int precision);
void AppendSignificant(std::string& text, double value, int precision);
inline void AppendGeneral(std::string& text, double value, int precision) {
    const std::size_t first = text.size();
    AppendSignificant(text, value, precision);
    for (char* c = text.data() + first; *c; ++c)
        if (*c >= 'a') *c = char(*c - 'a' + 'A');  // the exponent's letter, and those of infinity and NaN
}
template <std::integral Integer>
void AppendInteger(std::string& text, Integer value) {
    char digits[24];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

}  // namespace kyl::General
