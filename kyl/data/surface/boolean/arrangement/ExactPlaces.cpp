#include "kyl/data/surface/boolean/arrangement/ExactPlaces_internal.h"

#include <algorithm>
#include <cmath>

namespace kyl::Data::Surface::Details {
namespace {

int SignOf(Wide value) { return (value > 0) - (value < 0); }

template <int Words>
Number<Words> Whole(std::int64_t value) {
    return Number<Words>(value, 0);
}

// Within a relative error of 2^-50.
template <int Words>
double Round(const Number<Words>& value) {
    if (value.Sign() < 0) return -Round(Whole<Words>(0) - value);
    double sum = 0.0;
    for (int i = Words - 1; i >= 0; --i) sum = sum * 0x1p64 + double(value.word[i]);
    return sum;
}

// Products of normals, offsets and coordinates: with normals below 2^124 and coordinates below 2^60, the sum of a
// normal's and a coordinate's products is below 2^186.
template <int Words>
Number<Words> Multiply(const std::array<Wide, 3>& normal, const std::array<std::int64_t, 3>& place) {
    Number<Words> sum = Whole<Words>(0);
    for (int k = 0; k < 3; ++k) sum = sum + Number<Words>(normal[k]) * Whole<Words>(place[k]);
    return sum;
}

using Cross = std::array<Number<4>, 3>;
Number<4> CrossAlong(const std::array<Wide, 3>& a, const std::array<Wide, 3>& b, int axis) {
    const int x = (axis + 1) % 3, y = (axis + 2) % 3;
    return Number<4>(a[x]) * Number<4>(b[y]) - Number<4>(a[y]) * Number<4>(b[x]);
}
Cross FindCross(const Plane& a, const Plane& b) {
    return {CrossAlong(a.Normal, b.Normal, 0), CrossAlong(a.Normal, b.Normal, 1), CrossAlong(a.Normal, b.Normal, 2)};
}

// The whole part of above / below, for a positive number below. Leaves the rest above.
std::int64_t Divide(Number<7>& above, const Number<7>& below) {
    std::int64_t whole = 0;
    const double divisor = Round(below);
    for (;;) {
        const bool isBelow = above.Sign() < 0;
        if (!isBelow && (above - below).Sign() < 0) return whole;
        const double share = std::floor(Round(above) / divisor);
        const auto step = std::int64_t(isBelow ? std::min(share, -1.0) : std::max(share, 1.0));
        whole += step;
        above = above - below * Whole<7>(step);
    }
}

ExactPlace MakePlace(std::array<Number<7>, 3> above, Number<7> below) {
    if (below.Sign() < 0) {
        below = Whole<7>(0) - below;
        for (Number<7>& each : above) each = Whole<7>(0) - each;
    }
    ExactPlace place;
    ExactPlace::Fraction rest;
    bool isWhole = true;
    const auto shorten = [](const Number<7>& number) {
        Number<6> shorter;
        std::copy_n(number.word, 6, shorter.word);
        return shorter;
    };
    for (int k = 0; k < 3; ++k) {
        place.Floor[k] = Divide(above[k], below);
        isWhole = isWhole && above[k].Sign() == 0;
        rest.Above[k] = shorten(above[k]);
    }
    rest.Below = shorten(below);
    if (!isWhole) place.Rest = std::make_unique<const ExactPlace::Fraction>(rest);
    return place;
}

// Of two coordinates with the same whole part.
int CompareRests(const ExactPlace& a, const ExactPlace& b, int axis) {
    const int signA = a.Rest ? a.Rest->Above[axis].Sign() : 0, signB = b.Rest ? b.Rest->Above[axis].Sign() : 0;
    if (signA == 0 || signB == 0) return signA - signB;
    const auto widen = [](const Number<6>& number) { return Number<12>(number); };
    return (widen(a.Rest->Above[axis]) * widen(b.Rest->Below) - widen(b.Rest->Above[axis]) * widen(a.Rest->Below))
        .Sign();
}

}  // namespace

bool operator==(const ExactPlace& a, const ExactPlace& b) {
    if (a.Floor != b.Floor || !a.Rest != !b.Rest) return false;
    return !a.Rest || (CompareRests(a, b, 0) == 0 && CompareRests(a, b, 1) == 0 && CompareRests(a, b, 2) == 0);
}

std::size_t ExactPlace::Hash::operator()(const ExactPlace& place) const {
    std::uint64_t hash = 0;
    for (const std::int64_t x : place.Floor) {
        hash = (hash ^ std::uint64_t(x)) * 0x9e3779b97f4a7c15;
        hash ^= hash >> 32;
    }
    return hash;
}

int Compare(const ExactPlace& a, const ExactPlace& b, int axis) {
    if (a.Floor[axis] != b.Floor[axis]) return a.Floor[axis] < b.Floor[axis] ? -1 : 1;
    return a.Rest || b.Rest ? CompareRests(a, b, axis) : 0;
}

int View::GuessTurn(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c) const {
    const Wide ux = b.Floor[X] - a.Floor[X], uy = b.Floor[Y] - a.Floor[Y];
    const Wide vx = c.Floor[X] - a.Floor[X], vy = c.Floor[Y] - a.Floor[Y];
    const Wide turn = ux * vy - uy * vx;
    if (!a.Rest && !b.Rest && !c.Rest) return SignOf(turn);
    // Each difference is wrong by less than 1.
    const auto size = [](Wide x) { return x < 0 ? -x : x; };
    return size(turn) > size(ux) + size(uy) + size(vx) + size(vy) + 2 ? SignOf(turn) : Unknown;
}

namespace {

// The determinant of homogeneous coordinates relative to the whole part of the first place.
template <int Words>
int FindTurnExactly(const View& view, const std::array<const ExactPlace*, 3>& places) {
    std::array<std::array<Number<Words>, 3>, 3> rows;
    for (int i = 0; i < 3; ++i) {
        const ExactPlace& p = *places[i];
        const Number<Words> below = p.Rest ? Number<Words>(p.Rest->Below) : Whole<Words>(1);
        const auto at = [&](int axis) {
            const Number<Words> whole = Whole<Words>(p.Floor[axis] - places[0]->Floor[axis]) * below;
            return p.Rest ? whole + Number<Words>(p.Rest->Above[axis]) : whole;
        };
        rows[i] = {at(view.X), at(view.Y), below};
    }
    const auto& [p, q, r] = rows;
    return (p[0] * (q[1] * r[2] - q[2] * r[1]) + p[1] * (q[2] * r[0] - q[0] * r[2]) +
            p[2] * (q[0] * r[1] - q[1] * r[0]))
        .Sign();
}

}  // namespace

int View::FindTurn(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c) const {
    if (&a == &b || &b == &c || &c == &a) return 0;
    if (const int guess = GuessTurn(a, b, c); guess != Unknown) return guess;
    // The result has up to 124 bits more than the product of the three numbers below. Where an edge meets a plane,
    // these are half as long as where three planes meet.
    const auto isShort = [](const ExactPlace& p) {
        return !p.Rest || (p.Rest->Below.word[3] | p.Rest->Below.word[4] | p.Rest->Below.word[5]) == 0;
    };
    if (isShort(a) && isShort(b) && isShort(c)) return FindTurnExactly<11>(*this, {&a, &b, &c});
    return FindTurnExactly<20>(*this, {&a, &b, &c});
}

Plane::Plane(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c) {
    for (int k = 0; k < 3; ++k) {
        const int x = (k + 1) % 3, y = (k + 2) % 3;
        Normal[k] = Wide(b.Floor[x] - a.Floor[x]) * (c.Floor[y] - a.Floor[y]) -
                    Wide(b.Floor[y] - a.Floor[y]) * (c.Floor[x] - a.Floor[x]);
    }
    Offset = Multiply<3>(Normal, a.Floor);
}

Plane::Plane(const View& view, const ExactPlace& a, const ExactPlace& b) {
    Normal[view.X] = a.Floor[view.Y] - b.Floor[view.Y];
    Normal[view.Y] = b.Floor[view.X] - a.Floor[view.X];
    Offset = Multiply<3>(Normal, a.Floor);
}

int Plane::SideOf(const ExactPlace& place) const {
    const Number<3> height = Multiply<3>(Normal, place.Floor) - Offset;
    if (!place.Rest) return height.Sign();
    Number<9> sum = Number<9>(height) * Number<9>(place.Rest->Below);
    for (int k = 0; k < 3; ++k)
        if (Normal[k] != 0) sum = sum + Number<9>(Normal[k]) * Number<9>(place.Rest->Above[k]);
    return sum.Sign();
}

// Cramer's rule.
ExactPlace FindMeeting(const Plane& a, const Plane& b, const Plane& c) {
    const Cross ab = FindCross(a, b), bc = FindCross(b, c), ca = FindCross(c, a);
    Number<7> below = Whole<7>(0);
    std::array<Number<7>, 3> above;
    for (int k = 0; k < 3; ++k) {
        below = below + Number<7>(a.Normal[k]) * Number<7>(bc[k]);
        above[k] = Number<7>(a.Offset) * Number<7>(bc[k]) + Number<7>(b.Offset) * Number<7>(ca[k]) +
                   Number<7>(c.Offset) * Number<7>(ab[k]);
    }
    return MakePlace(above, below);
}

ExactPlace FindMeeting(const ExactPlace& from, const ExactPlace& to, const Plane& plane) {
    const auto height = [&](const ExactPlace& place) {
        return Number<7>(Multiply<3>(plane.Normal, place.Floor) - plane.Offset);
    };
    const Number<7> begin = height(from), below = begin - height(to);
    std::array<Number<7>, 3> above;
    for (int k = 0; k < 3; ++k)
        above[k] = Whole<7>(from.Floor[k]) * below + Whole<7>(to.Floor[k] - from.Floor[k]) * begin;
    return MakePlace(above, below);
}

int FindSide(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c, const ExactPlace& place) {
    std::array<double, 3> u, v, w;
    for (int k = 0; k < 3; ++k) {
        u[k] = double(b.Floor[k] - a.Floor[k]);
        v[k] = double(c.Floor[k] - a.Floor[k]);
        w[k] = double(place.Floor[k] - a.Floor[k]);
    }
    const double determinant =
        w[0] * (u[1] * v[2] - u[2] * v[1]) + w[1] * (u[2] * v[0] - u[0] * v[2]) + w[2] * (u[0] * v[1] - u[1] * v[0]);
    double largest = 1.0;
    for (int k = 0; k < 3; ++k) largest *= std::max({std::abs(u[k]), std::abs(v[k]), std::abs(w[k])});
    // Six products of at most the largest one, with eight roundings of 2^-53 each.
    if (std::abs(determinant) > 6e-15 * largest) return determinant > 0.0 ? 1 : -1;
    return Plane(a, b, c).SideOf(place);
}

int FindCrossSign(const std::array<Wide, 3>& a, const std::array<Wide, 3>& b, int axis) {
    return CrossAlong(a, b, axis).Sign();
}

}  // namespace kyl::Data::Surface::Details
