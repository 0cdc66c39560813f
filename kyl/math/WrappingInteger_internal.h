// Signed whole numbers of a fixed size whose arithmetic wraps around, for exact signs.
//
// Sums, differences and products are right modulo 2^(64 * Words). So a polynomial comes out right as soon as its own
// value fits, whatever its parts did on the way, and no operation needs a check.
#pragma once

#include <cstdint>

namespace kyl::Math {

template <int Words>
struct WrappingInteger {
    std::uint64_t word[Words];  // two's complement, lowest first

    WrappingInteger() = default;
    WrappingInteger(std::int64_t value, int shift) {  // value * 2^shift, for a shift of 0 or more
        const int first = shift / 64, bits = shift % 64;
        const std::uint64_t sign = value < 0 ? ~std::uint64_t{0} : 0;
        for (int i = 0; i < Words; ++i) word[i] = i < first ? 0 : sign;
        if (first >= Words) return;
        word[first] = std::uint64_t(value) << bits;
        if (bits > 0 && first + 1 < Words) word[first + 1] = std::uint64_t(value >> (64 - bits));
    }
    __extension__ explicit WrappingInteger(__int128 value) {
        for (int i = 0; i < Words; ++i) word[i] = std::uint64_t(i == 0 ? value : i == 1 ? value >> 64 : value >> 127);
    }
    template <int Fewer>
    explicit WrappingInteger(const WrappingInteger<Fewer>& shorter) {
        static_assert(2 < Fewer && Fewer < Words);
        const std::uint64_t sign = shorter.word[Fewer - 1] >> 63 ? ~std::uint64_t{0} : 0;
        for (int i = 0; i < Words; ++i) word[i] = i < Fewer ? shorter.word[i] : sign;
    }

    int Sign() const {
        if (word[Words - 1] >> 63) return -1;
        for (const std::uint64_t w : word)
            if (w) return 1;
        return 0;
    }

    friend WrappingInteger operator+(const WrappingInteger& a, const WrappingInteger& b) {
        WrappingInteger sum;
        Wide carry = 0;
        for (int i = 0; i < Words; ++i) {
            carry += Wide{a.word[i]} + b.word[i];
            sum.word[i] = std::uint64_t(carry);
            carry >>= 64;
        }
        return sum;
    }
    friend WrappingInteger operator-(const WrappingInteger& a, const WrappingInteger& b) {
        WrappingInteger difference;
        Wide carry = 1;  // a + ~b + 1
        for (int i = 0; i < Words; ++i) {
            carry += Wide{a.word[i]} + ~b.word[i];
            difference.word[i] = std::uint64_t(carry);
            carry >>= 64;
        }
        return difference;
    }
    friend WrappingInteger operator*(const WrappingInteger& a, const WrappingInteger& b) {
        WrappingInteger product{};
#pragma GCC unroll 4
        for (int i = 0; i < Words; ++i) {
            Wide carry = 0;
#pragma GCC unroll 4
            for (int j = 0; i + j < Words; ++j) {
                carry += Wide{a.word[i]} * b.word[j] + product.word[i + j];
                product.word[i + j] = std::uint64_t(carry);
                carry >>= 64;
            }
        }
        return product;
    }

private:
    __extension__ using Wide = unsigned __int128;
};

// The product of two shorter numbers, for less than the price of longer ones.
template <int Words, int WordsOfA, int WordsOfB>
WrappingInteger<Words> Multiply(const WrappingInteger<WordsOfA>& a, const WrappingInteger<WordsOfB>& b) {
    static_assert(2 < WordsOfA && 2 < WordsOfB && Words <= WordsOfA + WordsOfB);
    __extension__ using Wide = unsigned __int128;
    WrappingInteger<Words> product{};
    for (int i = 0; i < WordsOfA; ++i) {
        Wide carry = 0;
        for (int j = 0; j < WordsOfB && i + j < Words; ++j) {
            carry += Wide{a.word[i]} * b.word[j] + product.word[i + j];
            product.word[i + j] = std::uint64_t(carry);
            carry >>= 64;
        }
        if (i + WordsOfB < Words) product.word[i + WordsOfB] = std::uint64_t(carry);
    }
    // So far, a number below 0 counted as too large by 2^(64 * its words).
    const auto subtract = [&product](const auto& number, int words, int from) {
        Wide carry = 1;
        for (int i = 0; i < words && from + i < Words; ++i) {
            carry += Wide{product.word[from + i]} + ~number.word[i];
            product.word[from + i] = std::uint64_t(carry);
            carry >>= 64;
        }
    };
    if (a.Sign() < 0) subtract(b, WordsOfB, WordsOfA);
    if (b.Sign() < 0) subtract(a, WordsOfA, WordsOfB);
    return product;
}

// Two words are a number that the compiler knows.
template <>
struct WrappingInteger<2> {
    __extension__ using Wide = unsigned __int128;
    Wide value;

    WrappingInteger(std::int64_t v, int shift) : value(Wide(v) << shift) {}  // shifts up to 127
    explicit constexpr WrappingInteger(Wide v) : value(v) {}

    int Sign() const { return value >> 127 ? -1 : value != 0; }

    friend WrappingInteger operator+(WrappingInteger a, WrappingInteger b) {
        return WrappingInteger(a.value + b.value);
    }
    friend WrappingInteger operator-(WrappingInteger a, WrappingInteger b) {
        return WrappingInteger(a.value - b.value);
    }
    friend WrappingInteger operator*(WrappingInteger a, WrappingInteger b) {
        return WrappingInteger(a.value * b.value);
    }
};

}  // namespace kyl::Math
