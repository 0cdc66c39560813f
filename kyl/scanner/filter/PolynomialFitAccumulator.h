// Fits a cubic curve to consecutive points by least squares. It keeps only their moments against their rank
// t = 0, 1, 2, ..., so adding a point, taking one away and a fit all take constant time.
//
//     PolynomialFitAccumulator fit(points, tables);
//     fit.AddNext(7);
//     HermiteCurve curve;
//     const double curvature = HermiteCurvature(fit.FitHermite(curve, false, true), 0.5);
#pragma once

#include <array>
#include <span>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/scanner/filter/PrecalculatedAlgo.h"

namespace kyl::Scanner {

struct HermiteCurve {
    GPointDouble P0;  // at u = 0
    GVector3 T0;
    GPointDouble P1;  // at u = 1
    GVector3 T1;

    GPointDouble At(double u) const;  // for tangents per unit of u
};

// Positive where the curve turns clockwise, seen from +z. Not finite where it stands still.
double HermiteCurvature(const HermiteCurve& curve, double u);

class PolynomialFitAccumulator {
public:
    // Without a point yet; the first to be added is points[firstIndex]. Points and tables are borrowed.
    PolynomialFitAccumulator(std::span<const GPointDouble> points, const PrecalculatedAlgo& tables, int firstIndex = 0)
        : m_Points(points), m_Tables(&tables), m_FirstIndex(firstIndex) {}

    void AddNext(int count);     // nothing unless the count is positive
    void RemoveLast(int count);  // undoes AddNext, but for rounding

    int GetCount() const { return m_Count; }
    int GetFirstIndex() const { return m_FirstIndex; }
    const GPointDouble& GetFirstPoint() const { return m_Points[std::size_t(m_FirstIndex)]; }
    int GetLastIndex() const { return m_FirstIndex + m_Count - 1; }

    // ---- The fit. Point t stands at u = t / (count - 1), and the first and the last have half the weight. It needs
    // two points, and four unless it is regularised, which makes the curve stiff and flatter; else it isn't finite. The
    // tangents are per unit of t, or with tangentsPerUnit per unit of u, as At and HermiteCurvature need them.
    HermiteCurve& FitHermite(HermiteCurve& out, bool regularise, bool tangentsPerUnit) const;

    // The normal equations, Gram * (P0, T0, P1, T1) = RightSide, with tangents per unit of u, and positions
    // relative to the first point.
    HermiteMatrix GetGram(bool regularise) const;
    std::array<GVector3, 4> GetRightSide() const;
    double GetResidual(const HermiteCurve& curve) const;  // the weighted sum of the squared distances

private:
    GVector3 OffsetOf(int t) const { return m_Points[std::size_t(m_FirstIndex + t)] - GetFirstPoint(); }
    void Accumulate(int t, double sign);

    std::span<const GPointDouble> m_Points;
    const PrecalculatedAlgo* m_Tables;
    int m_FirstIndex;
    int m_Count = 0;
    std::array<GVector3, 4> m_Moments;  // the sums of t^k P, for P relative to the first point
    double m_Squares = 0.0;             // the sum of |P|^2
};

}  // namespace kyl::Scanner
