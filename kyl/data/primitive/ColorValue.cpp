// Steps of a value: 126 equal parts of the range. On the logarithmic scale the parts are equal for ln(v - min + 1), so
// that the steps are finest near the lower bound and a range may touch or cross 1.
#include "kyl/data/primitive/ColorValue.h"

#include <cmath>

namespace kyl::Data::Primitive {
namespace {

constexpr double Steps = 126.0;  // of a compressed value; 127 stands for none

bool IsLogarithmic(double min, double max) {
    return (min > 0.0 && max / 10.0 > min) || (min < 0.0 && max < 0.0 && max > min / 10.0);
}

// Truncated, as its low byte. What no integer can hold counts as 0.
std::uint8_t ByteOf(float component) {
    const float scaled = component * 255.0f;
    return std::abs(scaled) < 2147483648.0f ? std::uint8_t(std::int32_t(scaled)) : std::uint8_t(0);
}

}  // namespace

std::uint8_t ColorValue::SetCompressedValue(float value, float min, float max) {
    const double v = value, low = min, high = max, margin = (high - low) * 0.01;
    std::uint8_t code = NoCode;
    if (v < low) {
        if (low - v < margin) code = 0;
    } else if (v > high) {
        if (v - high < margin) code = std::uint8_t(Steps);
    } else if (v >= low && v <= high) {  // false for NaN
        double step = 0.0;
        if (IsLogarithmic(low, high)) {
            step = Steps * std::log(v - low + 1.0) / std::log(high - low + 1.0);
        } else if (low != high) {
            step = Steps * (v - low) / (high - low);
        }
        code = std::uint8_t(std::ceil(step - 0.5));  // the nearest; a tie goes down
    }
    SetCompressedValue(code);
    return code;
}

float ColorValue::GetCompressedValue(float min, float max) const {
    if (!IsColour()) return NotCompressed;
    const int code = GetValueComp127();
    if (code == NoCode) return NoValue;

    const double low = min, high = max, part = code / Steps;
    if (!IsLogarithmic(low, high)) return float(low + (high - low) * part);
    return float(std::min(std::pow(high - low + 1.0, part) + low - 1.0, high));
}

void ColorValue::SetRGB(float r, float g, float b) { SetRGB(ByteOf(r), ByteOf(g), ByteOf(b)); }

int ColorValue::GetRGB(std::uint32_t& r, std::uint32_t& g, std::uint32_t& b) const {
    std::uint8_t bytes[3];
    const int result = GetRGB(bytes);
    r = bytes[0], g = bytes[1], b = bytes[2];
    return result;
}

int ColorValue::GetRGB(float& r, float& g, float& b) const {
    if (!IsColour()) {
        r = g = b = 0.5f;
        return 1;
    }
    std::uint8_t bytes[3];
    GetRGB(bytes);
    r = float(bytes[0]) / 255.0f, g = float(bytes[1]) / 255.0f, b = float(bytes[2]) / 255.0f;
    return 0;
}

}  // namespace kyl::Data::Primitive
