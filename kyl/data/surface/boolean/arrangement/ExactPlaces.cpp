#include "kyl/data/surface/boolean/arrangement/ExactPlaces_internal.h"

#include <algorithm>
#include <cmath>

namespace kyl::Data::Surface::Details {

using Math::Multiply;

namespace {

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

// Normals are below 2^124, coordinates below 2^60, and ways between places below 2^61. So with the normals in two
// parts, each sum fits.
Number<3> Product(const std::array<Wide, 3>& normal, const std::array<std::int64_t, 3>& way) {
    Wide lower = 0, upper = 0;
    for (int k = 0; k < 3; ++k) {
        lower += Wide(std::uint64_t(normal[k])) * way[k];
        upper += Wide(std::int64_t(normal[k] >> 64)) * way[k];
    }
    upper += lower >> 64;
    Number<3> sum;
    sum.word[0] = std::uint64_t(lower);
    sum.word[1] = std::uint64_t(upper);
    sum.word[2] = std::uint64_t(upper >> 64);
    return sum;
}

// Without upper words that say nothing.
template <int Words, int MoreWords>
Number<Words> Shorten(const Number<MoreWords>& number) {
    Number<Words> shorter;
    std::copy_n(number.word, Words, shorter.word);
    return shorter;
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
template <int Words>
std::int64_t Divide(Number<Words>& above, const Number<Words>& below) {
    std::int64_t whole = 0;
    const double divisor = Round(below);
    for (;;) {
        const bool isBelow = above.Sign() < 0;
        if (!isBelow && (above - below).Sign() < 0) return whole;
        const double share = std::floor(Round(above) / divisor);
        const auto step = std::int64_t(isBelow ? std::min(share, -1.0) : std::max(share, 1.0));
        whole += step;
        above = above - below * Whole<Words>(step);
    }
}

Number<6> ForRest(const Number<4>& number) { return Number<6>(number); }
Number<6> ForRest(const Number<7>& number) { return Shorten<6>(number); }

template <int Words>
ExactPlace MakePlace(std::array<Number<Words>, 3> above, Number<Words> below) {
    if (below.Sign() < 0) {
        below = Whole<Words>(0) - below;
        for (Number<Words>& each : above) each = Whole<Words>(0) - each;
    }
    ExactPlace place;
    ExactPlace::Fraction rest;
    bool isWhole = true;
    for (int k = 0; k < 3; ++k) {
        place.Floor[k] = Divide(above[k], below);
        isWhole = isWhole && above[k].Sign() == 0;
        rest.Above[k] = ForRest(above[k]);
    }
    rest.Below = ForRest(below);
    if (!isWhole) place.Rest = std::make_unique<const ExactPlace::Fraction>(rest);
    return place;
}

// Where an edge meets a plane, the numbers are half as long as where three planes meet.
constexpr int ShortRest = 3, LongRest = 6;
bool IsShort(const ExactPlace& place) {
    if (!place.Rest) return true;
    const auto& word = place.Rest->Below.word;
    return (word[2] >> 63 | word[3] | word[4] | word[5]) == 0;
}

template <int Words>
int CompareFractions(const ExactPlace::Fraction& a, const ExactPlace::Fraction& b, int axis) {
    const auto multiply = [](const Number<6>& x, const Number<6>& y) {
        return Multiply<2 * Words>(Shorten<Words>(x), Shorten<Words>(y));
    };
    return (multiply(a.Above[axis], b.Below) - multiply(b.Above[axis], a.Below)).Sign();
}

}  // namespace

int CompareRests(const ExactPlace& a, const ExactPlace& b, int axis) {
    const int signA = a.Rest ? a.Rest->Above[axis].Sign() : 0, signB = b.Rest ? b.Rest->Above[axis].Sign() : 0;
    if (signA == 0 || signB == 0) return signA - signB;
    return IsShort(a) && IsShort(b) ? CompareFractions<ShortRest>(*a.Rest, *b.Rest, axis)
                                    : CompareFractions<LongRest>(*a.Rest, *b.Rest, axis);
}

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

namespace {

// The determinant of homogeneous coordinates relative to the whole part of the first place. It has up to 124 bits more
// than the product of the three numbers below.
template <int Words>
int FindTurnExactly(const View& view, const std::array<const ExactPlace*, 3>& places) {
    struct Row {
        Number<Words + 1> X, Y;
        Number<Words> Below;
    };
    std::array<Row, 3> rows;
    for (int i = 0; i < 3; ++i) {
        const ExactPlace& p = *places[i];
        const Number<Words> below = p.Rest ? Shorten<Words>(p.Rest->Below) : Whole<Words>(1);
        const auto at = [&](int axis) {
            const auto whole = Whole<Words + 1>(p.Floor[axis] - places[0]->Floor[axis]) * Number<Words + 1>(below);
            return p.Rest ? whole + Number<Words + 1>(Shorten<Words>(p.Rest->Above[axis])) : whole;
        };
        rows[i] = {at(view.X), at(view.Y), below};
    }
    const auto& [p, q, r] = rows;
    constexpr int Half = 2 * Words + 1, All = 3 * Words + 2;
    return (Multiply<All>(p.X, Multiply<Half>(q.Y, r.Below) - Multiply<Half>(r.Y, q.Below)) +
            Multiply<All>(p.Y, Multiply<Half>(r.X, q.Below) - Multiply<Half>(q.X, r.Below)) +
            Multiply<All>(p.Below, Multiply<Half + 1>(q.X, r.Y) - Multiply<Half + 1>(q.Y, r.X)))
        .Sign();
}

}  // namespace

int View::FindTurn(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c) const {
    if (&a == &b || &b == &c || &c == &a) return 0;
    if (const int guess = GuessTurn(a, b, c); guess != Unknown) return guess;
    return IsShort(a) && IsShort(b) && IsShort(c) ? FindTurnExactly<ShortRest>(*this, {&a, &b, &c})
                                                  : FindTurnExactly<LongRest>(*this, {&a, &b, &c});
}

Plane::Plane(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c) {
    for (int k = 0; k < 3; ++k) {
        const int x = (k + 1) % 3, y = (k + 2) % 3;
        Normal[k] = Wide(b.Floor[x] - a.Floor[x]) * (c.Floor[y] - a.Floor[y]) -
                    Wide(b.Floor[y] - a.Floor[y]) * (c.Floor[x] - a.Floor[x]);
    }
    Through = a.Floor;
}

Plane::Plane(const View& view, const ExactPlace& a, const ExactPlace& b) {
    Normal[view.X] = a.Floor[view.Y] - b.Floor[view.Y];
    Normal[view.Y] = b.Floor[view.X] - a.Floor[view.X];
    Through = a.Floor;
}

Number<3> Plane::HeightOf(const ExactPlace& place) const {
    std::array<std::int64_t, 3> way;
    for (int k = 0; k < 3; ++k) way[k] = place.Floor[k] - Through[k];
    return Product(Normal, way);
}

int Plane::SideOf(const ExactPlace& place) const {
    const Number<3> height = HeightOf(place);
    if (!place.Rest) return height.Sign();
    Number<9> sum = Multiply<9>(height, place.Rest->Below);
    for (int k = 0; k < 3; ++k)
        if (Normal[k] != 0) sum = sum + Multiply<9>(Number<3>(Normal[k]), place.Rest->Above[k]);
    return sum.Sign();
}

// Cramer's rule.
ExactPlace FindMeeting(const Plane& a, const Plane& b, const Plane& c) {
    const Cross ab = FindCross(a, b), bc = FindCross(b, c), ca = FindCross(c, a);
    Number<7> below = Whole<7>(0);
    std::array<Number<7>, 3> above;
    const Number<3> offsetA = Product(a.Normal, a.Through), offsetB = Product(b.Normal, b.Through),
                    offsetC = Product(c.Normal, c.Through);
    for (int k = 0; k < 3; ++k) {
        below = below + Multiply<7>(Number<3>(a.Normal[k]), bc[k]);
        above[k] = Multiply<7>(offsetA, bc[k]) + Multiply<7>(offsetB, ca[k]) + Multiply<7>(offsetC, ab[k]);
    }
    return MakePlace(above, below);
}

ExactPlace FindMeeting(const ExactPlace& from, const ExactPlace& to, const Plane& plane) {
    const Number<4> begin(plane.HeightOf(from)), below = begin - Number<4>(plane.HeightOf(to));
    std::array<Number<4>, 3> above;
    for (int k = 0; k < 3; ++k)
        above[k] = Whole<4>(from.Floor[k]) * below + Whole<4>(to.Floor[k] - from.Floor[k]) * begin;
    return MakePlace(above, below);
}

Sides::Sides(const ExactPlace& a, const ExactPlace& b, const ExactPlace& c) : m_A(a), m_B(b), m_C(c) {
    std::array<double, 3> u, v;
    for (int k = 0; k < 3; ++k) {
        u[k] = double(b.Floor[k] - a.Floor[k]);
        v[k] = double(c.Floor[k] - a.Floor[k]);
        m_Extent[k] = std::max(std::abs(u[k]), std::abs(v[k]));
    }
    m_Normal = {u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]};
}

int Sides::Of(const ExactPlace& place) const {
    double determinant = 0.0, largest = 1.0;
    for (int k = 0; k < 3; ++k) {
        const double way = double(place.Floor[k] - m_A.Floor[k]);
        determinant += way * m_Normal[k];
        largest *= std::max(m_Extent[k], std::abs(way));
    }
    // Six products of at most the largest one, with eight roundings of 2^-53 each.
    if (std::abs(determinant) > 6e-15 * largest) return determinant > 0.0 ? 1 : -1;
    return Plane(m_A, m_B, m_C).SideOf(place);
}

int FindCrossSign(const std::array<Wide, 3>& a, const std::array<Wide, 3>& b, int axis) {
    return CrossAlong(a, b, axis).Sign();
}

}  // namespace kyl::Data::Surface::Details
