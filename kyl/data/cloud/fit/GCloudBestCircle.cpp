// The circle nearest to the points: from one through three of them, by alignments that may also scale.
#include <optional>

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Data::Cloud {

using namespace Fit;

namespace {

using Flag = GCloud::CircleFit;
constexpr unsigned AllKept = Flag::KeepRadius | Flag::KeepCentre | Flag::KeepNormal;

// Whether heights over the plane don't count. They don't in a fit that keeps the normal; but with the whole circle
// kept, there is no fit.
bool IsFlat(unsigned flags, bool inPlane) {
    return inPlane || ((flags & Flag::KeepNormal) && (flags & AllKept) != AllKept);
}

std::optional<Round> CircleThrough(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    Round circle;
    if (Math::Extraction::Circle3Points3D(circle.Centre, circle.Radius, a, b, c) != 0) return {};
    circle.Radius = std::sqrt(circle.Radius);
    return circle;
}

Deviations DeviationsFrom(const Round& circle, bool inPlane, const Points& points) {
    const double nearCenter = NearCenter * circle.Radius * circle.Radius;
    return SumOver<Deviations>(points, [&](Deviations& sum, const GPointDouble& p) {
        const GVector3 v = p - circle.Centre;
        const double height = inPlane ? 0.0 : Dot(v, circle.Axis), square = PartAcross(v, circle.Axis).SquareLength();
        if (square + height * height < nearCenter || square < Math::Utility::ZERO_DBLE) return;
        const double beside = std::sqrt(square) - circle.Radius;
        sum.Add(std::sqrt(beside * beside + height * height));
    });
}

// What isn't kept comes from the best plane, and from a circle through points far apart. False without such a plane.
bool Estimate(const GCloud& cloud, const Points& points, unsigned flags, Round& circle) {
    if ((flags & Flag::KeepCentre) && (flags & Flag::KeepNormal)) return true;
    GPointDouble middle;
    if (BestPlaneOf(cloud, middle, circle.Axis,
                    {.Flags = flags & Flag::KeepNormal ? GCloud::PlaneFit::KeepNormal : 0u}) != 0)
        return false;
    if (flags & Flag::KeepCentre) return true;

    const GPointDouble low = cloud.GetLowerPoint(), high = cloud.GetUpperPoint();
    const auto [a, b, c] = flags & Flag::KeepNormal ? ThreeFarApart(Flattened(points, middle, circle.Axis), low, high)
                                                    : ThreeFarApart(points, low, high);
    const std::optional<Round> guess = CircleThrough(a, b, c);
    if (!(flags & (Flag::KeepRadius | Flag::FromRadius)))
        circle.Radius = guess ? guess->Radius : cloud.GetMaxDimension() / 2.0;
    if (!(flags & Flag::FromCentre)) {
        circle.Centre = guess ? guess->Centre : middle;
        // Of a given radius, the guess only tells to which side an arc bends.
        if (guess && (flags & Flag::KeepRadius))
            circle.Centre = middle + (guess->Centre - middle) * (circle.Radius / guess->Radius);
    }
    circle.Centre = middle + PartAcross(circle.Centre - middle, circle.Axis);
    return true;
}

// One alignment. Returns how far it moved the circle, or nothing when that would be no improvement.
std::optional<double> Improve(Round& circle, bool keepRadius, bool inPlane, Descent& descent, double& count) {
    const Round from = circle;
    descent.Paired.Clear();
    for (const GPointDouble& p : descent.Sampled.Get()) {
        const GVector3 spoke = PartAcross(p - from.Centre, from.Axis);
        if (spoke.SquareLength() < NearCenter * from.Radius * from.Radius) continue;
        descent.Paired.Add(p, from.Centre + spoke * (from.Radius / spoke.Length()));
    }
    if (descent.Paired.Feet.empty()) return {};
    const Matrix3x4 motion = descent.Paired.Align(!keepRadius);
    const GPointDouble& foot = descent.Paired.Feet.back();
    GVector3 shift = motion * from.Centre - from.Centre;
    if (inPlane) shift = PartAcross(shift, from.Axis);
    const double growth = keepRadius ? 0.0 : (motion * (foot - from.Centre)).Length() - from.Radius;
    const GVector3 axis = inPlane ? from.Axis : (motion * from.Axis).Normalized();

    std::optional<double> moved;
    descent.Steps.Take(shift, {}, [&](double factor) {
        const Round next{from.Centre + factor * shift, axis, from.Radius + factor * growth};
        const Deviations deviations = DeviationsFrom(next, inPlane, descent.Sampled.Get());
        if (!(next.Radius > 0.0 && deviations.Count > 0.0 && deviations.Squares < descent.Error)) return false;
        circle = next, descent.Error = deviations.Squares, count = deviations.Count;
        moved = std::max({factor * shift.Length(), factor * (motion * foot - foot).Length(),
                          next.Radius * (axis - from.Axis).Length()});
        return true;
    });
    return moved;
}

bool Refine(Round& circle, bool keepRadius, bool inPlane, const Points& points, double extent, Thermometer* progress) {
    constexpr int MostIterations = 300;  // ends fits that creep on
    constexpr double Straight = 100.0;   // times the extent: a radius at which alignments only creep
    const Sample aligned(points, AlignedPoints);
    Descent descent(aligned.Get());
    for (int i = 0; i < MostIterations; ++i) {
        Thermometer stage(0.5, ThermoShare::OfRest, progress);
        ThermProgress(&stage, 1).Progress(1, ProgressMode::Position);
        double count = 0.0;
        const std::optional<double> moved = Improve(circle, keepRadius, inPlane, descent, count);
        if (!moved || circle.Radius > Straight * extent) {
            if (!descent.Refine()) break;
            continue;
        }
        const double rms = std::sqrt(descent.Error / count);
        if (!descent.Sampled.IsWhole()) {
            if (Descent::IsSampleSpent(i, *moved, rms)) descent.Refine();
        } else if (rms < s_AbsoluteAccuracy ||
                   (descent.Steps.IsLeapNext() && *moved < s_AbsoluteAccuracy / (MostIterations - i))) {
            break;
        }
    }
    return Settle(circle, inPlane ? RoundKind::Cylinder : RoundKind::Circle,
                  (keepRadius ? KeptRadius : 0u) | (inPlane ? KeptAxis : 0u), points, extent, progress);
}

bool FitCircle(const GCloud& cloud, const Points& points, unsigned flags, bool inPlane, Round& circle,
               Thermometer* progress) {
    if (!Estimate(cloud, points, flags, circle)) return false;
    Advance(progress, 0.2);
    if (flags & Flag::KeepCentre) {
        const auto add = [&](double& sum, const GPointDouble& p) {
            sum += PartAcross(p - circle.Centre, circle.Axis).Length();
        };
        if (!(flags & Flag::KeepRadius)) circle.Radius = SumOver<double>(points, add) / double(points.size());
        return true;
    }

    const Points flat = inPlane ? Flattened(points, circle.Centre, circle.Axis) : Points();
    const Points& used = inPlane ? flat : points;
    if (used.size() == 3) {
        const std::optional<Round> through = CircleThrough(used[0], used[1], used[2]);
        if (!through) return false;
        circle.Centre = through->Centre;
        if (!(flags & Flag::KeepRadius)) circle.Radius = through->Radius;
        return true;
    }
    Advance(progress, 0.1);
    Thermometer stage(0.6, progress);
    return Refine(circle, flags & Flag::KeepRadius, inPlane, used, cloud.GetMaxDimension(), &stage) &&
           circle.Radius > 0.0;
}

}  // namespace

int GCloud::BestCircle(GPointDouble& centre, GVector3& normal, double& radius, unsigned flags, bool inPlane,
                       Line::Multiline* drawing, double* maxDeviation, double* rmsDeviation,
                       Thermometer* progress) const {
    if (radius == 0.0) radius = s_AbsoluteAccuracy;
    if (drawing) drawing->Clear();
    if (GetNumber() < 2) return 1;
    const Points points = PointsOf(*this);
    Round circle{centre, normal.Normalized(), radius};
    inPlane = IsFlat(flags, inPlane);
    if ((flags & AllKept) != AllKept && !FitCircle(*this, points, flags, inPlane, circle, progress)) return 1;
    centre = circle.Centre, normal = circle.Axis, radius = circle.Radius;

    if (maxDeviation || rmsDeviation) {
        const Deviations deviations = DeviationsFrom(circle, inPlane, points);
        if (maxDeviation) *maxDeviation = deviations.Largest();
        if (rmsDeviation && deviations.Count == 0.0) return 1;
        if (rmsDeviation) *rmsDeviation = deviations.Rms();
    }
    if (drawing) {
        drawing->InsertBack(centre, 0.0);
        DrawCircle(*drawing, circle);
    }
    Advance(progress, 0.1);
    return 0;
}

int GCloud::BestCircle(unsigned rejectCount, GPointDouble& centre, GVector3& normal, double& radius, unsigned flags,
                       bool inPlane, double& maxDeviation, double& rmsDeviation, Line::Multiline* drawing,
                       PointCloud* rejected, PointCloud* kept, Thermometer* progress) const {
    const auto fitOnce = [&](const GCloud& points, bool, Thermometer* stage) {
        return BestCircleOf(points, centre, normal, radius,
                            {.Flags = flags,
                             .InPlane = inPlane,
                             .Drawing = drawing,
                             .MaxDeviation = &maxDeviation,
                             .RmsDeviation = &rmsDeviation,
                             .Progress = stage});
    };
    const bool isFlat = IsFlat(flags, inPlane);
    const auto residualOf = [&](const GPointDouble& p) {
        const double distance = PartAcross(p - centre, normal).Length();
        if (distance < 0.01 * radius) return RejectedFirst;
        const bool twice = (flags & (Flag::OutsideTwice | Flag::InsideTwice)) ==
                           (distance > radius ? Flag::OutsideTwice : Flag::InsideTwice);
        return std::hypot((distance - radius) * (twice ? 2.0 : 1.0), isFlat ? 0.0 : Dot(p - centre, normal));
    };
    const RejectingFit fit{.FewestKept = 3,
                           .FitsAny = 3,
                           .Restart = Restoring(centre, normal, radius),
                           .FitOnce = fitOnce,
                           .ResidualOf = residualOf,
                           .MakeFeature = [&] { return std::make_unique<Feature::FCircle>(centre, normal, radius); }};
    return FitWithRejection(*this, rejectCount, fit, maxDeviation, rmsDeviation, CloudBehind(rejected),
                            CloudBehind(kept), progress);
}

}  // namespace kyl::Data::Cloud
