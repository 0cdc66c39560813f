// Colours for values from 0 to 1, in 256 steps. What lies outside counts as the nearer end. What wasn't measured is
// grey: NaN, and whatever a division by a range has left of ColorValue::NoValue.
//
//     for (MeshVertex* v : mesh.GetVertices())  // of an inspected mesh: from blue at -range to red at range
//         v->Colour = Colormap::BlueWhiteRed(0.5 + 0.5 * v->Colour.GetValueFloat() / range);
//     mesh.Convert().SetType(GPolyhedron::RgbColor);  // now PLY and OBJ files have the colours
#pragma once

#include "kyl/data/primitive/ColorValue.h"

namespace kyl::Graphics {

struct Colormap {
    using ColorValue = Data::Primitive::ColorValue;

    static ColorValue BlueWhiteRed(double t);  // for deviations to either side
    static ColorValue Cividis(double t);       // blue to yellow, alike for the colour-blind
    static ColorValue Inferno(double t);       // black over red to yellow
    static ColorValue Turbo(double t);         // a rainbow
    static ColorValue Viridis(double t);       // violet over green to yellow
};

}  // namespace kyl::Graphics
