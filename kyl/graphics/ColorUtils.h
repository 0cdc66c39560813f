// Between sRGB colours and CIE L*a*b*, in which distances tell how different colours look. The white point is D65.
// Packed colours are 0x00BBGGRR; their highest byte isn't read.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::ColorUtils {

struct Lab {
    double L = 0.0;  // from 0 for black to 100 for white
    double a = 0.0;  // from green to red
    double b = 0.0;  // from blue to yellow
};

// Channels go from 0 to 255.
void RGB2LAB(double r, double g, double b, double& L, double& a, double& bStar);
GPointDouble RGB2LAB(const GPointDouble& rgb);
Lab RGB2LAB(const unsigned& rgb);

// Channels that sRGB can't show are clamped, and NaN gives 0. They are cut off, not rounded: a colour may come back one
// step darker.
unsigned LAB2RGB(const Lab& lab);

}  // namespace kyl::ColorUtils
