// The largest component follows from the two others, which never exceed sqrt(1/2). Rounding may lift them just above:
// then the largest would come out smaller than they are, so both are moved back by half a step.
#include "kyl/math/CompressedVector32Bits.h"

#include "kyl/math/Matrix3x3.h"

namespace kyl::Math::Algebra {

namespace {

// Of files written long ago: these digits are part of the format.
constexpr double StepsPerUnit = 5791.911644699011, Step = 0.00017265456749763095;
constexpr double HighestMinor = 0.70710678109, ClampedMinor = 0.7071067811899998;
constexpr std::uint32_t Field = 0x3FFF, NotNegative = 1u << 30;

std::uint32_t Encode(double minor) {
    if (minor >= HighestMinor) minor = ClampedMinor;
    const double steps = minor * StepsPerUnit + (minor > 0.0 ? 0.5 : -0.5);
    return std::uint32_t(std::int32_t(std::max(steps, -8192.0))) &
           Field;  // the bound only stops vectors that are too long
}

int Decode(std::uint32_t field) { return int(field & Field) - (field & 0x2000 ? 0x4000 : 0); }

double HalfAStepBack(int code) {
    const int nearer = code > 0 ? code - 1 : code < 0 ? code + 1 : 0;
    return (nearer * 0.4999999 + code * 0.5000001) * Step;
}

}  // namespace

void CompressedVector32Bits::VectorSet(const GVector3& v) {
    m_Word = 0;
    if (!v.IsValid()) return;
    const double x = std::abs(v.x), y = std::abs(v.y), z = std::abs(v.z);
    const std::uint32_t axis = x > y && x > z ? 1 : y > x && y > z ? 2 : 3;
    const double a = axis == 1 ? v.y : v.x, b = axis == 3 ? v.y : v.z;
    m_Word = (v[axis - 1] >= 0.0 ? NotNegative : 0) | axis << 28 | Encode(b) << 14 | Encode(a);
}

int CompressedVector32Bits::VectorGet(GVector3& v) const {
    v = {};
    const std::uint32_t axis = m_Word >> 28 & 3;
    if (axis == 0) return 1;

    const int codeA = Decode(m_Word), codeB = Decode(m_Word >> 14);
    double a = codeA * Step, b = codeB * Step, rest = 1.0 - a * a - b * b;
    if (a * a >= rest || b * b >= rest) {
        a = HalfAStepBack(codeA), b = HalfAStepBack(codeB);
        rest = 1.0 - a * a - b * b;
    }
    const double largest = std::sqrt(std::max(0.0, rest));
    v[axis - 1] = m_Word & NotNegative ? largest : -largest;
    v[axis == 1 ? 1 : 0] = a;
    v[axis == 3 ? 1 : 2] = b;
    return 0;
}

CompressedVector32Bits& CompressedVector32Bits::operator*=(const Matrix3x3& rotation) {
    GVector3 v;
    if (VectorGet(v) == 0) VectorSet(rotation * v);
    return *this;
}

}  // namespace kyl::Math::Algebra
