/*
 * Pins down how text is converted, formatted and parsed, largely by running tables of inputs
 * against exact results. Functions that work in place get a writable std::string copy of each
 * input, since they overwrite the characters they are given.
 */
#include "kyl/platform/Text.h"

#include <gtest/gtest.h>

#include <regex>
#include <sstream>

namespace kyl::General {
namespace {

// A byte outside any valid sequence is read as Latin-1 and becomes the code point of its own
// value: E2 82, which lacks its third byte, gives U+00E2 U+0082.
TEST(Text, EveryInputBecomesValidUtf8) {
    const struct {
        const char* name;
        std::string bytes;
        std::wstring points;
    } cases[] = {
        {"plain", "abc", L"abc"},
        {"two, three and four bytes", "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80", L"\u00E9\u20AC\U0001F600"},
        {"Latin-1", "caf\xE9", L"caf\u00E9"},
        {"cut short", "\xE2\x82", L"\u00E2\u0082"},
        {"a longer spelling than needed", "\xC0\xAF", L"\u00C0\u00AF"},
        {"half of a surrogate pair", "\xED\xA0\x80", L"\u00ED\u00A0\u0080"},
        {"beyond the last code point", "\xF4\x90\x80\x80", L"\u00F4\u0090\u0080\u0080"},
    };
    for (const auto& [name, bytes, points] : cases) {
        SCOPED_TRACE(name);
        const KylString text(bytes);
        EXPECT_EQ(text.ToWide(), points);
        EXPECT_EQ(Utf8ToWideString(bytes), points);
        EXPECT_EQ(KylString(points), text);
    }
    EXPECT_TRUE(KylString(static_cast<const char*>(nullptr)).IsEmpty());
}

TEST(Text, FormatTakesAllKindsOfTextAndNumbers) {
    EXPECT_EQ(KylString::Format("%s|%s|%s|%s", "\xC3\xA9", L"\u00E9", KylString("\xE9"), std::string("e")),
              KylString("\xC3\xA9|\xC3\xA9|\xC3\xA9|e"));
    // -1 under %x keeps its 32 bits, ffffffff. 2.346 under %5.2f is padded to " 2.35", hence the
    // two spaces in the result.
    EXPECT_EQ(
        KylString::Format("%d %u %x %ld %5.2f|%-4d|%c%%", -1, 4000000000u, -1, std::int64_t(1) << 40, 2.346, 7, 'x'),
        KylString("-1 4000000000 ffffffff 1099511627776  2.35|7   |x%"));
    EXPECT_EQ(KylString::Format("%G %E %.15g", 1e-7, 12.5, 0.1), KylString("1E-07 1.250000E+01 0.1"));
    // A percent sign inside an argument is copied and never read as a conversion.
    EXPECT_EQ(KylString::Format("%s", "100%s"), KylString("100%s"));
    EXPECT_THROW(KylString::Format("%s and %s", "one"), std::runtime_error);

    // The argument is converted to what the format asks for: 2.9 under %d is cut to 2, and 1e99,
    // which fits no int, becomes 0, here padded to the width 3 that %*d takes from the arguments.
    EXPECT_EQ(KylString::Format("%.1f%% %d %s %s %*d %g", 3, 2.9, 7, 0.5, 3, 1e99, -1),
              KylString("3.0% 2 7 0.5   0 -1"));

    enum class Colour : std::uint8_t { Red = 3 };
    // The enumerator prints as the number 3, although its underlying type is a character type, and
    // 0.1f isn't widened to the digits of a double.
    EXPECT_EQ(
        KylStringUtils::FormatBraces("{} {} {} {} {} {:.2f} {:>3}", L"\u00E9", 0.1f, 0.1, true, 'c', 1.0, Colour::Red),
        "\xC3\xA9 0.1 0.1 true c 1.00   3");
    EXPECT_THROW(KylStringUtils::FormatBraces("{} and {}", "one"), std::runtime_error);
}

TEST(Text, ReplaceGoesOnBehindWhatItPutIn) {
    KylString text("aXbXX");
    text.Replace("X", "XY");
    EXPECT_EQ(text, KylString("aXYbXYXY"));
    // An empty pattern matches nowhere, so the text stays as it is.
    text.Replace("", "no");
    EXPECT_EQ(text, KylString("aXYbXYXY"));
    text.Replace("XY", "");
    EXPECT_EQ(text, KylString("ab"));
}

TEST(Text, LineEndsBecomeOneLineFeed) {
    // A lone carriage return counts as a line end just at the very end: "a\r" changes, "a\rb"
    // doesn't.
    for (const auto& [before, after] : {std::pair{"a\r\n", "a\n"},
                                        {"a\n", "a\n"},
                                        {"a\r", "a\n"},
                                        {"a\rb", "a\rb"},
                                        {"a\r\nb\r\n", "a\nb\n"},
                                        {"", ""}}) {
        std::string line = before;
        KylStringUtils::ConvertEndLines(line.data());
        // Compared up to the terminating null, because line.size() doesn't follow when the text
        // gets shorter.
        EXPECT_STREQ(line.c_str(), after);
    }
}

TEST(Text, WholeFieldsAreNumbers) {
    for (const char* yes : {"1", "-1.5", "+.5", "1.", "1e5", "-2.5E-03\r\n", "  7 ", "1e999"})
        EXPECT_TRUE(KylStringUtils::IsNumber(yes)) << yes;
    // Hexadecimal, inf and nan are refused, though strtod would take them.
    for (const char* no : {"", " ", "\n", "-", "+-1", "1 2", "1e", "0x10", "inf", "nan", "1,5", "e5", "1.2.3"})
        EXPECT_FALSE(KylStringUtils::IsNumber(no)) << no;
}

TEST(Text, FilterLeavesTheNumbersOfALine) {
    const std::pair<const char*, std::vector<double>> cases[] = {
        {"1.5 -2e3\t+4E-1\n", {1.5, -2000, 0.4}},
        {"F(POINT)=FEAT/POINT,CART, 1.0,2.0, 3.0,0,0,1", {1, 2, 3, 0, 0, 1}},
        {"one; 2.e1 ee 3", {20, 3}},
    };
    for (const auto& [before, numbers] : cases) {
        std::string line = before;
        Utilities::FilterString(line.data());
        std::istringstream stream(line);
        std::vector<double> found;
        // Reading stops at the first thing that isn't a number, so a letter left behind would cost
        // all numbers after it.
        for (double d; stream >> d;) found.push_back(d);
        EXPECT_EQ(found, numbers) << line;
        EXPECT_EQ(line.size(), std::string(before).size());
    }
}

TEST(Text, NamesFromGenerateUUIDAreRandom) {
    const std::string name = KylStringUtils::GenerateUUID().ToUTF8();
    EXPECT_TRUE(
        std::regex_match(name, std::regex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}")))
        << name;
    EXPECT_NE(name, KylStringUtils::GenerateUUID().ToUTF8());
}

}  // namespace
}  // namespace kyl::General
