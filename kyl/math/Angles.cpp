/*
 * Turns dot and cross products into angles, and into sorting keys that need no trigonometric
 * function. Both pseudo-angles end in FromQuadrant, where the signs of the two products choose the
 * quarter and the size of the cosine gives the place within it. The version around an axis first
 * flattens both vectors onto the plane across that axis.
 */
#include "kyl/math/Angles.h"

#include <numbers>

#include "kyl/math/Scalars_internal.h"

namespace kyl::Math::Trigo {

using Algebra::Vector2D;

namespace {

struct PseudoAngle {
    double value;
    PositionOnTrigoCircle position;
};

// Without its sign; 0 when one of the vectors is null.
double CosineOf(double dot, double lengths) { return lengths > 0.0 ? std::min(std::abs(dot) / lengths, 1.0) : 0.0; }

// From the cosine without its sign, the dot product, and the cross product.
PseudoAngle FromQuadrant(double cosine, double dot, double cross, bool isParallel) {
    using enum PositionOnTrigoCircle;
    // This has to come first: a null vector has cosine 0 and cross product 0, and so ends at 3.
    if (cosine < Utility::EPSIL_DBLE) return cross > 0.0 ? PseudoAngle{1.0, Angle90} : PseudoAngle{3.0, Angle270};
    if (isParallel || cross == 0.0) return dot > 0.0 ? PseudoAngle{0.0, Angle0} : PseudoAngle{2.0, Angle180};
    if (dot > 0.0) {
        if (cross > 0.0) return {1.0 - cosine, FirstQuadrant};
        // Just below a whole turn the sum rounds to 4, which would sort the direction last instead
        // of with its equals at 0.
        const double value = 3.0 + cosine;
        return value < 4.0 ? PseudoAngle{value, FourthQuadrant} : PseudoAngle{0.0, Angle0};
    }
    // At 135 degrees the cosine is 0.707 without its sign, which gives 1.707; at 225 degrees it
    // gives 2.293.
    return cross > 0.0 ? PseudoAngle{1.0 + cosine, SecondQuadrant} : PseudoAngle{3.0 - cosine, ThirdQuadrant};
}

}  // namespace

double Angle2D(const GVector3& u, const GVector3& v) {
    const Vector2D a{u.x, u.y}, b{v.x, v.y};
    const double angle = std::acos(std::clamp(Dot(a, b) / std::sqrt(a.SquareLength() * b.SquareLength()), -1.0, 1.0));
    // A tiny clockwise turn can have a cosine that rounds to 1; its angle stays 0 and doesn't
    // become 2 pi.
    return Cross(a, b) < 0.0 && angle > 0.0 ? 2.0 * std::numbers::pi - angle : angle;
}

double AnglePseudo2D(const Vector2D& u, const Vector2D& v) {
    const double cross = Cross(u, v), dot = Dot(u, v);
    const double lengths = std::sqrt(u.SquareLength() * v.SquareLength());
    const bool isParallel = std::abs(cross) / lengths < Utility::EPSIL_DBLE;
    return FromQuadrant(CosineOf(dot, lengths), dot, cross, isParallel).value;
}

double AnglePseudo3D(const GVector3& axis, const GVector3& u, const GVector3& v, PositionOnTrigoCircle* position) {
    const double square = axis.SquareLength();
    const auto flattened = [&](const GVector3& w) {
        if (square < Utility::ZERO_DBLE) return GVector3();
        const GVector3 flat = w - Dot(w, axis) / square * axis;
        // What is left of a vector along the axis is rounding noise with a random direction, so it
        // is made null.
        const bool isAlongAxis =
            flat.SquareLength() < Square(Utility::EPSIL_DBLE) * w.SquareLength();  // but for rounding
        return isAlongAxis ? GVector3() : flat;
    };
    const GVector3 a = flattened(u), b = flattened(v);
    const double dot = Dot(a, b), cross = Dot(Cross(a, b), axis), squares = a.SquareLength() * b.SquareLength();
    // The cross product still holds the length of the axis, hence the division by its square: this
    // compares the squared sine.
    const bool isParallel = cross * cross / (square * squares) < Square(Utility::EPSIL_DBLE);
    const PseudoAngle angle = FromQuadrant(CosineOf(dot, std::sqrt(squares)), dot, cross, isParallel);
    if (position) *position = angle.position;
    return angle.value;
}

}  // namespace kyl::Math::Trigo
