/*
 * Holds the reading and writing of numbers against strtod and snprintf, which set the expected
 * results. Each test begins with chosen edge cases and adds random numbers, spread so that they
 * reach both the short ways through the code and the general ones behind them. Results must agree
 * exactly, to the last bit or character.
 */
#include "kyl/platform/TextNumbers.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdio>

#include "kyl/testing/Random.h"

namespace kyl::General {
namespace {

TEST(TextScanner, ReadsRealNumbersAsTheCLibraryDoes) {
    std::vector<std::string> texts = {"-0.0",  "5.", "-.5x", ".",       "-",     "+7",
                                      "1.2.3", "1e", "1e+",  "1.5E-3 ", "1e999", " 42,"};
    Testing::Random random;
    const auto next = [&random] { return std::uint64_t(random()) << 32 | random(); };
    for (int i = 0; i < 20000; ++i) {
        // One to 19 digits, so the integers lie on both sides of 2^53, up to which the scanner
        // takes its short way.
        std::string digits = std::to_string(next()).substr(0, 1 + next() % 19);
        // The point may land before, between or behind the digits. insert changes "digits" itself,
        // so the next line uses the text with the point.
        texts.push_back((i % 2 ? "-" : "") + digits.insert(next() % (digits.size() + 1), "."));
        // Exponents up to 39 go past 22, the greatest power in the scanner's table. "E+0" adds a
        // leading zero, as in "E+039".
        texts.push_back(digits + (i % 3 ? "e-" : i % 2 ? "E+0" : "e") + std::to_string(next() % 40));
    }
    for (const std::string& text : texts) {
        char* end = nullptr;
        const double expected = std::strtod(text.c_str(), &end);
        TextScanner scanner(text);
        double value = 0.0;
        ASSERT_EQ(scanner.Take(value), end != text.c_str()) << text;
        // Compares bits because 0.0 == -0.0 would hide a lost sign. Without a number strtod
        // returns 0, and so the untouched value matches as well.
        ASSERT_EQ(std::bit_cast<std::uint64_t>(value), std::bit_cast<std::uint64_t>(expected)) << text;
        // Both must stop at the same character: "1e+" is the number 1 and leaves "e+".
        ASSERT_EQ(scanner.GetRest(), end) << text;
    }
}

TEST(TextNumbers, WritesRealNumbersAsTheCLibraryDoes) {
    std::vector<double> values = {0.0,
                                  0.5,
                                  1.5,
                                  2.5,
                                  0.125,
                                  9.5,
                                  99.995,
                                  999999.5,
                                  1e15,
                                  1e-4,
                                  1e-5,
                                  1e22,
                                  1e300,
                                  5e-324,
                                  1.0 / 3,
                                  0.1,
                                  1e19,
                                  1.8446744073709552e19,
                                  1e308,
                                  2e-16,
                                  1e14,
                                  999999999999999.9,
                                  9.9999999999999995e-5,
                                  0x1p63,
                                  INFINITY};
    Testing::Random random;
    const auto next = [&random] { return std::uint64_t(random()) << 32 | random(); };
    for (int i = 0; i < 20000; ++i) {
        // Replaces the exponent bits with 1000 to 1079, which after the bias of 1023 means sizes
        // from 2^-23 to just below 2^57.
        values.push_back(std::bit_cast<double>((next() & ~(std::uint64_t(0x7FF) << 52)) | (1000 + next() % 80) << 52));
        values.push_back(double(next() % 100'000) / 1000.0);
        // Multiples of 1/4096 are exact in binary, so real ties occur: 0.125 with two decimals
        // goes to the even 0.12.
        values.push_back(double(next() % 4096) / 4096.0);  // many lie in the middle
    }
    int precision = 0;
    for (const double size : values) {
        for (const double value : {size, -size}) {
            // Runs through 0 to 19 in a circle and carries on from value to value, so a number and
            // its negative get neighbouring precisions.
            precision = precision == 19 ? 0 : precision + 1;
            // Enough for 1e308 with 19 decimals: 309 digits, point, decimals, sign and final zero
            // make 331.
            char expected[400];
            std::string text;
            std::snprintf(expected, sizeof expected, "%.*f", precision, value);
            AppendFixed(text, value, precision);
            ASSERT_EQ(text, expected) << precision;
            text.clear();
            std::snprintf(expected, sizeof expected, "%.*g", precision, value);
            AppendSignificant(text, value, precision);
            ASSERT_EQ(text, expected) << precision;
        }
    }
}

}  // namespace
}  // namespace kyl::General
