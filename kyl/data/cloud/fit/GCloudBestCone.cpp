// The cone nearest to the points, by steps of Gauss and Newton. They only lead there from nearby, so without a given
// axis or angle several are tried, on a sample; the best cone then takes its last steps on all points.
#include <algorithm>
#include <numbers>
#include <optional>
#include <utility>

#include "kyl/data/cloud/fit/BestElementShared.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/fit/NormalEquations_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::Cloud {

using namespace Fit;
using std::numbers::pi;
namespace BestElementShared = Algo::Approximation::BestElementShared;

namespace {

constexpr std::size_t FewestPoints = 6;  // as many as a cone has unknowns

// At a height z over the point, the radius is Radius + z * tan(HalfAngle).
struct ConeFitParameters {
    GPointDouble Point;
    GVector3 Axis;
    double Radius = 0.0;
    double HalfAngle = 0.0;  // in radians; to start from, 0 is none
    double Length = 0.0;
    double Deviation = Unmeasured;  // stays so when there is no fit
};

// The unknowns, in the cone's own frame: its moves along x and y; that of its surface along the normal; its half angle;
// the lean of its axis towards x and y. They serve a cone that is nearly a cylinder as well as one that is nearly a
// plane.
using Equations = Algo::Approximation::NormalEquations<6>;

Equations BuildConeNormalEquations(const Points& points, const ConeFitParameters& cone) {
    const Matrix3x3 frame = FrameAlong(cone.Axis);
    const double sine = std::sin(cone.HalfAngle), cosine = std::cos(cone.HalfAngle);
    return SumOver<Equations>(points, [&](Equations& equations, const GPointDouble& p) {
        const GVector3 q = frame * (p - cone.Point);
        const double distance = std::sqrt(q.x * q.x + q.y * q.y);
        if (distance < 1e-8) return;
        const double x = q.x / distance, y = q.y / distance, beside = distance - cone.Radius,
                     lever = q.z * cosine + distance * sine;
        equations.Add(beside * cosine - q.z * sine,
                      {-x * cosine, -y * cosine, -1.0, -beside * sine - q.z * cosine, -x * lever, -y * lever});
    });
}

// The same cone, with its point and radius amid the points. From far away, a change of the angle would look like a move
// of the surface, and the equations couldn't tell them apart.
ConeFitParameters Anchored(ConeFitParameters cone, const Points& points) {
    const double sine = std::sin(cone.HalfAngle), cosine = std::cos(cone.HalfAngle);
    const auto add = [&](double& sum, const GPointDouble& p) {
        const GVector3 v = p - cone.Point;
        sum += (PartAcross(v, cone.Axis).Length() - cone.Radius) * sine + Dot(v, cone.Axis) * cosine;
    };
    const double slide = SumOver<double>(points, add) / double(points.size());
    cone.Point += slide * cosine * cone.Axis;
    cone.Radius += slide * sine;
    return cone;
}

ConeFitParameters Moved(ConeFitParameters cone, const Equations::Vector& step) {
    const Matrix3x3 toWorld = FrameAlong(cone.Axis).Transpose();
    cone.Point += toWorld * GVector3(step[0], step[1], -step[2] * std::sin(cone.HalfAngle));
    cone.Radius += step[2] * std::cos(cone.HalfAngle);
    cone.HalfAngle += step[3];
    cone.Axis = (toWorld * GVector3(step[4], step[5], 1.0)).Normalized();
    return cone;
}

ConeFitParameters IterateConeFit(const Points& points, ConeFitParameters cone) {
    constexpr int MostRounds = 3;     // through few points, one cone in 400 takes more than one
    constexpr double Exact = 1e-20;   // a sum of squares that rounding alone leaves
    constexpr double Settled = 1e-4;  // what the next step promises, against the sum of squares
    const auto linearise = [&](const ConeFitParameters& at) { return BuildConeNormalEquations(points, at); };
    const auto move = [&](const ConeFitParameters& from, const Equations::Vector& step) {
        return std::optional(Anchored(Moved(from, step), points));
    };
    cone = Anchored(cone, points);
    cone.Deviation = Unmeasured;
    double before = Unmeasured;
    for (int round = 0; round < MostRounds; ++round) {
        const double squares = Minimise(cone, 0, linearise, move);
        const Equations there = linearise(cone);
        if (there.GainOf(there.Solve()) <= Settled * squares + Exact) {
            const auto spare = double(points.size() - FewestPoints);
            cone.Deviation = spare > 0.0 ? std::sqrt(squares / spare) : 0.0;
            break;
        }
        if (!(squares < std::exchange(before, squares))) break;
    }
    return cone;
}

// A deviation below "close" ends the search.
ConeFitParameters FitConeFromAxis(const Points& points, ConeFitParameters start, double close) {
    if (start.HalfAngle != 0.0) return IterateConeFit(points, start);
    ConeFitParameters best;
    for (const double degrees : {45.0, 5.0, 85.0, -45.0, -85.0}) {
        start.HalfAngle = degrees * Degree;
        const ConeFitParameters cone = IterateConeFit(points, start);
        if (cone.Deviation == Unmeasured) continue;
        const bool isFoundTwice = std::abs(cone.Deviation - best.Deviation) < 1e-6 * cone.Deviation;
        if (cone.Deviation < best.Deviation) best = cone;
        if (cone.Deviation < close || (isFoundTwice && points.size() > FewPoints)) break;
    }
    return best;
}

// Flat points lie on many cones: on all those that are nearly a plane, or huge, or pass through their one ring.
bool IsBetterThanPlane(const GCloud& cloud, const Points& points, const ConeFitParameters& cone) {
    GPointDouble middle;
    GVector3 normal;
    if (BestPlaneOf(cloud, middle, normal) != 0) return false;
    const double squares = cone.Deviation * cone.Deviation * double(points.size() - FewestPoints);
    return ShowsBend(squares, HeightsOf(points, {}, normal).SquaresAboutMean(), points.size(),
                     Math::Utility::AccuracyWithin(cloud.GetMaxDimension(), middle));
}

// Makes it begin at the narrow end of the points, or at its tip where some lie beyond that, and widen along its axis.
void NormaliseConeExtent(const Points& points, ConeFitParameters& cone) {
    if (std::tan(cone.HalfAngle) <= 0.0) cone.Axis = -cone.Axis;
    const double slope = std::abs(std::tan(cone.HalfAngle));
    const Deviations heights = HeightsOf(points, cone.Point, cone.Axis);
    const double start = slope > 0.0 ? std::max(heights.Lowest, -cone.Radius / slope) : heights.Lowest;
    cone.Point += start * cone.Axis;
    cone.Radius = std::max(cone.Radius + start * slope, 0.0);
    cone.HalfAngle = std::atan(slope);
    cone.Length = heights.Highest - start;
}

std::optional<ConeFitParameters> FitConeOnCloud(const GCloud& cloud, ConeFitParameters start) {
    constexpr std::size_t SampleSize = 1000;  // about: of the points that a start is judged by
    if (cloud.GetNumber() < FewestPoints || !(cloud.GetMaxDimension() > 0.0)) return {};
    GPointDouble centroid;
    cloud.GetCentroid(centroid);
    Points points;
    BestElementShared::transformPointsToCentroid(&cloud, centroid, points);

    std::vector<GVector3> axes{start.Axis};
    if (!(start.Axis.Length() > 0.1)) {
        Matrix3x3 spread;
        SpreadAxesOf(cloud, spread);
        axes = {GVector3::ZDir, GVector3::XDir, GVector3::YDir, {1.0, 1.0, 1.0},
                spread.Row(0),  spread.Row(1),  spread.Row(2)};
    }
    // On a small cone, a wrong fit comes within any fixed distance too; and so it does among few points.
    const double close = points.size() <= FewPoints ? 0.0 : std::min(0.005, 1e-4 * cloud.GetMaxDimension());
    const Sample sample(points, SampleSize);
    ConeFitParameters best;
    for (const GVector3& axis : axes) {
        start.Axis = axis.Normalized();
        const ConeFitParameters cone = FitConeFromAxis(sample.Get(), start, close);
        if (cone.Deviation < best.Deviation) best = cone;
        if (best.Deviation < close) break;
    }
    if (best.Deviation != Unmeasured && sample.Get().size() < points.size()) best = IterateConeFit(points, best);
    if (best.Deviation == Unmeasured || !IsBetterThanPlane(cloud, points, best)) return {};
    NormaliseConeExtent(points, best);
    if (std::min(best.Length, best.Radius + best.Length * std::tan(best.HalfAngle)) < s_AbsoluteAccuracy) return {};
    best.Point += GVector3(centroid);
    return best;
}

Feature::FCone FeatureOf(const ConeFitParameters& cone) {
    Feature::FCone feature(cone.Point, -cone.HalfAngle / Degree, cone.Axis, cone.Radius, cone.Length);
    feature.Reverse();
    return feature;
}

// ---- Rejection

Residual ResidualOf(const ConeFitParameters& cone) {
    return [feature = FeatureOf(cone)](const GPointDouble& p) { return std::abs(feature.SqPointDistance(p, nullptr)); };
}

struct Refits {
    ConeFitParameters Cone{.Point = {}, .Axis = {}, .Deviation = 0.0};
    double MaxDeviation = 0.0;  // squared
    GCloud Kept;
    std::optional<GCloud> Rejected;
    int Result = 0;
};

// Begins with the cone of the points inside.
Refits Refit(const GCloud& all, const Points& points, const GCloud& inside, const ConeFitParameters& start,
             std::size_t rejectCount) {
    Refits refits;
    refits.Kept = inside;
    for (int i = 0; i < MostRefits; ++i) {
        const std::optional<ConeFitParameters> fitted = FitConeOnCloud(refits.Kept, start);
        if (!fitted) {
            refits.Result = 1;
            break;
        }
        const Residual residualOf = ResidualOf(*fitted);
        const double largest = SumOver<Deviations>(points, [&](Deviations& sum, const GPointDouble& p) {
                                   sum.Add(residualOf(p));
                               }).Largest();
        const bool isSame = fitted->Deviation == refits.Cone.Deviation || largest == refits.MaxDeviation;
        refits.Cone = *fitted, refits.MaxDeviation = largest;
        if (rejectCount > 0) Split(all, residualOf, rejectCount, &refits.Rejected.emplace(), refits.Kept);
        if (rejectCount == 0 || isSame) break;
    }
    return refits;
}

}  // namespace

int GCloud::BestCone(unsigned flags, GPointDouble& point, GVector3& axis, double& radius, double& angle, double& length,
                     double& maxDeviation, double& deviation, Thermometer*, unsigned rejectCount, GCloud* rejected,
                     GCloud* kept) const {
    constexpr double NoAngle = 99999999.99;  // and beyond, in radians: the same as 0
    if (GetNumber() < FewestPoints) return 1;
    if ((flags & ConeFit::NeedsAxis) && axis.equals({})) return FitResult::NullVector;
    const ConeFitParameters start{{}, axis, radius, std::abs(angle * Degree) < NoAngle ? -angle * Degree : 0.0};
    const GCloud all(*this);  // shares the points, and this cloud may also be an output
    const Points points = PointsOf(all);

    Residual squareOf;
    const auto tryOnce = [&](const GCloud& some, bool, Thermometer*) {
        const std::optional<ConeFitParameters> cone = FitConeOnCloud(some, start);
        if (cone) squareOf = ResidualOf(*cone);
        return cone ? 0 : 1;
    };
    const RejectingFit trial{.FewestKept = FewestPoints,
                             .FitsAny = FewestPoints,
                             .Restart = [] {},
                             .FitOnce = tryOnce,
                             .ResidualOf = [&](const GPointDouble& p) { return std::sqrt(squareOf(p)); },
                             .MakeFeature = {}};
    const Refits best = Refit(all, points, FindBeginning(all, rejectCount, trial), start, rejectCount);
    const ConeFitParameters& cone = best.Cone;
    maxDeviation = best.MaxDeviation;
    if (rejected && best.Rejected) *rejected = *best.Rejected;

    point = cone.Point, axis = cone.Axis, radius = cone.Radius, length = cone.Length;
    angle = -cone.HalfAngle / Degree, deviation = cone.Deviation;
    if (rejected && rejectCount > 0) rejected->AutoCompact();
    if (kept) {
        *kept = best.Kept;
        kept->AutoCompact();
    }
    return best.Result;
}

}  // namespace kyl::Data::Cloud
