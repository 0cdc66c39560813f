// The prism nearest to the points, by steps of Gauss and Newton. Only distances across its axis count, so the points
// may lie on its walls or on a flat outline. They are handed out to the sides anew for each step: at first by the
// outermost points, which needs no size, and in the end by their distances from the sides.
#include "kyl/data/cloud/fit/PrismFit_internal.h"

#include <optional>
#include <span>

#include "kyl/data/cloud/fit/BestElementShared.h"
#include "kyl/data/cloud/fit/NormalEquations_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/math/solver/MeanPlane.h"

namespace kyl::Data::Cloud::Fit::Prism {

using namespace Algo::Approximation::BestElementShared;

namespace {

// The cosine between the given normal and the result. Seen from their side, flat points lie on a section without size.
constexpr double SteepestTilt = 0.5;
constexpr double Rounding = 1e-6;  // of the extent: points so close to a section lie on it

unsigned FrozenBy(const Forced& forced) {
    const auto freeze = [](bool isFrozen, Unknown unknown) { return unsigned(isFrozen) << unknown; };
    return freeze(forced.HasNormal(), TiltX) | freeze(forced.HasNormal(), TiltY) | freeze(forced.Direction, Turn) |
           freeze(forced.Center, MoveX) | freeze(forced.Center, MoveY) |
           freeze(forced.Length || (forced.Square && forced.Width), HalfLength) | freeze(forced.Width, HalfWidth);
}

Unknowns Moved(Unknowns x, const Unknowns& step, const Forced& forced) {
    std::ranges::transform(x, step, x.begin(), std::plus<>());
    if (forced.Square) x[HalfWidth] = x[HalfLength];
    return x;
}

// Finds its way from a poor estimate. Nothing when the steps don't settle.
std::optional<Unknowns> Approach(Unknowns x, const Points& points, const Section& section, const Forced& forced) {
    // Points may change sides only in the first ones, or the fit wouldn't settle.
    constexpr int MostSteps = 102, StepsWithNewSides = 50;
    constexpr double Settled = 1e-10, GoodEnough = 1e-5, Astray = 1e6;  // the sizes of steps
    Sides sides(section.SideCount);
    double size = 1.0;
    for (int i = 0; i < MostSteps && size >= Settled && size <= Astray; ++i) {
        if (i < StepsWithNewSides) section.AssignByExtents(x, points, sides);
        const Unknowns step = section.Linearise(x, points, sides, forced).Solve(FrozenBy(forced));
        x = Moved(x, step, forced);
        size = Equations::SizeOf(step);
    }
    return size < GoodEnough ? std::optional(x) : std::nullopt;
}

// With each point on its nearest side. Returns the sum of squares.
double Settle(Unknowns& x, const Points& points, const Section& section, const Forced& forced) {
    Sides sides(section.SideCount);
    const auto linearise = [&](const Unknowns& at) {
        section.AssignNearest(at, points, sides);
        return section.Linearise(at, points, sides, forced);
    };
    const auto move = [&](const Unknowns& from, const Unknowns& step) {
        const Unknowns next = Moved(from, step, forced);
        return section.HasSize(next) ? std::optional(next) : std::nullopt;
    };
    return Minimise(x, FrozenBy(forced), linearise, move);
}

Unknowns SizesOf(const GeneralSlotData& shape) {
    return {0.0, 0.0, 0.0, 0.0, 0.0, shape.length / 2.0, shape.width / 2.0};
}

// From the outermost points, or without them: a single stray would make the shape too long, and take that end over.
GeneralSlotData EstimateShape(const Points& points, const Section& section, const Forced& forced,
                              const GeneralSlotData& given) {
    const auto squaresOf = [&](const GeneralSlotData& shape) {
        Points seen = points;
        transformPoints(seen, GetTransf(shape.center, shape.axis, shape.direction));
        Sides sides(section.SideCount);
        section.AssignNearest(SizesOf(shape), seen, sides);
        return section.Linearise(SizesOf(shape), seen, sides, forced).GetSumOfSquares();
    };
    GeneralSlotData around = given, within = given;
    section.Estimate(points, forced, around);
    section.Estimate(PulledIn(points, {given.direction, Cross(given.axis, given.direction)}), forced, within);
    const GeneralSlotData& best = squaresOf(within) < squaresOf(around) ? within : around;
    return forced.Center ? best : WithAnEndAtPoints(best, section.GetReach(best), points, squaresOf);
}

struct Fitted {
    GeneralSlotData Shape;
    double Squares;
};

Fitted ShapeOf(const Unknowns& x, const Matrix3x4& toStart, double squares) {
    const Matrix3x4 back = (MotionOf(x) * toStart).Inverse();
    return {
        {GPointDouble(back.t), back * GVector3::ZDir, back * GVector3::XDir, 2.0 * x[HalfLength], 2.0 * x[HalfWidth]},
        squares};
}

// Nothing when the points tell no such section. Their centroid is near the origin.
std::optional<Fitted> FitSection(Points points, const Section& section, const Forced& forced, GeneralSlotData shape) {
    shape.direction = PartAcross(shape.direction, shape.axis).Normalized();
    shape = EstimateShape(points, section, forced, shape);
    const Matrix3x4 toStart = GetTransf(shape.center, shape.axis, shape.direction);
    transformPoints(points, toStart);

    // Few points hardly tell a tilt, and it leads astray while the rest isn't in place. So the first start has settled
    // along the given normal. It also wins over those that fit no better, as many do where nothing tells the tilt.
    const Unknowns estimate = SizesOf(shape);
    Forced upright = forced;
    upright.Normal = true;
    Unknowns settled = estimate;
    Settle(settled, points, section, upright);
    const double exact = double(points.size()) * std::pow(Rounding * section.GetReach(shape), 2);
    Unknowns x{};
    double least = Unmeasured;
    // Where sides have no points, the approach may end farther from the section than it began.
    for (std::optional<Unknowns> start : {std::optional(settled), Approach(estimate, points, section, forced),
                                          forced.HasNormal() ? std::nullopt : std::optional(estimate)}) {
        if (!start || !section.HasSize(*start)) continue;
        const double squares = Settle(*start, points, section, forced);
        if (squares + exact < least && MotionOf(*start).Row(2).z > SteepestTilt) least = squares, x = *start;
    }
    if (least == Unmeasured) return {};
    if (!forced.Center && LieOnOneLine(points, MotionOf(x).Row(2), least)) return {};
    return ShapeOf(x, toStart, least);
}

// Above the plane of most points, so that a burr or a dent of a flat outline and strays beside it don't count.
double MedianHeight(Points points, const GVector3& normal) {
    Feature::FPlane plane(GPointDouble(), normal);
    const auto heightOf = [&](const GPointDouble& p) { return std::abs(Dot(p - plane.Center, plane.Normal)); };
    const auto most = points.begin() + std::ptrdiff_t(points.size() * 3 / 4);
    std::ranges::nth_element(points, most, {}, heightOf);
    Math::Utility::MeanPlane(std::span(points.begin(), most), plane);
    const auto middle = points.begin() + std::ptrdiff_t(points.size() / 2);
    std::ranges::nth_element(points, middle, {}, heightOf);
    return heightOf(*middle);
}

// Points without walls hardly tell a tilt, which then only follows the errors of their outline. So their own plane is
// tried too, and "forced" gets its normal. It gives way to walls: they rise from it clearly higher than noise, however
// low they are, and the tilt explains clearly more than by chance.
std::optional<Fitted> FitTiltedOrInPlane(const GCloud& cloud, const Points& points, const Section& section,
                                         Forced& forced, GeneralSlotData shape) {
    constexpr double NoisyShare = 0.15;  // of the spread across: higher points are those of walls
    constexpr double AsNoisy = 4.0;      // times the squares that a tilted prism leaves: so are the heights, by noise
    constexpr double Chance = 1e-3;      // that noise alone tells a tilt, which is two more unknowns
    const std::optional<Fitted> tilted = FitSection(points, section, forced, shape);
    GPointDouble onPlane;
    GVector3 normal;
    if (forced.HasNormal() || cloud.BestPlane(onPlane, normal, nullptr) != 0) return tilted;
    const double cosine = Dot(normal, shape.axis);
    if (std::abs(cosine) <= SteepestTilt) return tilted;
    const double height = MedianHeight(points, normal);  // the plane passes the centroid
    if (height > FlatShare * cloud.GetMaxDimension()) {
        Matrix3x3 spread;
        SpreadAxesOf(cloud, spread);
        if (height > NoisyShare * HeightsOf(points, {}, spread.Row(1)).Rms()) return tilted;
    }

    Forced inPlane = forced;
    inPlane.Normal = true;
    shape.axis = cosine < 0.0 ? -normal : normal;
    const std::optional<Fitted> flat = FitSection(points, section, inPlane, shape);
    if (!flat) return tilted;
    const double count = double(points.size()), exact = count * std::pow(Rounding * cloud.GetMaxDimension(), 2);
    const double clearly = std::pow(Chance, -2.0 / std::max(count - double(UnknownCount), 1.0));
    const double most = std::min(flat->Squares, height * height * count / AsNoisy);
    if (tilted && clearly * tilted->Squares + exact < most) return tilted;
    forced = inPlane;
    return flat;
}

// A sample, with a few points for each side, finds the way.
std::optional<GeneralSlotData> FitShape(const GCloud& cloud, const Section& section, Forced forced,
                                        GeneralSlotData shape) {
    GPointDouble centroid;
    cloud.GetCentroid(centroid);
    Points points;
    transformPointsToCentroid(&cloud, centroid, points);
    shape.center -= GVector3(centroid);
    const Sample sample(points, std::max(AlignedPoints, 8 * section.SideCount));
    std::optional<Fitted> fitted = FitTiltedOrInPlane(cloud, sample.Get(), section, forced, shape);
    if (!fitted) return {};
    if (sample.Get().size() < points.size()) {
        const GeneralSlotData& start = fitted->Shape;
        const Matrix3x4 toStart = GetTransf(start.center, start.axis, start.direction);
        transformPoints(points, toStart);
        Unknowns x = SizesOf(start);
        const double squares = Settle(x, points, section, forced);
        fitted = ShapeOf(x, toStart, squares);
    }
    if (HasNoEnd(fitted->Shape, forced, cloud)) return {};
    fitted->Shape.center += GVector3(centroid);
    return fitted->Shape;
}

}  // namespace

int FitPrism(const GCloud& cloud, const Section& section, const Forced& forced, const ShapeArguments& shape,
             double& maxDeviation, double& rmsDeviation) {
    if (cloud.GetNumber() < 5) return GCloud::FitResult::Failed;
    GeneralSlotData given = shape.Get();
    if (const int failed = CheckForced(forced, given)) return failed;
    if (GPointDouble onPlane; forced.BestPlane && cloud.BestPlane(onPlane, given.axis, nullptr) == 0) {
        if (Dot(given.axis, shape.Normal) < 0.0) given.axis = -given.axis;
        given.center = onPlane + PartAcross(given.center - onPlane, given.axis);
    }

    shape.Set({});
    maxDeviation = rmsDeviation = 0.0;
    if (!(Modulus(given.axis) >= 0.1 && Modulus(given.direction) >= 0.1)) return GCloud::FitResult::Failed;
    given.axis.Normalize();
    given.direction = PartAcross(given.direction, given.axis).Normalized();
    std::optional<GeneralSlotData> fitted;
    if (given.direction.IsValid()) fitted = FitShape(cloud, section, forced, section.FromCaller(given));
    if (!fitted) {
        maxDeviation = rmsDeviation = 1e20;
        return GCloud::FitResult::Failed;
    }
    GeneralSlotData& best = *fitted;
    if (forced.Plane || forced.BestPlane || section.KeepsLevel())
        best.center =
            given.center + PartAcross(best.center - given.center, forced.HasNormal() ? given.axis : best.axis);
    section.Measure(cloud, best, maxDeviation, rmsDeviation);
    shape.Set(section.ToCaller(best));
    return GCloud::FitResult::Done;
}

}  // namespace kyl::Data::Cloud::Fit::Prism
