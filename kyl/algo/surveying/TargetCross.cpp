// The ends of a cross's arms are extreme points of the cloud, so one of the six lines through two of those runs along a
// line of the cross. The other line stands square on it, where the points that are left over have their median.
#include "kyl/algo/surveying/TargetCross.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/algo/approximation/ApproxLineFromCloud.h"
#include "kyl/algo/surveying/TargetPlane.h"
#include "kyl/algo/surveying/TargetSearch_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloudExt.h"
#include "kyl/foundation/Dump.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/LevenbergMarquardt.h"

namespace kyl::Algo::Surveying {
namespace {

using Data::Cloud::GetSubCloud;
using Data::Feature::FLine;
using Ids = std::vector<std::uint64_t>;
using LinePair = std::pair<AlignedPoints, AlignedPoints>;
using Math::Distance::SquareDistPtInfLine2D;

constexpr double SecondBand = 0.165;   // to each side, of the length of the first line: a third of it in all
constexpr double LeastCoverage = 0.9;  // of the edge points, by the two lines of the cross
constexpr double TrustedShare = 0.9;   // of the points, in the fit
// About 0.342. Lines at 70 to 110 degrees to each other pass, as the cosine is compared without
// its sign.
const double MaxCosine = std::cos(70.0 * Degree);

// The ids come out in increasing order, which GetRemainingIds needs of its list.
template <class Test>
Ids IdsWhere(const PointCloud& cloud, const Test& test) {
    Ids ids;
    std::uint64_t i = 0;
    for (const GPointDouble& p : cloud) {
        if (test(p)) ids.push_back(i);
        ++i;
    }
    return ids;
}

Ids IdsNearLine(const PointCloud& cloud, const GPointDouble& a, const GPointDouble& b, double distance) {
    return IdsWhere(cloud, [&](const GPointDouble& p) { return SquareDistPtInfLine2D(p, a, b) < distance * distance; });
}

// Works on its own copy, so the order of the caller's values survives. n counts from 0 and must be
// below the number of values.
double NthSmallest(std::vector<double> values, std::size_t n) {
    std::ranges::nth_element(values, values.begin() + std::ptrdiff_t(n));
    return values[n];
}

std::optional<AlignedPoints> FitLine(const PointCloud& cloud, Ids ids) {
    using Approximation::ApproxLineFromCloud;
    const auto [fit, code] = ApproxLineFromCloud::Compute({GetSubCloud(cloud, ids)});
    if (code != ApproxLineFromCloud::ExitCode::Success) return std::nullopt;
    return AlignedPoints{std::move(ids), fit.Line};
}

// Takes the line through a and b as one line of the cross and looks for the other among the points
// that it leaves over. Any check that fails drops the candidate.
std::optional<LinePair> TryLine(const PointCloud& cloud, const GPointDouble& a, const GPointDouble& b,
                                double tolerance) {
    DebugTool::Dump().Multiline("ExtractTargetCenter_PlanarCloud_potentialLine", a, b);
    if (a == b) return std::nullopt;
    const std::size_t count = cloud.GetPointCount();
    Ids along = IdsNearLine(cloud, a, b, tolerance);
    // At least three points must remain for the second line: of 10 points, 7 along the first will
    // do and 8 won't.
    if (along.size() + 3 > count) return std::nullopt;

    const PointCloud rest = GetSubCloud(cloud, GetRemainingIds(count, along));
    const GVector3 ab = b - a;
    std::vector<double> feet;
    // Where p falls on the line, as a share of ab: 0 at a and 1 at b. Points of the second line
    // gather around the crossing, so the median gives its place even with some strays.
    for (const GPointDouble& p : rest) feet.push_back(Dot(p - a, ab) / ab.SquareLength());
    const GPointDouble foot = a + ab * NthSmallest(feet, feet.size() / 2);

    // The band runs square to ab through the foot. With ab 0.3 long, it reaches 0.0495 to each
    // side. The line fitted to its points may be tilted against the band, so the angle is checked
    // afterwards.
    std::optional<AlignedPoints> second =
        FitLine(rest, IdsNearLine(rest, foot, foot + GVector3(-ab.y, ab.x, 0.0), SecondBand * ab.Length()));
    if (!second) return std::nullopt;
    DebugTool::Dump().Multiline("ExtractTargetCenter_PlanarCloud_secondLine", second->Line.GetStart(),
                                second->Line.GetEnd());
    if (std::abs(Dot(ab.Normalized(), second->Line.Normal)) > MaxCosine) return std::nullopt;
    // No point counts twice, as the second line draws on the rest only. Of 100 points, 60 and 28
    // are too few, while 60 and 31 suffice.
    if (LeastCoverage * double(count) > double(along.size() + second->PointIds.size())) return std::nullopt;

    // This moves the ids away, so it has to follow the count above.
    std::optional<AlignedPoints> first = FitLine(cloud, std::move(along));
    if (!first) return std::nullopt;
    return LinePair(std::move(*first), std::move(*second));
}

}  // namespace

ExtremePointsIds GetExtremePointIds(const PointCloud& cloud) {
    if (cloud.IsEmpty()) return {};
    const Matrix3x4 toPlane = ComputeTransformationMatrixFromWorldToPlane(cloud);
    std::vector<GPointDouble> points;
    for (const GPointDouble& p : cloud) points.push_back(toPlane * p);
    // With std::greater, min_element finds the greatest coordinate. Among equals the first point
    // wins.
    const auto first = [&](int axis, auto isBeyond) {
        const auto coordinate = [&](const GPointDouble& p) { return axis == 0 ? p.x : p.y; };
        return std::uint64_t(std::ranges::min_element(points, isBeyond, coordinate) - points.begin());
    };
    return {first(0, std::less()), first(1, std::less()), first(0, std::greater()), first(1, std::greater())};
}

Ids GetRemainingIds(std::uint64_t count, const Ids& ids) {
    Ids remaining;
    // Both sequences run upwards, so one pass will do: a count of 5 and the ids 1 and 3 leave 0, 2
    // and 4.
    auto listed = ids.begin();
    for (std::uint64_t i = 0; i < count; ++i) {
        while (listed != ids.end() && *listed < i) ++listed;
        if (listed == ids.end() || *listed != i) remaining.push_back(i);
    }
    return remaining;
}

std::optional<LinePair> FindPerpendicularLines(const PointCloud& cloud, const double& tolerance) {
    if (cloud.IsEmpty()) return std::nullopt;
    const auto [left, bottom, right, top] = GetExtremePointIds(cloud);
    const auto coverage = [](const LinePair& lines) {
        return lines.first.PointIds.size() + lines.second.PointIds.size();
    };
    std::optional<LinePair> best;
    for (const auto& [a, b] :
         {std::pair(left, right), {left, top}, {left, bottom}, {right, top}, {right, bottom}, {bottom, top}}) {
        std::optional<LinePair> lines = TryLine(cloud, cloud.GetPoint(a), cloud.GetPoint(b), tolerance);
        // The lines that hold the most points win, and the earlier ones on a tie. One point may be
        // extreme in two directions; TryLine turns down the pair that it makes with itself.
        if (lines && (!best || coverage(*lines) > coverage(*best))) best = std::move(lines);
    }
    return best;
}

std::optional<std::pair<GPointDouble, double>> FindCross(const PointCloud& cloud, const double& tolerance) {
    using namespace Math::Intersection;
    const std::optional<LinePair> lines = FindPerpendicularLines(cloud, tolerance);
    if (!lines) return std::nullopt;
    const FLine &first = lines->first.Line, &second = lines->second.Line;
    GPointDouble centre;
    const unsigned where = IntLine3D(centre, first.GetStart(), first.GetEnd(), second.GetStart(), second.GetEnd(), 0.0);
    if (!(where & (Line3DAtA1 | Line3DInsideA | Line3DAtA2 | Line3DAtB1 | Line3DInsideB | Line3DAtB2)))
        return std::nullopt;
    // A line may be followed either way, so the direction with x >= 0 is taken: (-1, 1) becomes
    // (1, -1) and gives -45 degrees rather than 135.
    const GVector3 direction = first.Normal.x < 0.0 ? -first.Normal : first.Normal;
    return std::pair(centre, std::atan2(direction.y, direction.x));
}

std::pair<GPointDouble, double> OptimizeCross(const PointCloud& cloud, const GPointDouble& centre, double angle,
                                              double bandWidth) {
    const Details::CrossFrame start(centre, angle);
    // The band is cut once, around the cross at the start, so the number of residuals stays the
    // same throughout the fit.
    const PointCloud band = GetSubCloud(
        cloud, IdsWhere(cloud, [&](const GPointDouble& p) { return start.DistanceToLines(p) < std::abs(bandWidth); }));
    DebugTool::Dump().Cloud("ExtractTargetCenter_PlanarCloud_optimize_cross_subcloud", band);
    std::vector<GPointDouble> points;
    for (const GPointDouble& p : band) points.push_back(p);

    // Derivatives are taken by steps relative to the parameters, which rounding would swallow near 0. So these are the
    // changes of the cross, with the band as the unit of length, plus 1.
    const auto crossOf = [&](std::span<const double> x) {
        // With a band width of 0.02, x = (1.5, 1, 1.1) moves the centre by 0.01 along the x axis
        // and turns the cross by 0.1 radians.
        return std::pair(centre + GVector3(x[0] - 1.0, x[1] - 1.0, 0.0) * bandWidth, angle + (x[2] - 1.0));
    };
    const auto evaluate = [&](std::span<const double> x, std::span<double> residuals) {
        const auto [movedCenter, movedAngle] = crossOf(x);
        const Details::CrossFrame cross(movedCenter, movedAngle);
        for (std::size_t i = 0; i < points.size(); ++i) residuals[i] = std::pow(cross.DistanceToLines(points[i]), 2);
        // Of 25 points, the limit is the 23rd smallest residual, at index 22, so at most two are
        // dropped. They become 0 instead of being left out, which keeps one residual for each
        // point, and they are chosen anew at each evaluation.
        const double limit =
            NthSmallest({residuals.begin(), residuals.end()}, std::size_t(TrustedShare * double(points.size())));
        std::ranges::replace_if(
            residuals, [&](double r) { return r > limit; }, 0.0);
    };
    std::array parameters{1.0, 1.0, 1.0};
    Math::LevenbergMarquardt::Minimize(parameters, points.size(), evaluate, {.MaxCalls = 800});
    return crossOf(parameters);
}

}  // namespace kyl::Algo::Surveying
