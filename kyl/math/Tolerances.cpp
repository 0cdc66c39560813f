// Differences are divided by the size of what is compared, so that a tolerance means the same for a screw and a city.
#include "kyl/math/Tolerances.h"

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Utility {

double EPSIL_DBLE = 1e-12;
float EPSIL_FLT = 1e-5f;
double ZERO_DBLE = 1e-100;
float ZERO_FLT = 1e-30f;
double s_AbsoluteAccuracy = 1e-5;
double s_AbsoluteAccuracySquare = 1e-10;

namespace {

// When the global default has itself been set to 0, the number of the absolute accuracy serves as
// a relative tolerance.
double RelativeTolerance(double tol) {
    if (tol != 0.0) return tol;
    return EPSIL_DBLE != 0.0 ? EPSIL_DBLE : s_AbsoluteAccuracy;
}

// The scale must not be 0: callers settle that case first. A NaN coordinate makes its comparison
// false, so the triples are unequal.
template <class Triple>
bool EqualScaled(const Triple& a, const Triple& b, double scale, double tol) {
    const double t = RelativeTolerance(tol);
    return std::abs(a.x / scale - b.x / scale) <= t && std::abs(a.y / scale - b.y / scale) <= t &&
           std::abs(a.z / scale - b.z / scale) <= t;
}

}  // namespace

void SetEpsilDble(double value) { EPSIL_DBLE = value; }
void SetEpsilFlt(float value) { EPSIL_FLT = value; }
void SetZeroDouble(double value) { ZERO_DBLE = value; }
void SetZeroFlt(float value) { ZERO_FLT = value; }

void AbsoluteAccuracySet(double accuracy) {
    // A NaN fails this test too and is ignored.
    if (accuracy > 0.0) {
        s_AbsoluteAccuracy = accuracy;
        s_AbsoluteAccuracySquare = accuracy * accuracy;
    }
}

ScopeChangeAbsoluteAccuracy::ScopeChangeAbsoluteAccuracy(double accuracy) : m_Before(s_AbsoluteAccuracy) {
    AbsoluteAccuracySet(accuracy);
}
// Going through the setter brings the square back as well. Nested scopes must end in reverse
// order, or an inner value outlives its scope.
ScopeChangeAbsoluteAccuracy::~ScopeChangeAbsoluteAccuracy() { AbsoluteAccuracySet(m_Before); }

bool EqualR(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, double tol) {
    const double scale = Algebra::GVector3(a).MaxAbs() + Algebra::GVector3(b).MaxAbs();
    if (scale <= ZERO_DBLE) return !std::isnan(a.x + a.y + a.z + b.x + b.y + b.z);  // the largest may hide a NaN
    return EqualScaled(a, b, scale, tol);
}

bool EqualR2D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, double tol) {
    return EqualR(Algebra::GPointDouble(a.x, a.y, 0.0), Algebra::GPointDouble(b.x, b.y, 0.0), tol);
}

bool EqualR(const Algebra::GVector3& a, const Algebra::GVector3& b, double tol) {
    const double scale = a.MaxAbs();
    // Nothing to divide by. Since only the first vector gives the scale, swapping the arguments
    // can change the result.
    if (scale == 0.0) return a.equals(b);
    return EqualScaled(a, b, scale, tol);
}

bool Aligned2D(const Algebra::GPointDouble& p0, const Algebra::GPointDouble& p1, const Algebra::GPointDouble& p2,
               double tol) {
    const auto square = [](const Algebra::GVector3& v) { return v.x * v.x + v.y * v.y; };
    const Algebra::GVector3 d1 = p1 - p0, d2 = p2 - p0, e = p1 - p2;
    // ZERO_DBLE meets squared lengths here, so with 1e-100 points closer than 1e-50 are in one
    // place.
    if (square(d1) < ZERO_DBLE || square(d2) < ZERO_DBLE) return true;

    // Twice the signed area of the triangle, the same from each corner. Divided by the squared
    // lengths of the two sides at a corner, its square is the squared sine there, so it serves for
    // p0 and for p2.
    const double cross = d2.y * d1.x - d2.x * d1.y;
    const double t = tol == 0.0 ? EPSIL_DBLE : tol;
    if (cross * cross / (square(d2) * square(d1)) > t) return false;
    // With p1 and p2 in one place there is no angle at p2, and the division would be by almost 0.
    return square(e) < ZERO_DBLE || cross * cross / (square(d2) * square(e)) <= t;
}

bool Aligned3D(const Algebra::GPointDouble& p0, const Algebra::GPointDouble& p1, const Algebra::GPointDouble& p2,
               double tol) {
    const Algebra::GVector3 d1 = p1 - p0, d2 = p2 - p0;
    const double square1 = d1.SquareLength(), square2 = d2.SquareLength();
    if (square1 < ZERO_DBLE || square2 < ZERO_DBLE) return true;
    // The tolerance is for the squared sine: 1e-12 allows an angle of about 1e-6 radians.
    return Cross(d1, d2).SquareLength() / (square1 * square2) <= (tol == 0.0 ? EPSIL_DBLE : tol);
}

}  // namespace kyl::Math::Utility
