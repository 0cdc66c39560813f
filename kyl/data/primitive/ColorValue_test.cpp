#include "kyl/data/primitive/ColorValue.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

namespace kyl::Data::Primitive {
namespace {

ColorValue Colour(std::uint8_t r, std::uint8_t g, std::uint8_t b) {
    ColorValue word;
    word.SetRGB(r, g, b);
    return word;
}

TEST(ColorValue, WordsOfValuesAndColours) {
    ColorValue word;
    EXPECT_EQ(word.GetType(), ColorValue::Type::Value);
    EXPECT_EQ(word.GetValueComp127(), -1);
    EXPECT_EQ(word.GetColorRef(), 0);
    std::uint8_t rgb[3];
    EXPECT_EQ(word.GetRGB(rgb), 1);
    EXPECT_TRUE(rgb[0] == 128 && rgb[1] == 128 && rgb[2] == 128);

    word.SetValueFloat(1.0f);
    EXPECT_EQ(word.Word, 0x3F800000u);
    word.SetValueFloat(std::nextafter(1.0f, 2.0f));
    EXPECT_EQ(word.GetValueFloat(), 1.0f);

    word = Colour(10, 20, 30);
    EXPECT_EQ(word.Word, 0x1E140AFFu);
    EXPECT_EQ(word.GetColorRef(), 0x001E140A);
    EXPECT_EQ(word.GetValueFloat(), ColorValue::NoValue);
    EXPECT_EQ(word.GetValue(0.0f, 1.0f), ColorValue::NoValue);
    ColorValue other;
    other.SetRGB(0x001E140A);
    EXPECT_EQ(other, word);
    EXPECT_LT(ColorValue(), word);

    // Each part stays when the other one changes.
    word.SetCompressedValue(5);
    EXPECT_EQ(word.GetColorRef(), 0x001E140A);
    word.SetRGB(std::uint8_t(200), std::uint8_t(0), std::uint8_t(255));
    EXPECT_EQ(word.GetValueComp127(), 5);
    word.SetRGB(0x102030u, 0x40u, 0x50u);
    EXPECT_EQ(word.Word, 0x50403000u | 5u << 1 | 1u);
}

TEST(ColorValue, KnowsWhetherItHasAValue) {
    ColorValue word;
    for (const float value : {0.0f, -3.5f, 1e30f, ColorValue::NoValue, -ColorValue::NoValue, NAN}) {
        word.SetValueFloat(value);
        EXPECT_EQ(word.HasValue(), std::abs(value) < 1e36f) << value;
    }
    word.SetRGB(255, 0, 0);
    EXPECT_EQ(word, Colour(255, 0, 0));
    EXPECT_FALSE(word.HasValue());
    word.SetCompressedValue(5);
    EXPECT_TRUE(word.HasValue());
}

TEST(ColorValue, ColoursAsFloatsComeBack) {
    for (int i = 0; i < 256; ++i) {
        float r, g, b;
        EXPECT_EQ(Colour(std::uint8_t(i), 0, 255).GetRGB(r, g, b), 0);
        ColorValue back;
        back.SetRGB(r, g, b);
        EXPECT_EQ(back, Colour(std::uint8_t(i), 0, 255));
    }
    ColorValue word;
    word.SetRGB(0.5f, NAN, 1e30f);
    EXPECT_EQ(word, Colour(127, 0, 0));
}

TEST(ColorValue, StepsOfAValue) {
    const struct {
        float value, min, max;
        int code;
        float decoded;
    } cases[] = {
        {63.5f, 0, 126, 63, 63},
        {-0.5f, 0, 100, 0, 0},
        {-5, 0, 100, 127, ColorValue::NoValue},
        {100.5f, 0, 100, 126, 100},
        {105, 0, 100, 127, ColorValue::NoValue},
        {1000, 1, 1000, 126, 1000},
        {1, 1, 1000, 0, 1},
        {31.6227766f, 1, 1000, 63, 31.6227766f},  // halfway on the logarithmic scale
        {-1, -1000, -1, 126, -1},
        {3, 3, 3, 0, 3},
        {NAN, 0, 1, 127, ColorValue::NoValue},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ColorValue word;
        EXPECT_EQ(word.GetCompressedValue(c.min, c.max), ColorValue::NotCompressed);
        EXPECT_EQ(word.SetCompressedValue(c.value, c.min, c.max), c.code);
        EXPECT_EQ(word.GetValueComp127(), c.code);
        EXPECT_FLOAT_EQ(word.GetValue(c.min, c.max), c.decoded);
    }
    for (const auto& [min, max] : {std::pair(-3.0f, 8.0f), std::pair(0.1f, 500.0f), std::pair(-90.0f, -0.5f)}) {
        for (int code = 0; code < 127; ++code) {
            ColorValue word;
            word.SetCompressedValue(std::uint8_t(code));
            EXPECT_EQ(word.SetCompressedValue(word.GetCompressedValue(min, max), min, max), code);
        }
    }
}

TEST(ColorValue, AValueReadsAsGreyInEveryForm) {
    std::array<std::uint32_t, 3> whole;
    EXPECT_EQ(Colour(1, 2, 255).GetRGB(whole[0], whole[1], whole[2]), 0);
    EXPECT_EQ(whole, (std::array{1u, 2u, 255u}));
    EXPECT_EQ(ColorValue().GetRGB(whole[0], whole[1], whole[2]), 1);
    EXPECT_EQ(whole, (std::array{128u, 128u, 128u}));
    std::array<float, 3> parts;
    EXPECT_EQ(ColorValue().GetRGB(parts[0], parts[1], parts[2]), 1);
    EXPECT_EQ(parts, (std::array{0.5f, 0.5f, 0.5f}));
}

}  // namespace
}  // namespace kyl::Data::Primitive
