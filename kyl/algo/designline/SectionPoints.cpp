// A rounding between two flat flanks is a bump in the profile of curvature. Smoothing draws its feet out, so they are
// found by the tangents at its steepest places; or where the profile crosses 0, if it does so briskly.
#include "kyl/algo/designline/SectionPoints.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::DesignLine {

using std::numbers::pi;

namespace {

constexpr int SamplesBefore = 3, SamplesAfter = 4;  // the tangent at a sample is the chord between these
constexpr double Plateau = 0.95;                    // of the highest curvature: what is as high belongs to the same arc
constexpr double BriskSlope = 0.1;                  // of the curvature, from sample to sample
constexpr double Unbalanced = 10.0;  // a swing so much smaller than its neighbour is only the spline's overshoot

// The samples from one index to before another, in either direction, as far as the profile has them.
struct Way {
    // Both ends are clamped alike, so First can't get past End and a loop until End stops. With 10
    // samples, 8 to 20 visits only 8, as End becomes 9 and is left out; 3 to 0 visits 3, 2 and 1.
    // Equal ends or an empty profile give no samples.
    Way(unsigned from, unsigned to, std::size_t count)
        : Step(from < to ? 1 : -1),
          First(std::min<std::int64_t>(from, std::int64_t(count) - 1)),
          End(std::min<std::int64_t>(to, std::int64_t(count) - 1)) {}

    std::int64_t Step, First, End;
};

// Peaks of 1.0 and 0.8 with a dip of 0.6 between them become one, since twice 0.6 reaches the
// higher peak; with a dip of 0.4 they stay two. The extrema must alternate, and there must be at
// least one.
int MergeShallowMinima(const CurvatureProfile& c, Extrema& extrema) {
    auto dip = std::next(extrema.begin());
    if (dip != extrema.end() && dip->second) ++dip;
    while (dip != extrema.end() && std::next(dip) != extrema.end()) {
        const auto before = std::prev(dip), after = std::next(dip), nextDip = std::next(after);
        const double a = c[before->first], b = c[after->first], bottom = c[dip->first];
        if (a <= bottom || b <= bottom) return Code::Failed;
        if (std::min(a, b) > 0.0 && 2.0 * std::abs(bottom) >= std::max(a, b)) {
            // The higher peak survives, or the later of two equals. It then stands before nextDip
            // and is compared with the following peak in turn. nextDip is taken before the
            // erasures, as they end the iterator to dip.
            extrema.erase(a <= b ? before : after);
            extrema.erase(dip);
        }
        dip = nextDip;
    }
    return Code::Success;
}

// Null where the samples don't reach.
GVector3 TangentAt(const GMultiLine& samples, std::int64_t i) {
    if (i < SamplesBefore || i + SamplesAfter >= samples.GetPointCount()) return {};
    return (samples.GetPoint(i + SamplesAfter) - samples.GetPoint(i - SamplesBefore)).Normalized();
}

int MeasureBetweenREPs(KylDLSectionResults& results, const GVector3& direction, unsigned left, unsigned right) {
    const GMultiLine& samples = results.SmoothedSection;
    const GVector3 leftTangent = TangentAt(samples, left), rightTangent = TangentAt(samples, right);
    if (!leftTangent.IsValid() || !rightTangent.IsValid() || left > right) return Code::Failed;
    const GPointDouble a = results.LeftREP = samples.GetPoint(left), b = results.RightREP = samples.GetPoint(right);
    // A tangent along x and a direction along z give minus y, the right of the run. That is the
    // outer side where the section turns anticlockwise around the direction.
    results.LeftNormal = Cross(leftTangent, direction);
    results.RightNormal = Cross(rightTangent, direction);
    if (Math::Intersection::IntLine3D(results.TangentIntersection, a, a + leftTangent, b, b + rightTangent, 0.0) == 0)
        return Code::Failed;

    // Flanks in line give pi, tangents at a right angle pi / 2. Rounding can take the product of
    // two unit vectors just past 1, where acos would give NaN.
    results.OpeningAngle = pi - std::acos(std::clamp(Dot(leftTangent, rightTangent), -1.0, 1.0));
    results.ChordLength = (b - a).Length();
    results.ArcLength = 0.0;
    for (unsigned i = left; i < right; ++i)
        results.ArcLength += (samples.GetPoint(i + 1) - samples.GetPoint(i)).Length();
    return Code::Success;
}

}  // namespace

// An extremum is where rising and falling change over. Equal neighbours leave the trend as it was,
// so a flat top is placed at its last sample: 0, 1, 2, 2, 1 has its maximum at 3.
int ComputeLocalExtrema(const CurvatureProfile& curvatures, Extrema& extrema) {
    extrema.clear();
    int trend = 0;
    for (unsigned i = 0; i + 1 < curvatures.size(); ++i) {
        const int now = (curvatures[i + 1] > curvatures[i]) - (curvatures[i + 1] < curvatures[i]);
        if (now == 0) continue;
        if (now == -trend) extrema.emplace_back(i, now < 0);
        trend = now;
    }
    if (extrema.empty()) return Code::NoPeak;
    if (const int code = MergeShallowMinima(curvatures, extrema)) return code;
    // The ends are no turning points, so they join only after the merging. Each takes the opposite
    // kind of its neighbour to keep the list alternating: a lone maximum at 3 of 5 samples gets
    // minima at 0 and 4.
    extrema.emplace_front(0, !extrema.front().second);
    extrema.emplace_back(unsigned(curvatures.size() - 1), !extrema.back().second);
    return Code::Success;
}

// Without a maximum of positive curvature, index is 0 and the code still Success, so the caller
// has to test the curvature. Of two maxima equally near, the higher is taken.
int FindClosestMaximum(const Extrema& extrema, const GPointDouble& point, const GMultiLine& samples,
                       const CurvatureProfile& curvatures, unsigned& index, double& curvature) {
    index = 0;
    curvature = curvatures.empty() ? 0.0 : curvatures[0];
    double leastSquare = NoLimit;
    for (const auto& [i, isMaximum] : extrema) {
        if (!isMaximum || i >= curvatures.size() || i >= samples.GetPointCount() || !(curvatures[i] > 0.0)) continue;
        const double square = (samples.GetPoint(i) - point).SquareLength();
        if (square < leastSquare || (square == leastSquare && curvatures[i] >= curvature))
            index = i, curvature = curvatures[i], leastSquare = square;
    }
    return Code::Success;
}

// On a flat top noise decides which sample is the highest, so the middle of the top is taken. If
// samples 8 to 13 are high, first is 8, end is 14 and middle 11.
int FindMaxCurvaturePoint(unsigned index, const double& curvature, const CurvatureProfile& curvatures,
                          unsigned& middle) {
    const auto isHigh = [&](unsigned i) { return i < curvatures.size() && curvatures[i] >= Plateau * curvature; };
    unsigned first = index, end = index + 1;
    while (first > 0 && isHigh(first - 1)) --first;
    while (isHigh(end)) ++end;
    middle = (first + end) / 2;
    return Code::Success;
}

// Change per sample, over three steps to dampen noise: 1.0, 0.9, 0.6 and 0.4 at samples 8 to 11
// give -0.2 at 10. The first two samples and the last lack a neighbour and keep 0.
void BuildMeanSlopes(const CurvatureProfile& curvatures, std::vector<double>& slopes) {
    slopes.assign(curvatures.size(), 0.0);
    for (std::size_t i = 2; i + 1 < slopes.size(); ++i) slopes[i] = (curvatures[i + 1] - curvatures[i - 2]) / 3.0;
}

// Returns the sample where the curvature falls fastest on the way, or to if it falls nowhere.
// Samples at or above the threshold still belong to the top. The first negative one ends the walk,
// so nothing beyond it counts.
unsigned SearchBestSlope(const std::vector<double>& slopes, unsigned from, unsigned to,
                         const CurvatureProfile& curvatures, double threshold) {
    const Way way(from, to, curvatures.size());
    unsigned best = to;
    double steepest = 0.0;
    for (std::int64_t i = way.First; i != way.End; i += way.Step) {
        if (curvatures[i] >= threshold) continue;
        if (curvatures[i] < 0.0) break;
        // Slopes follow the rising index, so on the way left a slope of 0.2 is a fall of 0.2.
        if (const double fall = -slopes[i] * double(way.Step); fall > steepest) steepest = fall, best = unsigned(i);
    }
    return best;
}

// Looks for the first change of sign and judges it. For SteepCrossing and RootFound index gets the
// last sample before the change; otherwise the caller's value stands.
int CurvatureRootFinding(unsigned from, unsigned to, const CurvatureProfile& curvatures,
                         const std::vector<double>& slopes, const Extrema& extrema, double, unsigned& index,
                         RootFindingEnum& kind) {
    const CurvatureProfile& c = curvatures;
    const Way way(from, to, c.size());
    std::int64_t i = way.First;
    while (i != way.End && (c[i] > 0.0) == (c[way.First] > 0.0)) i += way.Step;

    const auto isUnbalanced = [&] {
        auto after = std::ranges::find_if(extrema, [&](const auto& extremum) { return extremum.first >= i; });
        if (after == extrema.begin() && after != extrema.end()) ++after;
        if (after == extrema.end()) return false;
        const double a = std::abs(c[std::prev(after)->first]), b = std::abs(c[after->first]);
        return a > Unbalanced * b || b > Unbalanced * a;
    };
    const std::int64_t before = i - way.Step;
    // End isn't visited, so i + Step is still in the profile. The third case extends the line
    // through the two samples: 0.2 and -0.1 lead to -0.4, and a next sample above twice that,
    // -0.8, is accepted without a look at the extrema.
    if (i == way.End)
        kind = NoSignChange;
    else if (std::abs(slopes[i]) < BriskSlope || std::abs(slopes[before]) < BriskSlope)
        kind = FlatSlope;
    else if (c[i + way.Step] > 2.0 * (2.0 * c[i] - c[before]))
        kind = SteepCrossing;
    else
        kind = isUnbalanced() ? UnbalancedExtrema : RootFound;
    if (kind == SteepCrossing || kind == RootFound) index = unsigned(before);
    return Code::Success;
}

int ComputeREPs(const CurvatureProfile& curvatures, double threshold, unsigned peak, const Extrema& extrema,
                double step, unsigned& left, unsigned& right) {
    const std::int64_t top = peak, first = SamplesBefore, last = std::int64_t(curvatures.size()) - 1 - SamplesAfter;
    left = right = peak;
    // With fewer than 8 samples none has a tangent. Both ends stay at the peak, and
    // MeasureBetweenREPs then reports Failed.
    if (last < first) return Code::Success;
    std::vector<double> slopes;
    BuildMeanSlopes(curvatures, slopes);

    // The flank from the peak towards the first or the last sample that has a tangent.
    const auto findEnd = [&](std::int64_t way, std::int64_t limit) {
        if ((limit - top) * way < 1) return unsigned(limit);
        const auto between = [&](double i) {
            return unsigned(std::clamp(i, double(std::min(top, limit)), double(std::max(top, limit))));
        };
        const auto from = unsigned(top + way);
        const unsigned steepest = SearchBestSlope(slopes, from, unsigned(limit), curvatures, threshold);
        // Where the tangent at the steepest sample reaches 0. The 0.5 rounds, as the conversion
        // cuts off: sample 20 with a curvature of 0.3 and a slope of -0.1 gives 23.5, hence 23. A
        // slope of 0 makes this useless, which falls sorts out.
        const double zero = steepest - curvatures[steepest] / slopes[steepest] + 0.5;
        const bool falls = slopes[steepest] * double(way) < 0.0 && std::isfinite(zero);
        unsigned end = falls ? between(zero) : unsigned(limit);

        RootFindingEnum kind;
        // A crossing may lie up to three times as far out as the tangent's foot: with the peak at
        // 15 and the foot at 23, the search runs to 39 or to the limit.
        const unsigned reach = between(double(top + 3 * (std::int64_t(end) - top)));
        CurvatureRootFinding(from, reach, curvatures, slopes, extrema, step, end, kind);
        return end;
    };
    left = findEnd(-1, first);
    right = findEnd(1, last);
    return Code::Success;
}

int ComputePoints(KylDLSectionResults& results, const KylDLSectionPosition& position) {
    const CurvatureProfile& curvatures = results.Curvatures;
    if (curvatures.size() != results.SmoothedSection.GetPointCount()) return Code::Failed;

    Extrema extrema;
    unsigned left = 0, right = 0;
    if (results.IsArc) {
        // For an arc, these two x bring in sample numbers, not coordinates. MeasureBetweenREPs
        // overwrites them, so they must be set anew before another call. With 10 and 20, left is
        // 9, right is 20 and the maximum is put at 15.
        const double first = results.LeftREP.x, end = results.RightREP.x;
        if (!(first >= 1.0 && first < end && end < double(curvatures.size()))) return Code::Failed;
        left = unsigned(first) - 1;
        right = unsigned(end);
        extrema = {{left + 1, false}, {(left + 1 + right) / 2, true}, {right, false}};
    } else if (const int code = ComputeLocalExtrema(curvatures, extrema)) {
        return code;
    }

    unsigned maximum = 0, peak = 0;
    double curvature = 0.0;
    FindClosestMaximum(extrema, position.Point, results.SmoothedSection, curvatures, maximum, curvature);
    FindMaxCurvaturePoint(maximum, curvature, curvatures, peak);
    results.PeakPoint = results.SmoothedSection.GetPoint(peak);
    // Also catches the index 0 that FindClosestMaximum leaves when it has found nothing.
    if (!(curvatures[peak] > 0.0)) return Code::NoPeak;
    results.PeakRadius = 1.0 / curvatures[peak];

    if (!results.IsArc)
        ComputeREPs(curvatures, curvatures[peak] / 2.0, maximum, extrema, results.SampleStep, left, right);
    return MeasureBetweenREPs(results, position.Direction, left, right);
}

int ComputePointsAndDLM(KylDLSectionResults& results, const KylDLSectionPosition& position, const GMultiLine& section) {
    using Extraction::ExtractMultilineClosestVertex;
    using Projection::ProjectPointOnMultiline;
    // Has to come first: it provides the corner and the opening, and ensures one curvature per
    // smoothed sample, so that the closest vertex can serve as an index into the curvatures.
    if (const int code = ComputePoints(results, position)) return code;
    const GPointDouble& corner = results.TangentIntersection;
    const auto [foot, footCode] = ProjectPointOnMultiline::Compute({corner, HandleOf(section)});
    const auto [closest, closestCode] =
        ExtractMultilineClosestVertex::Compute({HandleOf(results.SmoothedSection), corner});
    if (footCode != ProjectPointOnMultiline::ExitCode::Success ||
        closestCode != ExtractMultilineClosestVertex::ExitCode::Success)
        return Code::Failed;
    results.DLMPoint = foot.ProjectedPoint;
    // Measured to the nearest vertex of the smoothed section, whereas DLMPoint lies on the section
    // that was passed in.
    results.DLMDistance = std::sqrt(closest.SquaredDistance);

    const double curvature = results.Curvatures[closest.VertexIndex], opening = results.OpeningAngle;
    if (curvature == 0.0) return Code::NoPeak;
    results.DLMRadius = 1.0 / curvature;
    // An opening of pi / 2 and a curvature of 0.5 give about 27.8. Flanks in line, with an opening
    // of pi, give 0.
    results.SharpnessIndex = std::sin(opening / 2.0) * (pi - opening) / 2.0 * 100.0 * curvature;
    return Code::Success;
}

}  // namespace kyl::Algo::DesignLine
