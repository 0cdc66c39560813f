// Progressive iterative approximation with parameter correction. In each round every point finds its foot on the curve,
// and pulls at the poles that count there, by their basis weights, and the more the farther away it is. A round that
// makes the fit worse is taken back, and the steps are halved. Every third round extrapolates the last two steps of
// each pole as a geometric series (Aitken's acceleration).
//
// The outcome depends on the polygon that the fit starts from. So several are tried, with free ends also on the points
// in reverse, and the best result is kept.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/approximation/FitLineToCloud.h"
#include "kyl/algo/deformation/ResampleMultiline.h"
#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/algo/polish/SmoothMultilineByBSpline.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/KylSrfBSpline3DCurve.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Data::Line {

using Math::Details::BSplineCurve3;
using Math::Projection::ProjPtLine;
using Math::Projection::WriteFoot;
using Math::Utility::s_AbsoluteAccuracy;
using Curve = KylSrfBSpline3DCurve;
using Points = std::vector<GPointDouble>;

namespace {

constexpr int MostRounds = 200;
constexpr std::size_t FewestSegments = 100;  // of the polyline that stands for the curve
// Steps are divided by the relaxation. Beyond the first value, the polyline's own error may be what holds the fit up.
constexpr double RelaxationForExactFeet = 8.0, LargestRelaxation = 64.0;
constexpr double LargestAcceleration = 40.0;

// ---- What is asked for

struct EndCondition {
    bool IsFixed;
    const GVector3* Tangent;
    bool HasDirection, HasVector;

    bool HoldsTangent() const { return Tangent && (HasDirection || HasVector); }
    void PlaceInnerPole(const GPointDouble& end, GPointDouble& inner) const {
        if (!HoldsTangent() || !Tangent->IsValid()) return;
        const GVector3 unit = Tangent->Normalized();
        inner = end + (HasVector ? *Tangent : std::abs(Dot(inner - end, unit)) * unit);
    }
};

struct Task {
    Points Data;
    int Degree;
    EndCondition Start, End;
    Points GivenPoles;

    bool IsClosed() const { return (Data.back() - Data.front()).Length() < s_AbsoluteAccuracy; }
    bool HoldsTangents() const { return Start.HoldsTangent() || End.HoldsTangent(); }
    void Reverse() {
        std::ranges::reverse(Data);
        std::ranges::reverse(GivenPoles);
        std::swap(Start, End);
    }
    void FixEnds(Points& poles) const {
        if (Start.IsFixed) poles.front() = Data.front();
        if (End.IsFixed) poles.back() = Data.back();
    }
};

void ApplyTangents(const Task& task, Points& poles) {
    const std::size_t n = poles.size();
    if (n <= 2) return;
    if (n == 3 && task.Start.HoldsTangent() && task.End.Tangent && (task.Start.IsFixed || task.End.IsFixed)) {
        Math::Intersection::IntLine3D(poles[1], poles[0], poles[0] + *task.Start.Tangent, poles[2],
                                      poles[2] + *task.End.Tangent, 0.0);
        return;
    }
    task.Start.PlaceInnerPole(poles[0], poles[1]);
    task.End.PlaceInnerPole(poles[n - 1], poles[n - 2]);
}

// Brings the first pole and its two neighbours around the closing point onto one line.
void SmoothClosure(const Task& task, Points& poles) {
    using Algo::Approximation::FitLineToCloud;
    GPointDouble &after = poles[1], &before = poles[poles.size() - 2];
    const GVector3 shift(poles[0]);  // clouds store single precision
    PointCloud three;
    for (const GPointDouble& p : {after, poles[0], before}) three.AddPoint(p - shift);
    FitLineToCloud::Input input{&three};
    if (task.Start.IsFixed || task.End.IsFixed) input.Point = GPointDouble();
    const auto [fit, code] = FitLineToCloud::Compute(input);
    if (code != FitLineToCloud::ExitCode::Success) return;
    poles[0] = fit.Line.Center + shift;
    for (GPointDouble* const p : {&after, &before})
        ProjPtLine(*p, *p, poles[0], fit.Line.Normal.Normalized(), WriteFoot::Always);
}

void SmoothByLaplacian(Multiline& line, std::size_t steps) {
    Algo::Polish::SmoothMultilineByLaplacian::InOut inOut{line};
    Algo::Polish::SmoothMultilineByLaplacian::Compute({1.0, std::uint32_t(steps)}, inOut);
}

// ---- Poles that no point pulls at

// From the pole before the run to the one after it, in the directions that the polygon has there.
Points BridgeOver(const Points& poles, std::size_t first, std::size_t last) {
    const GPointDouble &a = poles[first - 1], &b = poles[last + 1];
    const bool hasBefore = first > 1, hasAfter = last + 2 < poles.size();
    Points bridge(last - first + 3);
    if (hasBefore && hasAfter) {
        Algo::Fusion::UJoinLine(a, b, (a - poles[first - 2]).Normalized(), (b - poles[last + 2]).Normalized(), 1.0)
            .GetJunctionLine(bridge.data(), int(bridge.size()));
        return bridge;
    }
    const GPointDouble middle = (a + b) * 0.5;
    GPointDouble apex = middle;
    if (hasBefore || hasAfter) {
        Math::Intersection::IntPlaneLine(apex, middle, b - a, hasBefore ? poles[first - 2] : poles[last + 2],
                                         hasBefore ? a : b, Math::Intersection::WriteCrossing::Always);
    }
    const BSplineCurve3 parabola({a, apex, b}, 2, false, true);
    for (std::size_t k = 0; k < bridge.size(); ++k)
        bridge[k] = parabola.Position(double(k) / double(bridge.size() - 1));
    return bridge;
}

void ReplaceRun(Points& poles, std::size_t first, std::size_t last) {
    const std::size_t count = last - first + 1;
    Multiline bridge(BridgeOver(poles, first, last));
    if (bridge.GetPointCount() != count + 2 || !std::isfinite(bridge.GetLength())) return;
    SmoothByLaplacian(bridge, count);
    std::copy_n(std::next(bridge.cbegin()), count, &poles[first]);
}

// ---- The fit from one polygon

struct Outcome {
    Points Poles;
    double Deviation = 0.0, LargestDeviation = 0.0;
};

class Fit {
public:
    Fit(const Task& task, Points poles, bool hasExactFeet)
        : m_Task(task),
          m_Poles(std::move(poles)),
          m_HasExactFeet(hasExactFeet),
          m_SegmentCount(m_Poles.size() == 2 ? 1 : std::max(2 * m_Poles.size(), FewestSegments)),
          m_SegmentOfPoint(task.Data.size()),
          m_LastSteps(m_Poles.size()) {}

    Outcome Run() {
        const bool isSettled = m_Poles.size() == 2 && m_Task.Start.IsFixed && m_Task.End.IsFixed;
        const int limit = isSettled ? 1 : MostRounds;
        Constrain(true);
        Outcome best;
        double previous = 0.0, previousLargest = 0.0, relaxation = 1.0;  // deviations; 0: there is none to beat
        int updates = 0;                                                 // in a row
        for (int round = 0; round < limit; ++round) {
            const bool isLast = round + 1 == limit;
            m_HasExactFeet |= isLast;
            const Outcome now = Measure(round == 0, previousLargest == 0.0 ? 1.0 : previousLargest);
            if (previous != 0.0 && !(now.Deviation <= previous)) {
                m_Poles = best.Poles;
                updates = 0;
                relaxation *= 2.0;
                if (relaxation > LargestRelaxation) break;
                if (relaxation > RelaxationForExactFeet && !std::exchange(m_HasExactFeet, true))
                    previous = previousLargest = 0.0;
                continue;
            }
            best = now;
            if (isLast) break;
            if (now.Deviation <= s_AbsoluteAccuracy) {
                if (std::exchange(m_HasExactFeet, true)) break;
                continue;
            }
            // Even if every third of the remaining rounds were fully accelerated, they wouldn't gain one percent.
            const double inReach = (previous - now.Deviation) * LargestAcceleration * (limit - round) / 3.0;
            if (previous != 0.0 && previous != now.Deviation && now.Deviation / 100.0 > inReach) break;

            MovePoles(relaxation, ++updates % 3 == 0);
            ReplaceIdlePoles();
            m_Task.FixEnds(m_Poles);
            Constrain(m_Poles.size() > 3);
            previous = now.Deviation;
            previousLargest = now.LargestDeviation;
        }
        return best;
    }

private:
    struct Foot {
        double Parameter;
        GPointDouble Point;
    };
    struct Pull {
        GVector3 Sum;
        float Weight = 0.0f;
    };

    void Constrain(bool closureToo) {
        if (m_Task.HoldsTangents())
            ApplyTangents(m_Task, m_Poles);
        else if (closureToo && m_Task.IsClosed())
            SmoothClosure(m_Task, m_Poles);
    }

    double ParameterAt(double segment) const { return segment / double(m_SegmentCount); }

    std::size_t NearestSegment(const GPointDouble& p) const {
        std::size_t nearest = 0;
        double least = HUGE_VAL;
        for (std::size_t k = 0; k < m_SegmentCount; ++k) {
            const double square = Math::Distance::SquareDistPtLine3D(p, m_Samples[k], m_Samples[k + 1]);
            if (square < least) least = square, nearest = k;
        }
        return nearest;
    }

    // Walks both ways from a segment while it comes nearer, and leaves the segment at the foot.
    Foot FindFoot(const BSplineCurve3& curve, const GPointDouble& p, std::size_t& segment) const {
        const std::size_t start = segment;
        Foot best{ParameterAt(double(start)), m_Samples[start]};
        double least = HUGE_VAL;
        const auto offer = [&](std::size_t k, double parameter, const GPointDouble& point) {
            const double square = (p - point).SquareLength();
            if (square < least) least = square, best = {parameter, point}, segment = k;
        };
        const auto comesNearer = [&](std::size_t k) {
            const double before = least;
            offer(k, ParameterAt(double(k)), m_Samples[k]);
            GPointDouble foot;
            const double share =
                k < m_SegmentCount ? ProjPtLine(foot, p, m_Samples[k], m_Samples[k + 1], WriteFoot::Always) : 0.0;
            if (share > 0.0 && share < 1.0) {
                const double parameter = ParameterAt(double(k) + share);
                offer(k, parameter, m_HasExactFeet ? curve.Position(parameter) : foot);
            }
            return least < before;
        };
        for (std::size_t k = start; comesNearer(k) && k > 0;) --k;
        for (std::size_t k = start + 1; k <= m_SegmentCount && comesNearer(k);) ++k;
        return best;
    }

    // The pole next to a fixed end takes over that end's weight, and is pulled along the tangent only.
    void AddPull(std::size_t first, const std::vector<double>& weights, const GVector3& pull) {
        const std::size_t n = m_Poles.size(), last = first + weights.size() - 1;
        for (std::size_t j = first; j <= last; ++j) {
            if ((j == 0 && m_Task.Start.IsFixed) || (j == n - 1 && m_Task.End.IsFixed)) continue;
            double weight = weights[j - first];
            const GVector3* tangent = nullptr;
            if (j == n - 2 && last == n - 1 && m_Task.End.IsFixed) {
                weight += weights.back();
                tangent = m_Task.End.Tangent;
            } else if (j == 1 && first == 0 && m_Task.Start.IsFixed) {
                weight += weights.front();
                tangent = m_Task.Start.Tangent;
            }
            m_Pulls[j].Sum += weight * (tangent ? Dot(pull, *tangent) * *tangent : pull);
            m_Pulls[j].Weight += float(weight);
        }
    }

    // Also gathers the pulls; that of a point as far away as the scale is its whole residual.
    Outcome Measure(bool isFirstRound, double scale) {
        const BSplineCurve3 curve(m_Poles, m_Task.Degree, false, true);
        m_Samples.resize(m_SegmentCount + 1);
        for (std::size_t k = 0; k <= m_SegmentCount; ++k) m_Samples[k] = curve.Position(ParameterAt(double(k)));
        m_Pulls.assign(m_Poles.size(), {});

        const Points& data = m_Task.Data;
        std::vector<double> weights(std::size_t(m_Task.Degree) + 1);
        double squares = 0.0, largest = 0.0;
        for (std::size_t i = 0; i < data.size(); ++i) {
            const bool isFirst = i == 0, isLast = i + 1 == data.size();
            if ((isFirst && m_Task.Start.IsFixed) || (isLast && m_Task.End.IsFixed)) continue;
            if (isFirstRound) m_SegmentOfPoint[i] = NearestSegment(data[i]);
            const Foot foot = isFirst  ? Foot{0.0, m_Poles.front()}
                              : isLast ? Foot{1.0, m_Poles.back()}
                                       : FindFoot(curve, data[i], m_SegmentOfPoint[i]);
            const GVector3 residual = data[i] - foot.Point;
            const double distance = residual.Length();
            squares += distance * distance;
            largest = std::max(largest, distance);
            const int first = curve.Basis(foot.Parameter, weights.data());
            AddPull(std::size_t(first), weights, residual * (distance / scale));
        }
        return {m_Poles, std::sqrt(float(squares / double(data.size()))), largest};
    }

    // By how much a step may be stretched to get where ever shorter steps of its kind would lead.
    static double Acceleration(const GVector3& before, const GVector3& step) {
        constexpr double LeastCosine = 0.09999;  // steps at a larger angle are no series
        if (!(before.Length() > step.Length())) return 1.0;
        const double cosine = Dot(before.Normalized(), step.Normalized());
        const double ratio = step.Length() * cosine / before.Length();
        if (!(ratio < 1.0 && cosine > LeastCosine)) return 1.0;
        return std::max(1.0, std::min(LargestAcceleration, 1.0 / (1.0 - ratio)) * cosine);
    }

    void MovePoles(double relaxation, bool accelerate) {
        double factor = 1.0;
        for (std::size_t j = 0; j < m_Poles.size(); ++j) {
            GVector3 step;
            if (m_Pulls[j].Weight != 0.0f) {
                const GVector3 mean = m_Pulls[j].Sum / m_Pulls[j].Weight;
                const double length = mean.Length();
                if (length > Math::Utility::s_AbsoluteAccuracySquare) step = mean / (std::sqrt(length) * relaxation);
            }
            // Neighbours correct the same error: together they would overshoot.
            factor = accelerate && factor == 1.0 ? Acceleration(m_LastSteps[j], step) : 1.0;
            m_Poles[j] += factor * step;
            if (!accelerate) m_LastSteps[j] = step;
        }
    }

    void ReplaceIdlePoles() {
        for (std::size_t first = 1; first + 1 < m_Poles.size(); ++first) {
            if (m_Pulls[first].Weight != 0.0f) continue;
            std::size_t last = first;
            while (last + 2 < m_Poles.size() && m_Pulls[last + 1].Weight == 0.0f) ++last;
            ReplaceRun(m_Poles, first, last);
            first = last;
        }
    }

    const Task& m_Task;
    Points m_Poles;
    bool m_HasExactFeet;  // on the curve itself, not on its samples
    std::size_t m_SegmentCount;
    Points m_Samples;
    std::vector<std::size_t> m_SegmentOfPoint;
    std::vector<Pull> m_Pulls;          // of each pole
    std::vector<GVector3> m_LastSteps;  // of each pole
};

// ---- Polygons to start from; empty when there is none of that kind

Points LeastSquaresPolygon(const Task& task, int poleCount) {
    if (poleCount < 4 || int(task.Data.size()) < poleCount || task.Degree > poleCount - 2) return {};
    Points poles = Math::Details::FitBSpline(task.Data, task.Degree, poleCount);
    task.FixEnds(poles);
    return poles;
}

Points PolylinePolygon(const Task& task, int poleCount) {
    using Algo::Deformation::ResampleMultilineByNumberOfPoints;
    using Algo::Polish::SmoothMultilineByBSpline;
    constexpr std::uint32_t MostLaplacianSteps = 10, PointsPerPole = 6, SplineIntensity = 3;
    const auto count = std::uint32_t(poleCount);

    Multiline line(task.Data);
    if (line.GetPointCount() < 2) return {};
    SmoothByLaplacian(line, std::min(line.GetPointCount() / 2, MostLaplacianSteps));
    if (line.GetPointCount() < PointsPerPole * count) {
        SmoothMultilineByBSpline::InOut smoothed{line};
        SmoothMultilineByBSpline::Compute({PointsPerPole * count, SplineIntensity}, smoothed);
    }
    ResampleMultilineByNumberOfPoints::InOut resampled{line};
    ResampleMultilineByNumberOfPoints::Compute({count}, resampled);
    if (line.GetPointCount() != count) return {};
    Points poles = line.Convert().GetPoints();
    task.FixEnds(poles);
    return poles;
}

}  // namespace

Curve* Curve::ApproxCurve(int iPoleCount, int iDegree, const GPointDouble* iPoints, int iPointCount, unsigned iOptions,
                          double* oRmsDeviation, double* oMaxDeviation, const GVector3* iStartTangent,
                          const GVector3* iEndTangent, const GPointDouble* iInitialPoles) {
    if (iPointCount < 1 || iDegree < 1 || iDegree >= iPoleCount) return nullptr;
    const auto isFinite = [](const GPointDouble& p) { return std::isfinite(p.x + p.y + p.z); };
    if (!std::all_of(iPoints, iPoints + iPointCount, isFinite)) return nullptr;
    if (!iInitialPoles && !(iOptions & (LeastSquaresStart | PolylineStart)))
        iOptions |= LeastSquaresStart | PolylineStart;

    const auto has = [&](Option option) { return (iOptions & option) != 0; };
    Task task{Points(iPoints, iPoints + iPointCount),
              iDegree,
              {has(FixStart), iStartTangent, has(StartTangentDirection), has(StartTangentVector)},
              {has(FixEnd), iEndTangent, has(EndTangentDirection), has(EndTangentVector)},
              iInitialPoles ? Points(iInitialPoles, iInitialPoles + iPoleCount) : Points()};

    std::optional<Outcome> best;
    for (const bool isReversed : {false, true}) {
        if (isReversed && (has(FixStart) || has(FixEnd))) break;
        if (isReversed) task.Reverse();
        // Ties are decided by the points themselves, so that the order in which they are given doesn't matter.
        const bool winsTies =
            iPointCount > 1 && GVector3(task.Data.end()[-2]).SquareLength() > GVector3(task.Data[1]).SquareLength();
        const auto tryFrom = [&](Points poles, bool hasExactFeet) {
            if (poles.empty()) return;
            Outcome outcome = Fit(task, std::move(poles), hasExactFeet).Run();
            if (isReversed) std::ranges::reverse(outcome.Poles);
            const double toBeat = best ? best->Deviation : 1e100;
            if (outcome.Deviation < toBeat || (outcome.Deviation == toBeat && winsTies)) best = std::move(outcome);
        };
        tryFrom(task.GivenPoles, false);
        if (has(LeastSquaresStart)) tryFrom(LeastSquaresPolygon(task, iPoleCount), true);
        if (has(PolylineStart)) tryFrom(PolylinePolygon(task, iPoleCount), false);
    }
    if (!best) return nullptr;
    if (oRmsDeviation) *oRmsDeviation = best->Deviation;
    if (oMaxDeviation) *oMaxDeviation = best->LargestDeviation;
    return new Curve(std::move(best->Poles), iDegree, false, true);
}

}  // namespace kyl::Data::Line
