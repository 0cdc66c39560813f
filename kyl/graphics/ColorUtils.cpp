// Both ways lead over linear RGB and CIE XYZ, by the formulas of IEC 61966-2-1 (sRGB) and CIE 15.
#include "kyl/graphics/ColorUtils.h"

#include <algorithm>
#include <cmath>

#include "kyl/math/GPointDouble.h"

namespace kyl::ColorUtils {

namespace {

// L*a*b* goes with the cube root of the light, but below the knee linearly.
constexpr double Knee = 6.0 / 29.0, Slope = 24389.0 / 27.0;

// The knee is compared as a cube, about 0.008856, since v is still light here. Black gives 16 /
// 116, which RGB2LAB turns into L = 0.
double Compress(double v) { return v > Knee * Knee * Knee ? std::cbrt(v) : (Slope * v + 16.0) / 116.0; }
// The inverse of Compress; it compares f with the knee itself, as f is already a root.
double Expand(double f) { return f > Knee ? f * f * f : (116.0 * f - 16.0) / Slope; }

double ToLinear(double channel) {
    const double c = channel / 255.0;
    return c > 0.04045 ? std::pow((c + 0.055) / 1.055, 2.4) : c / 12.92;
}

unsigned ToChannel(double linear) {
    const double c = linear > 0.0031308 ? 1.055 * std::pow(linear, 1.0 / 2.4) - 0.055 : 12.92 * linear;
    // NaN fails the comparison and gives 0. The upper limit is applied before the conversion,
    // because a double that doesn't fit into unsigned is undefined there.
    return c > 0.0 ? unsigned(255.0 * std::min(c, 1.0)) : 0;
}

}  // namespace

GPointDouble RGB2LAB(const GPointDouble& rgb) {
    const GVector3 linear(ToLinear(rgb.x), ToLinear(rgb.y), ToLinear(rgb.z));
    // X and Z are divided by those of the white point, whose Y is 1. White thus gives three equal
    // values, and a and b vanish.
    const double x = Compress(Dot({0.4124564, 0.3575761, 0.1804375}, linear) / 0.95047);
    const double y = Compress(Dot({0.2126729, 0.7151522, 0.0721750}, linear));
    const double z = Compress(Dot({0.0193339, 0.1191920, 0.9503041}, linear) / 1.08883);
    return {116.0 * y - 16.0, 500.0 * (x - y), 200.0 * (y - z)};
}

void RGB2LAB(double r, double g, double b, double& L, double& a, double& bStar) {
    const GPointDouble lab = RGB2LAB(GPointDouble(r, g, b));
    L = lab.x, a = lab.y, bStar = lab.z;
}

Lab RGB2LAB(const unsigned& rgb) {
    Lab lab;
    // Shifts bind tighter than &, so each channel is shifted down first and then masked.
    RGB2LAB(rgb & 255, rgb >> 8 & 255, rgb >> 16 & 255, lab.L, lab.a, lab.b);
    return lab;
}

unsigned LAB2RGB(const Lab& lab) {
    const double y = (lab.L + 16.0) / 116.0;
    const GVector3 xyz(Expand(y + lab.a / 500.0), Expand(y), Expand(y - lab.b / 200.0));  // as parts of white
    // The coefficients already contain the white point. Each row adds up to 1, so white gives 1 in
    // each channel.
    const unsigned red = ToChannel(Dot({3.080341988280461, -1.5373989694887855, -0.5429430187916751}, xyz));
    const unsigned green = ToChannel(Dot({-0.9211783961651236, 1.875929983695176, 0.04524841246994758}, xyz));
    const unsigned blue = ToChannel(Dot({0.05288129287554325, -0.20401120612390997, 1.1511299132483668}, xyz));
    return red | green << 8 | blue << 16;
}

}  // namespace kyl::ColorUtils
