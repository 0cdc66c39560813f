#include "kyl/graphics/Colormap.h"

#include <algorithm>

#include "kyl/graphics/ColormapTables_internal.h"

namespace kyl::Graphics {

using Data::Primitive::ColorValue;

namespace {

int StepOf(double t) { return t > 0.0 ? int(std::min(t, 1.0) * 255) : 0; }

ColorValue ColourOf(const ColormapTables::Colour& rgb) {
    ColorValue colour;
    colour.SetRGB(rgb[0], rgb[1], rgb[2]);
    return colour;
}

}  // namespace

ColorValue Colormap::BlueWhiteRed(double t) {
    const int step = StepOf(t);
    const float white = float(std::min(step, 255 - step)) / 127;
    return step < 128 ? ColourOf({white, white, 1.0f}) : ColourOf({1.0f, white, white});
}

ColorValue Colormap::Cividis(double t) { return ColourOf(ColormapTables::Cividis[StepOf(t)]); }
ColorValue Colormap::Inferno(double t) { return ColourOf(ColormapTables::Inferno[StepOf(t)]); }
ColorValue Colormap::Turbo(double t) { return ColourOf(ColormapTables::Turbo[StepOf(t)]); }
ColorValue Colormap::Viridis(double t) { return ColourOf(ColormapTables::Viridis[StepOf(t)]); }

}  // namespace kyl::Graphics
