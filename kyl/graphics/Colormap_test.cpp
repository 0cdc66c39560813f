/*
 * Checks the colour maps at their ends, in the middle and for values that weren't measured, and
 * then the conversion to L*a*b* and back. Expected colours are written as packed numbers: whole
 * words with flags for the maps, three channels for the conversions.
 */
#include "kyl/graphics/Colormap.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/graphics/ColorUtils.h"

namespace kyl::Graphics {
namespace {

TEST(Colormap, EndsAndMiddles) {
    const struct {
        Colormap::ColorValue colour;
        unsigned word;  // blue, green, red, flags
    } cases[] = {
        {Colormap::BlueWhiteRed(0.0), 0xFF0000FF},  {Colormap::BlueWhiteRed(0.5), 0xFFFFFFFF},
        {Colormap::BlueWhiteRed(1.0), 0x0000FFFF},  {Colormap::BlueWhiteRed(0.999), 0x0202FFFF},
        {Colormap::BlueWhiteRed(-3.0), 0xFF0000FF}, {Colormap::Viridis(1e9), 0x24E7FDFF},
        {Colormap::Inferno(0.0), 0x030000FF},       {Colormap::Cividis(0.0), 0x4D2200FF},
        {Colormap::Turbo(1.0), 0x02047AFF},
    };
    for (const auto& c : cases) EXPECT_EQ(c.colour.Word, c.word) << "case " << &c - cases;
}

TEST(Colormap, WhatWasNotMeasuredIsGrey) {
    constexpr double none = Colormap::ColorValue::NoValue;
    // The value without a measurement is scaled as a caller would do it, to either side and with
    // very small and large ranges. Each result has to stay recognizable.
    for (const double range : {1e-6, 0.5, 1000.0, 1e9})
        for (const double t : {0.5 + 0.5 * none / range, (-none - range) / (2 * range), double(NAN)})
            EXPECT_EQ(Colormap::BlueWhiteRed(t).GetColorRef(), 0x808080) << t;
    EXPECT_EQ(Colormap::Turbo(none).GetColorRef(), 0x808080);
}

TEST(ColorUtils, KnownColoursAndTheWayBack) {
    using namespace ColorUtils;
    // The highest byte of the red is filled on purpose: it mustn't change the result.
    const Lab red = RGB2LAB(0xAB0000FFu), white = RGB2LAB(0xFFFFFFu), black = RGB2LAB(0u);
    EXPECT_NEAR(red.L, 53.24, 0.01);
    EXPECT_NEAR(red.a, 80.09, 0.01);
    EXPECT_NEAR(red.b, 67.20, 0.01);
    EXPECT_LT(std::hypot(white.L - 100, white.a, white.b), 4e-5);
    EXPECT_EQ(std::hypot(black.L, black.a, black.b), 0.0);
    EXPECT_EQ(LAB2RGB(red), 0x0000FFu);
    // Red and blue end just below 255 and are cut off to 254.
    EXPECT_EQ(LAB2RGB(white), 0xFEFFFEu);
    // The odd stride samples the whole cube while all three channels keep varying. Each may come
    // back at most one step off.
    for (unsigned rgb = 0; rgb <= 0xFFFFFF; rgb += 9973) {
        const unsigned back = LAB2RGB(RGB2LAB(rgb));
        for (const int shift : {0, 8, 16}) ASSERT_NEAR(back >> shift & 255, rgb >> shift & 255, 1) << rgb;
    }
    // Too light, too dark and NaN: the channels are clamped, and NaN counts as black.
    EXPECT_EQ(LAB2RGB({200, 0, 0}), 0xFFFFFFu);
    EXPECT_EQ(LAB2RGB({-50, 0, 0}), 0u);
    EXPECT_EQ(LAB2RGB({NAN, 0, 0}), 0u);
}

}  // namespace
}  // namespace kyl::Graphics
