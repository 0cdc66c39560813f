#include "kyl/platform/TextNumbers.h"

#include <gtest/gtest.h>

#include <bit>
#include <random>

namespace kyl::General {
namespace {

TEST(TextScanner, ReadsRealNumbersAsTheCLibraryDoes) {
    std::vector<std::string> texts = {"-0.0",  "5.", "-.5x", ".",       "-",     "+7",
                                      "1.2.3", "1e", "1e+",  "1.5E-3 ", "1e999", " 42,"};
    std::mt19937_64 random;
    for (int i = 0; i < 20000; ++i) {
        std::string digits = std::to_string(random()).substr(0, 1 + random() % 19);
        texts.push_back((i % 2 ? "-" : "") + digits.insert(random() % (digits.size() + 1), "."));
        texts.push_back(digits + (i % 3 ? "e-" : i % 2 ? "E+0" : "e") + std::to_string(random() % 40));
    }
    for (const std::string& text : texts) {
        char* end = nullptr;
        const double expected = std::strtod(text.c_str(), &end);
        TextScanner scanner(text);
        double value = 0.0;
        ASSERT_EQ(scanner.Take(value), end != text.c_str()) << text;
        ASSERT_EQ(std::bit_cast<std::uint64_t>(value), std::bit_cast<std::uint64_t>(expected)) << text;
        ASSERT_EQ(scanner.GetRest(), end) << text;
    }
}

}  // namespace
}  // namespace kyl::General
