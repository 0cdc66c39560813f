// Cuts a run into straight segments. Each grows point by point for as long as a line fits, and is then set back to
// where a chi-square criterion was best: that takes off the points that had already gone round the corner. From the
// second on, the line has to pass through the junction with the segment before, so that all can be joined into a
// polyline.
#include "kyl/scanner/filter/StripeLineSegment_internal.h"

#include "kyl/math/Scalars_internal.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"

namespace kyl::Scanner {

namespace {

// The difference of the two eigenvalues.
double SpreadOf(const PlanarMoments& m) { return std::sqrt((m.xx - m.yy) * (m.xx - m.yy) + 4.0 * m.xy * m.xy); }

// Points exactly on a line have a singular covariance. So they are blurred by the absolute accuracy, or on very long
// segments by what rounding leaves.
PlanarMoments InverseCovariance(const StripeLineSegment& segment) {
    const PlanarMoments c = segment.GetCovariance();
    const double blur = std::max(Math::Utility::s_AbsoluteAccuracySquare, 1e-13 * (c.xx + c.yy));
    const double xx = c.xx + blur, yy = c.yy + blur, scale = 1.0 / (xx * yy - c.xy * c.xy);
    return {yy * scale, -c.xy * scale, xx * scale};
}

GVector3 operator*(const PlanarMoments& m, const GVector3& v) {
    return {m.xx * v.x + m.xy * v.y, m.xy * v.x + m.yy * v.y, 0.0};
}

// The segment that begins at a point. It leaves the run's last point out, unless that is its second.
StripeLineSegment GrowSegment(const StripeFilterWork& work, StripeFilterWork::Points run, std::size_t first) {
    const double variance = work.Settings.SquareDeviation();
    StripeLineSegment open(run, first);
    open.ExtendTo(first + 1);
    StripeLineSegment best = open;
    double bestCriterion = NoLimit;
    while (open.GetLast() + 2 < run.size() && best.GetCount() <= StripeFilterSettings::TableSize + 1) {
        open.ExtendTo(open.GetLast() + 1);
        const PlanarMoments moments =
            work.Segments.empty() ? open.GetCovariance() : open.GetMomentsAbout(JunctionOf(work.Segments.back(), open));
        const double residual = double(open.GetCount()) * moments.SquareAcross();
        if (open.GetCount() > 3 && !(residual <= variance)) break;
        const double criterion = ChiSquareCriterion(residual, int(open.GetCount()) - 2, variance);
        if (criterion > bestCriterion) continue;
        bestCriterion = criterion;
        best = open;
    }
    return best;
}

}  // namespace

GVector3 PlanarMoments::PrincipalAxis() const {
    if (xy == 0.0) return xx > yy ? GVector3::XDir : GVector3::YDir;
    // Of the two forms of the eigenvector, the one in which nothing cancels.
    if (xx >= yy) return GVector3(xx - yy + SpreadOf(*this), 2.0 * xy, 0.0).Normalized();
    return GVector3(2.0 * std::abs(xy), std::copysign(yy - xx + SpreadOf(*this), xy), 0.0).Normalized();
}

double PlanarMoments::SquareAcross() const { return std::max(0.0, 0.5 * (xx + yy - SpreadOf(*this))); }

void StripeLineSegment::ExtendTo(std::size_t last) {
    while (m_Last < last) {
        const GVector3 v = m_Run[++m_Last] - GetFirstPoint();
        m_Sum += v;
        m_Squares = {m_Squares.xx + v.x * v.x, m_Squares.xy + v.x * v.y, m_Squares.yy + v.y * v.y};
    }
}

PlanarMoments StripeLineSegment::GetCovariance() const {
    const double share = 1.0 / double(GetCount());
    const GVector3 mean = m_Sum * share;
    return {m_Squares.xx * share - mean.x * mean.x, m_Squares.xy * share - mean.x * mean.y,
            m_Squares.yy * share - mean.y * mean.y};
}

PlanarMoments StripeLineSegment::GetMomentsAbout(const GPointDouble& centre) const {
    const PlanarMoments c = GetCovariance();
    const GVector3 v = GetCentroid() - centre;
    return {c.xx + v.x * v.x, c.xy + v.x * v.y, c.yy + v.y * v.y};
}

// Solved by elimination: for collinear segments the system is nearly singular, and then errors stay along their line.
GPointDouble JunctionOf(const StripeLineSegment& a, const StripeLineSegment& b, double pull) {
    const GPointDouble& origin = a.GetLastPoint();
    const PlanarMoments ofA = InverseCovariance(a), ofB = InverseCovariance(b);
    const GVector3 right = ofA * (a.GetCentroid() - origin) + ofB * (b.GetCentroid() - origin);
    const PlanarMoments sum = {ofA.xx + ofB.xx + pull, ofA.xy + ofB.xy, ofA.yy + ofB.yy + pull};
    const double factor = sum.xy / sum.xx;
    const double y = (right.y - factor * right.x) / (sum.yy - factor * sum.xy);
    const GPointDouble junction = origin + GVector3((right.x - sum.xy * y) / sum.xx, y, 0.0);
    return junction.IsValid() ? junction : origin;
}

double ChiSquareCriterion(double residual, int degreesOfFreedom, double variance) {
    constexpr double Quantiles[] = {0.004, 0.1,  0.35, 0.71, 1.14, 1.63, 2.17, 2.73,
                                    3.33,  3.94, 4.57, 5.23, 5.89, 6.57, 7.26, 7.96};
    // Beyond the table, two standard deviations below the mean; shifted so that it continues the table.
    const auto normal = [](int d) { return (d - 1) - 2.0 * std::sqrt(2.0 * (d - 1)); };
    const int d = degreesOfFreedom;
    const double quantile = d <= 16 ? Quantiles[d - 1] : normal(d) - normal(16) + Quantiles[15];
    return (residual - quantile * variance) / d;
}

void FindSegments(StripeFilterWork& work, StripeFilterWork::Points run) {
    work.Segments.clear();
    for (std::size_t first = 0; first + 2 < run.size(); first = work.Segments.back().GetLast())
        work.Segments.push_back(GrowSegment(work, run, first));
    if (!work.Segments.empty()) work.Segments.back().ExtendTo(run.size() - 1);
}

}  // namespace kyl::Scanner
