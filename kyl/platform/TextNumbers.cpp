// Most numbers in files are neither huge nor tiny. As their mantissa has 53 bits, its product with a power of ten fits
// into 128 bits. So the decimals are those of one integer, rounded exactly, and cost a fraction of the general way.
#include "kyl/platform/TextNumbers.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <iterator>
#include <optional>

namespace kyl::General {

namespace {

__extension__ using Wide = unsigned __int128;

constexpr auto Powers = [] {  // of ten
    std::array<std::uint64_t, 20> powers{1};
    for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = 10 * powers[i - 1];
    return powers;
}();
constexpr int MostDecimals = int(Powers.size()) - 1;

// The size of the value times ten to the power of the decimals, rounded to the nearest integer, and from the middle to
// the even one. Nothing when it doesn't fit, nor for what isn't a number.
std::optional<std::uint64_t> Scale(double value, int decimals) {
    constexpr int MantissaBits = 52, Bias = 1075;
    const auto bits = std::bit_cast<std::uint64_t>(value);
    const int exponent = int(bits >> MantissaBits & 0x7FF);
    if (decimals < 0 || decimals > MostDecimals || exponent == 0x7FF) return std::nullopt;
    const std::uint64_t fraction = bits & ((std::uint64_t(1) << MantissaBits) - 1);
    const std::uint64_t mantissa = exponent == 0 ? fraction : fraction | std::uint64_t(1) << MantissaBits;
    const Wide product = Wide(mantissa) * Powers[std::size_t(decimals)];
    const int shift = Bias - std::max(exponent, 1);
    if (shift >= 128) return 0;  // the product has 117 bits at most
    if (shift <= 0) {
        if (shift < -10 || product << -shift >> 64 != 0) return std::nullopt;
        return std::uint64_t(product << -shift);
    }
    const Wide whole = product >> shift, rest = product - (whole << shift), half = Wide(1) << (shift - 1);
    const Wide rounded = whole + (rest > half || (rest == half && whole % 2 != 0));
    if (rounded >> 64 != 0) return std::nullopt;
    return std::uint64_t(rounded);
}

void AppendScaled(std::string& text, bool isNegative, std::uint64_t scaled, int decimals) {
    char digits[48];
    char* const end = std::end(digits);
    char* first = end;
    for (int i = 0; i < decimals; ++i, scaled /= 10) *--first = char('0' + scaled % 10);
    if (decimals > 0) *--first = '.';
    do *--first = char('0' + scaled % 10);
    while ((scaled /= 10) != 0);
    if (isNegative) *--first = '-';
    text.append(first, end);
}

}  // namespace

double ReadOutOfRange(const std::string& number) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(number.c_str(), nullptr, plain);
}

void AppendFixed(std::string& text, double value, int precision) {
    if (const auto scaled = Scale(value, precision)) return AppendScaled(text, std::signbit(value), *scaled, precision);
    char digits[512];  // the greatest double has 309 of them before the point
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value, std::chars_format::fixed, precision).ptr);
}

void AppendSignificant(std::string& text, double value, int precision) {
    const double size = std::abs(value);
    if (size == 0.0) {
        text += std::signbit(value) ? "-0" : "0";
        return;
    }
    if (size >= 1e-4 && size < 1e15 && precision > 0 && precision < MostDecimals) {
        // At first the lower of the two numbers of digits that a binary exponent allows.
        int decimals = precision - 1 - (std::ilogb(size) * 1233 >> 12);
        auto scaled = Scale(value, decimals);
        if (scaled && *scaled >= Powers[std::size_t(precision)]) scaled = Scale(value, --decimals);
        if (scaled && decimals >= 0 && decimals < precision + 4) {
            for (; decimals > 0 && *scaled % 10 == 0; --decimals) *scaled /= 10;
            return AppendScaled(text, std::signbit(value), *scaled, decimals);
        }
    }
    char digits[64];
    text.append(digits,
                std::to_chars(digits, digits + sizeof digits, value, std::chars_format::general, precision).ptr);
}

}  // namespace kyl::General
