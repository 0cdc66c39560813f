// The thresholds against which the library compares geometry, and the comparisons of numbers.
//
// They are plain process-wide variables without a lock: change them only while no other thread computes.
// A tolerance argument of 0 always means the global default.
//
// The absolute accuracy is a length in the unit of the data. Some comparisons of directions and angles use its number
// too, so keep it at 0.01 or below: where that is too fine, as for a dam in millimetres, take a larger unit.
#pragma once

#include <cmath>

#include "kyl/Fwd.h"

namespace kyl::Math::Utility {

extern double EPSIL_DBLE;                // 1e-12, relative tolerance of doubles
extern float EPSIL_FLT;                  // 1e-5, relative tolerance of floats
extern double ZERO_DBLE;                 // 1e-100: a smaller magnitude counts as zero
extern float ZERO_FLT;                   // 1e-30: the same for floats
extern double s_AbsoluteAccuracy;        // 1e-5, a length
extern double s_AbsoluteAccuracySquare;  // always its square

void SetEpsilDble(double value);
void SetEpsilFlt(float value);
void SetZeroDouble(double value);
void SetZeroFlt(float value);
void AbsoluteAccuracySet(double accuracy);  // sets the square too; a value of 0 or less is ignored

// Changes the absolute accuracy while it lives. A value of 0 or less changes nothing.
class ScopeChangeAbsoluteAccuracy {
public:
    explicit ScopeChangeAbsoluteAccuracy(double accuracy);
    ~ScopeChangeAbsoluteAccuracy();
    ScopeChangeAbsoluteAccuracy(const ScopeChangeAbsoluteAccuracy&) = delete;
    ScopeChangeAbsoluteAccuracy& operator=(const ScopeChangeAbsoluteAccuracy&) =
        default;  // restores what the other one saw

private:
    double m_Before;
};

// Equal when |a - b| is at most tol times |a + b|.
inline bool EqualR(double a, double b, double tol = 0.0) {
    const double difference = std::abs(a - b), sum = std::abs(a + b);
    if (difference < ZERO_DBLE) return true;
    if (sum < ZERO_DBLE) return false;
    return difference / sum <= (tol == 0.0 ? EPSIL_DBLE : tol);
}
inline bool EqualR(float a, float b, float tol = 0.0f) {
    const float difference = std::abs(a - b), sum = std::abs(a + b);
    if (difference < ZERO_FLT) return true;
    if (sum < ZERO_FLT) return false;
    return difference / sum <= (tol == 0.0f ? EPSIL_FLT : tol);
}

// Equal when every coordinate differs by at most tol times the sum of both points' largest coordinates.
bool EqualR(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, double tol = 0.0);
bool EqualR2D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, double tol = 0.0);  // x and y only
// The same with the first vector's largest component as the scale.
bool EqualR(const Algebra::GVector3& a, const Algebra::GVector3& b, double tol = 0.0);

// Whether three points are aligned: the squared sine of the angle at p0 (in 2D also that at p2) is at most tol.
// Two points in one place are aligned with any third.
bool Aligned2D(const Algebra::GPointDouble& p0, const Algebra::GPointDouble& p1, const Algebra::GPointDouble& p2,
               double tol = 0.0);
bool Aligned3D(const Algebra::GPointDouble& p0, const Algebra::GPointDouble& p1, const Algebra::GPointDouble& p2,
               double tol = 0.0);

}  // namespace kyl::Math::Utility
