/*
 * Turns a number into one of 256 colours. Each map passes its value to Show, which sorts out what
 * wasn't measured, clamps the rest and picks a step; the map then supplies the colour of that
 * step, by a formula or from a table.
 */
#include "kyl/graphics/Colormap.h"

#include <algorithm>
#include <cmath>

#include "kyl/graphics/ColormapTables_internal.h"

namespace kyl::Graphics {

using Data::Primitive::ColorValue;

namespace {

// No measured value comes so far, and NoValue stays beyond it with any range up to 1e12.
constexpr double Unmeasured = 1e25;

ColorValue ColorOf(const ColormapTables::Colour& rgb) {
    ColorValue colour;
    colour.SetRGB(rgb[0], rgb[1], rgb[2]);
    return colour;
}

template <class ColorOfStep>
ColorValue Show(double t, const ColorOfStep& colorOfStep) {
    // NaN fails this comparison too and falls through to grey. The product is cut off, so 0.5
    // gives step 127, 0.999 gives 254, and only the end itself gives 255.
    if (std::abs(t) < Unmeasured) return colorOfStep(int(std::clamp(t, 0.0, 1.0) * 255));
    ColorValue grey;
    grey.SetRGB(0x808080);
    return grey;
}

ColorValue ShowBy(const ColormapTables::Colour (&table)[256], double t) {
    return Show(t, [&](int step) { return ColorOf(table[step]); });
}

}  // namespace

ColorValue Colormap::BlueWhiteRed(double t) {
    return Show(t, [](int step) {
        // Goes from 0 at both ends to 1 at steps 127 and 128, so the two halves meet in white
        // without a jump.
        const float white = float(std::min(step, 255 - step)) / 127;
        return step < 128 ? ColorOf({white, white, 1.0f}) : ColorOf({1.0f, white, white});
    });
}

ColorValue Colormap::Cividis(double t) { return ShowBy(ColormapTables::Cividis, t); }
ColorValue Colormap::Inferno(double t) { return ShowBy(ColormapTables::Inferno, t); }
ColorValue Colormap::Turbo(double t) { return ShowBy(ColormapTables::Turbo, t); }
ColorValue Colormap::Viridis(double t) { return ShowBy(ColormapTables::Viridis, t); }

}  // namespace kyl::Graphics
