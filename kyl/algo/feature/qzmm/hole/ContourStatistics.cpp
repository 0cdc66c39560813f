// How far points lie from a hole or a stud: as statistics by which a fit is refined, and as values for the inspector.
#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "kyl/algo/feature/qzmm/hole/Processing_internal.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Feature::QZMM {

using Policy = EControlFeatureComputationPolicy;

namespace {

using Distance = std::function<double(const GPointDouble&)>;
// Stands for a distance that can't be measured. It is so large that any ordinary threshold rejects
// the point.
constexpr double Far = std::numeric_limits<double>::max();

// With so many points, or at least its corners. Nothing for a feature that is no flat outline.
std::optional<Multiline> OutlineOf(const GFeature& feature, std::uint32_t count) {
    using Discretize = Algo::Feature::DiscretizeToMultiline;
    const auto draw = [&](Discretize::Curve curve) {
        return Discretize::Compute(Discretize::InputDiscretizeByNumberOfPoints{curve, count}).Output;
    };
    if (const auto* const circle = dynamic_cast<const FCircle*>(&feature)) return draw(circle);
    if (const auto* const slot = dynamic_cast<const FRoundSlot*>(&feature)) return draw(slot);
    if (const auto* const slot = dynamic_cast<const FSquareSlot*>(&feature)) return draw(slot);
    if (const auto* const polygon = dynamic_cast<const FRegularPolygon*>(&feature)) return draw(polygon);
    return {};
}

// Takes away the part along the normal, which must have unit length for this to hold. With the
// centre at zero and the normal along z, (3, 4, 5) becomes (3, 4, 0), which is 5 from the axis.
GVector3 AcrossAxis(const GFeature& feature, const GPointDouble& p) {
    const GVector3 offset = p - feature.Center;
    return offset - Dot(offset, feature.Normal) * feature.Normal;
}

// The returned function copies the outline but only refers to the feature, so the feature must
// outlive it. Points are first dropped into the plane of the feature, so their height above it
// doesn't count.
Distance ToOutline(const GFeature& feature, const Multiline& outline, double whenLost) {
    return [&feature, outline, whenLost](const GPointDouble& p) {
        using Project = Algo::Projection::ProjectPointOnMultiline;
        const GPointDouble inPlane = feature.Center + AcrossAxis(feature, p);
        const auto [foot, code] = Project::Compute({.Point = inPlane, .Multiline = outline});
        return code == Project::ExitCode::Success ? (foot.ProjectedPoint - inPlane).Length() : whenLost;
    };
}

// Builds the measuring function once per cloud, so that the outline is drawn once and not again
// for each point.
Distance ByPolicy(const GFeature& feature, Policy policy) {
    switch (policy) {
        case Policy::DistanceToOutline:
            return ToOutline(feature, OutlineOf(feature, 360).value_or(Multiline()), Far);
        case Policy::DistanceToAxis:
            return [&feature](const GPointDouble& p) { return AcrossAxis(feature, p).Length(); };
        case Policy::DistanceToConeSurface:
            // Positive inside the cone and negative outside, measured square to the axis and not
            // to the slanted surface.
            return [cone = FCone(feature)](const GPointDouble& p) {
                // A share of the cone's length: 0 at its centre, where the base radius holds, and
                // 1 at the top. With radii 2 and 6 and a length of 8, a point 2 along the axis
                // gives 0.25 and a radius of 3.
                const double along = Dot(p - cone.Center, cone.Normal) / cone.Length;
                const double radius = std::lerp(cone.BaseRadius, cone.TopRadius, along);
                // Beyond the ends the radius is extrapolated, and past the tip it would be zero or
                // less, where there is no surface to measure to.
                return radius > 0.0 ? radius - AcrossAxis(cone, p).Length() : Far;
            };
        default:
            return [&feature](const GPointDouble& p) { return (p - feature.Center).Length(); };
    }
}

// Result i belongs to point i of the cloud, an order on which both callers rely. The points are
// copied into a vector so that the parallel loop can reach them by index.
std::vector<double> Measure(const PointCloud& cloud, const Distance& distance) {
    std::vector<GPointDouble> points;
    points.reserve(cloud.GetPointCount());
    for (const GPointDouble& p : cloud) points.push_back(p);
    std::vector<double> distances(points.size());
    // Each task writes its own slot, so no lock is needed. The distance function is called from
    // several threads at once and must not change any shared state.
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(points),
                                            [&](std::size_t i) { distances[i] = distance(points[i]); });
    return distances;
}

void LogStatistics(const InputParameter& params, const std::vector<double>& distances) {
    // At least 1, so that the shares stay well-defined for an empty cloud.
    const double count = double(std::max<std::size_t>(distances.size(), 1));
    double least = Far, most = 0.0, mean = 0.0, variance = 0.0;
    // Divides before adding: two values of Far, added whole, would overflow.
    for (const double d : distances) least = std::min(least, d), most = std::max(most, d), mean += d / count;
    double farBelow = 0.0, below = 0.0, above = 0.0, farAbove = 0.0;
    // A second pass, because the deviations need the finished mean.
    for (const double d : distances) {
        const double off = d - mean;
        variance += off * off / count;
        // The conditional picks which counter to raise. A deviation of -0.25 counts as far below
        // and -0.15 as below, while 0.05 is counted nowhere.
        if (off < -0.1) ++(off < -0.2 ? farBelow : below);
        if (off > 0.1) ++(off > 0.2 ? farAbove : above);
    }
    LogStep(params, "Computed statistic errors between computed feature and points on contour:");
    LogStep(params, "  - #elts computed on : {}", distances.size());
    LogStep(params, "  - min dist to center = {}", least);
    LogStep(params, "  - max dist to center = {}", most);
    LogStep(params, "  - mean dist to center = {}", mean);
    LogStep(params, "  - standard deviation = {}", std::sqrt(variance));
    LogStep(params, "  - #points which distance is <-0.2 from mean distance = {}", farBelow);
    LogStep(params, "  - #points which distance is in[-0.2,-0.1[ from mean distance = {}", below);
    LogStep(params, "  - #points which distance is in[0.1,0.2] from mean distance = {}", above);
    LogStep(params, "  - #points which distance is >0.2 from mean distance = {}", farAbove);
}

}  // namespace

// Returns the percentage of points rejected by the threshold and leaves the points for the next
// fit in kept. A result of 0 can also mean that nothing was judged, or that too few points were
// good; in those cases kept is the full copy.
double DumpStatsDistPointCloudToFeatureIntoGeometryAutomotiveFeature(const InputParameter& parameters,
                                                                     const PointCloud& points, const GFeature* feature,
                                                                     Policy policy, double reference, double threshold,
                                                                     PointCloud& kept) {
    DumpOf(parameters).Cloud("FeatureContourToUseToBestFit", points);
    // Must come before the early returns, which hand back this copy.
    kept = points.Clone();
    if (!feature || policy == Policy::NoControl) return 0.0;

    const std::vector<double> distances = Measure(points, ByPolicy(*feature, policy));
    std::vector<float> isGood;
    // A mark per point, in the order of the cloud, as the separation below expects. The comparison
    // is strict, so a point exactly at the threshold is rejected.
    for (const double d : distances) isGood.push_back(std::abs(d - reference) < threshold ? 1.0f : 0.0f);
    const auto goodCount = std::size_t(std::ranges::count(isGood, 1.0f));
    LogStatistics(parameters, distances);
    LogStep(parameters, "  - #good points which distance is in acceptable threshold {} = {}", reference, goodCount);
    // Too few to define a circle, so the selection is dropped. Past this line there are at least
    // three distances, and the percentage can't divide by zero.
    if (goodCount < 3) return 0.0;

    points.Convert().SeparateCloudAccordingToSelection(isGood, GCloud::ScoreAsInspectionPolicy::None, &kept.Convert(),
                                                       nullptr, nullptr);
    // Existing normals are left alone, and new ones are estimated only if every kept point has a
    // scanning direction.
    if (kept.IsScanningDirectionDefinedOnAllPoints() && !HasNormals(kept)) EstimateNormals(kept, {});
    // With 200 points, of which 190 are good, this is 5.
    const double percentage = double(distances.size() - goodCount) * 100.0 / double(distances.size());
    LogStep(parameters, "  - %error = {}%", percentage);
    return percentage;
}

// Features with a flat outline are measured in their plane to that outline, and others by their
// full distance. On an outline a value of -1 marks a point that couldn't be projected; real
// distances there are not negative.
void WriteInspectionDistances(const GFeature& feature, PointCloud& cloud, double step) {
    using Inspection = ExtraData::CloudInspectionExtraData;
    constexpr double MostPoints = 1440.0;  // of the outline

    // One outline point per step: a perimeter of 60 and a step of 0.5 give 120.
    const double count = feature.GetPerimeter() / step;
    // The test must precede the cast. A zero step makes the count infinite or not a number,
    // neither of which fits an integer; both fail the test and get the maximum.
    const auto outline = OutlineOf(feature, std::uint32_t(count >= 0.0 && count < MostPoints ? count : MostPoints));
    const Distance toSurface = [&](const GPointDouble& p) { return FullDistanceFrom(feature, p); };
    const std::vector<double> distances = Measure(cloud, outline ? ToOutline(feature, *outline, -1.0) : toSurface);

    SetValueType(cloud.Convert(), GCloud::FloatValue, {.Max = 1.0f});
    // Runs alongside the range, which must visit the points in the same order as Measure did.
    std::size_t i = 0;
    for (auto&& value : Cloud::CloudRange(cloud, Cloud::Component::WriteExtraData<Inspection>()))
        value.SetValueFloat(float(distances[i++]));
    // Comes last, once the new values are in place.
    cloud.Convert().UpdateGradientRange();
}

}  // namespace kyl::Data::Feature::QZMM
