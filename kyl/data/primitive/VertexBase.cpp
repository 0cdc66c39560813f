// The normal of an attribute word: which component is the largest (x, y or z: 1, 2, 3 in bits 8 and 9), whether it is
// negative (bit 7 clear), and the two others in steps of sqrt(1/2) / 1023, as 11 bits each. The largest follows from
// them. Rounding may lift a component above the largest: then both are moved back by half a step.
#include "kyl/data/primitive/VertexBase.h"

#include <algorithm>

namespace kyl::Data::Primitive {

namespace {

// The two smaller components of a unit vector reach 1 / sqrt(2), in 1023 steps.
constexpr double HighestMinor = 0.70710678118654, Step = 0.0006912089747669013;
constexpr std::uint32_t Field = 0x7FF, NotNegative = 0x80;

int Encode(double minor) {
    const double steps = minor * 1023.0 / HighestMinor + (minor > 0.0 ? 0.5 : -0.5);
    return int(std::max(-1023.0, std::min(1023.0, steps)));  // the bounds only stop what isn't a unit vector
}

int Decode(std::uint32_t field) { return int(field & Field) - (field & 0x400 ? 0x800 : 0); }

double HalfAStepBack(int code) {
    const int nearer = code > 0 ? code - 1 : code < 0 ? code + 1 : 0;
    return (nearer * 0.4999999 + code * 0.5000001) * Step;
}

signed char ToByte(double component) {
    const float scaled = 127.0f * float(component);
    return static_cast<signed char>(scaled + (scaled > 0.0f ? 0.5 : -0.5));
}

}  // namespace

void VertexBase::SetCompressedNormal(const GVector3& normal, unsigned kind) {
    const double x = std::abs(normal.x), y = std::abs(normal.y), z = std::abs(normal.z);
    const std::uint32_t axis = x > y && x > z ? 1 : y >= x && y > z ? 2 : 3;
    const std::uint32_t a = std::uint32_t(Encode(axis == 1 ? normal.y : normal.x)) & Field;
    const std::uint32_t b = std::uint32_t(Encode(axis == 3 ? normal.y : normal.z)) & Field;
    Attrib.Word = (Attrib.Word & 0x4F) | (kind & 3) << 4 | (normal[axis - 1] >= 0.0 ? NotNegative : 0) | axis << 8 |
                  a << 10 | b << 21;
}

template <std::same_as<signed char> Byte>
void VertexBase::SetCompressedNormal(const Byte (&components)[3], unsigned kind) {
    SetCompressedNormal((GVector3(components[0], components[1], components[2]) / 127.0).Normalized(), kind);
}
template void VertexBase::SetCompressedNormal(const signed char (&)[3], unsigned);

short VertexBase::GetCompressedNormal(GVector3& normal) const {
    normal = {};
    const std::uint32_t axis = Attrib.Word >> 8 & 3;
    if (axis == 0) return -1;

    const int codeA = Decode(Attrib.Word >> 10), codeB = Decode(Attrib.Word >> 21);
    double a = codeA * Step, b = codeB * Step, rest = 1.0 - (a * a + b * b);
    if (a * a >= rest || b * b >= rest) {
        a = HalfAStepBack(codeA), b = HalfAStepBack(codeB);
        rest = 1.0 - (a * a + b * b);
    }
    const double largest = std::sqrt(std::max(0.0, rest));
    normal[axis - 1] = Attrib.Word & NotNegative ? largest : -largest;
    normal[axis == 1 ? 1 : 0] = a;
    normal[axis == 3 ? 1 : 2] = b;
    return short(Attrib.Word >> 4 & 3);
}

GVector3 VertexBase::GetCompressedNormal() const {
    GVector3 normal;
    GetCompressedNormal(normal);
    return normal;
}

int VertexBase::GetCompressedNormal(signed char& x, signed char& y, signed char& z) const {
    GVector3 normal;
    const int kind = GetCompressedNormal(normal);
    x = ToByte(normal.x), y = ToByte(normal.y), z = ToByte(normal.z);
    return kind;
}

void VertexBase::InvertCompressedNormal() {
    const std::uint32_t a = (0u - (Attrib.Word >> 10)) & Field, b = (0u - (Attrib.Word >> 21)) & Field;
    Attrib.Word = ((Attrib.Word & 0x3FF) ^ NotNegative) | a << 10 | b << 21;
}

std::uint32_t VertexAttribOld::Convert() const {
    if (Word >> 8 == 0) return Word;
    VertexBase vertex;
    vertex.Attrib = Word;
    const auto component = [this](int bit) { return static_cast<signed char>(Word >> bit & 0xFF); };
    vertex.SetCompressedNormal({component(8), component(16), component(24)}, Word >> 4);
    return vertex.Attrib;
}

}  // namespace kyl::Data::Primitive
