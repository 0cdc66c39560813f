// Tests for parallel and perpendicular vectors, relative to their lengths. A unit vector is stored in few bits: the
// angles that it makes with two axes, and three signs.
#include "kyl/math/GVector3.h"

#include <cassert>
#include <cstdlib>
#include <numbers>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/Trigo.h"

namespace kyl::Math::Algebra {

using Utility::EPSIL_DBLE;
using Utility::ZERO_DBLE;

bool operator==(const GVector3& a, const GVector3& b) { return Utility::EqualR(GPointDouble(a), GPointDouble(b)); }

// Puts a 1 wherever v has a 0, so each product in the dot product vanishes: (1, 0, 0) gives (0, 1,
// 1). Only when no component is 0 does w stay null; then dividing by v.z is possible, and (1, 2,
// 3) gives (1, 1, -1).
GVector3 GVector3::FindOrthogonal(const GVector3& v) {
    GVector3 w(v.x == 0.0, v.y == 0.0, v.z == 0.0);
    if (w.equals({})) w = {1.0, 1.0, (-v.x - v.y) / v.z};
    return w.Normalized();
}

// A tol of 0 stands for the default, so it can't ask for an exact test.
bool GVector3::IsCollinear(const GVector3& a, const GVector3& b, double tol) {
    const double lengths = a.Length() * b.Length();
    return lengths != 0.0 && std::abs(Dot(a, b)) / lengths > std::abs(tol == 0.0 ? 1.0 - EPSIL_DBLE : tol);
}

bool GVector3::IsPerpendicular(const GVector3& a, const GVector3& b, double tol) {
    const double lengths = a.Length() * b.Length();
    return lengths != 0.0 && std::abs(Dot(a, b)) / lengths < std::abs(tol == 0.0 ? EPSIL_DBLE : tol);
}

// Divides by the largest components instead of the lengths, which saves the roots. The quotient
// can reach three times the cosine, as for (1, 1, 1) with itself, so near the tolerance the answer
// may differ from that of IsPerpendicular.
int GVector3::ProdScalPerp(double& dot, const GVector3& a, const GVector3& b, double tol) {
    const double maxA = a.MaxAbs(), maxB = b.MaxAbs();
    if (maxA < ZERO_DBLE || maxB < ZERO_DBLE) {
        dot = 0.0;
        return 1;
    }
    dot = Dot(a, b);
    return std::abs(dot) / (maxA * maxB) < (tol == 0.0 ? EPSIL_DBLE : tol);
}

int GVector3::VectProdParal(const GVector3& a, const GVector3& b, double tol) {
    // Taken before the product is stored, so that a or b may be this vector itself.
    const double maxA = a.MaxAbs(), maxB = b.MaxAbs();
    if (maxA < ZERO_DBLE || maxB < ZERO_DBLE) return 1;
    *this = Cross(a, b);
    return MaxAbs() / (maxA * maxB) < (tol == 0.0 ? EPSIL_DBLE : tol);
}

bool GVector3::OrientAlongHighestAbsValue() {
    const double highest = MaxAbs();
    // In a tie one negative component is enough to turn the vector: (1, -1, 0) becomes (-1, 1, 0).
    if (highest == 0.0 || (x != -highest && y != -highest && z != -highest)) return false;
    *this = -*this;
    return true;
}

GVector3 GVector3::RandomPointOnSphere() {
    const auto random = [] { return ((std::rand() >> 16) & 0x7fff) / 32767.0; };
    const double theta = random() * 2.0 * std::numbers::pi;
    // Equal steps of height cut equal areas from a sphere, so the cosine is drawn evenly. An
    // evenly drawn angle would crowd the points at the poles.
    const double cosine = std::clamp(random() * 2.0 - 1.0, -1.0, 1.0);
    const double sine = std::sin(std::acos(cosine));
    return GVector3(sine * std::sin(theta), sine * std::cos(theta), cosine).Normalized();
}

// The code holds, from its lowest bit: the angle of |y|, that of |x| with the odd bit, a bit that is always 0, and the
// signs of z, y and x.
namespace {

constexpr double QuarterTurn = std::numbers::pi / 2.0;

struct CodeWidths {
    explicit CodeWidths(int bits) : y((bits - 3) / 2), x(bits - y - 3) { assert(bits >= 5 && bits <= 31); }
    // y must be declared before x: members are initialised in this order, and x is computed from
    // y. For 12 bits, y gets 4 and x gets 5.
    int y, x;
};
constexpr unsigned Largest(int width) { return (1u << width) - 1u; }

}  // namespace

// Expects a vector of length 1. The size of z isn't stored, only its sign.
unsigned GVector3::NormalCompress(int bits) const {
    const CodeWidths width(bits);
    const auto quantise = [](double cosine, int w) {
        return unsigned(Trigo::FastACos(std::abs(cosine)) / QuarterTurn * Largest(w) + 0.5);
    };
    const unsigned signs = (x < 0.0 ? 8u : 0u) + (y < 0.0 ? 4u : 0u) + (z < 0.0 ? 2u : 0u);
    return (((signs << width.x) + quantise(x, width.x)) << width.y) + quantise(y, width.y);
}

void GVector3::NormalUncompress(unsigned code, int bits) {
    const CodeWidths width(bits);
    const auto cosine = [](unsigned field, int w) {
        return std::max(0.0, Trigo::FastCos1(double(field & Largest(w)) / Largest(w) * QuarterTurn));
    };
    const unsigned signs = code >> (bits - 3);
    y = cosine(code, width.y);
    x = cosine(code >> width.y, width.x);
    // Rounded angles can give x and y squares that add up to more than 1; without the limit the
    // root would be NaN. The signs come last because the fields hold magnitudes only.
    z = std::sqrt(std::max(0.0, 1.0 - x * x - y * y));
    if (signs & 8u) x = -x;
    if (signs & 4u) y = -y;
    if (signs & 2u) z = -z;
}

}  // namespace kyl::Math::Algebra
