// Free curves through space: B-splines, their fit to points, and Bezier curves.
#pragma once

#include <span>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Details {

// A B-spline curve on uniform knots; its parameter runs from 0 to 1. The degree is at least 1 and below the number of
// poles.
//   loop: the curve closes on itself smoothly, for which its first poles serve again at the end ("open" doesn't count).
//   open: the curve starts at the first pole and ends at the last. Without both it begins and ends among them.
struct BSplineCurve3 {
    BSplineCurve3(std::vector<Algebra::GPointDouble> poles, int degree, bool loop, bool open);

    Algebra::GPointDouble Position(double t) const;
    // The poles that count at t, and how much: writes degree + 1 weights, and returns the index of the first pole. In a
    // loop, the indices go on with 0 after the last pole.
    int Basis(double t, double* weights) const;

    int GetPoleCount() const { return int(m_Poles.size()); }
    Algebra::GPointDouble GetPole(int i) const { return m_Poles[std::size_t(i)]; }
    void SetPole(int i, const Algebra::GPointDouble& p) { m_Poles[std::size_t(i)] = p; }

private:
    std::vector<Algebra::GPointDouble> m_Poles;
    int m_Degree, m_SpanCount;
    bool m_Loop, m_Clamped;
};

// The poles of the open B-spline that comes closest to the samples, which are taken to lie evenly along its parameter.
// It begins at the first sample and ends at the last. Needs as many samples as poles, and a degree of at most poles
// - 2.
std::vector<Algebra::GPointDouble> FitBSpline(std::span<const Algebra::GPointDouble> samples, int degree,
                                              int poleCount);
// The same for a loop, through which the samples go once around: the last one isn't the first again.
std::vector<Algebra::GPointDouble> FitBSplineLoop(std::span<const Algebra::GPointDouble> samples, int degree,
                                                  int poleCount);

struct BezierCurve3 {
    std::span<const Algebra::GPointDouble> controls;  // borrowed; at least one

    Algebra::GPointDouble Position(double t) const;
    Algebra::GVector3 Derivative(double t) const;
};

}  // namespace kyl::Math::Details
