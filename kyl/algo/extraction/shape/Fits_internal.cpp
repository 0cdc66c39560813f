/*
 * Turns gathered points into clouds for the best fits, thins selections by their deviation, and
 * keeps the best of several circles. Points are stored relative to one of their own, and a
 * selection is a set of bits over a cloud's points, so neither step loses digits or copies the
 * cloud's points. Circles start from three points and are then refined by five.
 */
#include "kyl/algo/extraction/shape/Fits_internal.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::Algo::Extraction {

// Subtracts the first point in double precision before anything becomes a float, then shifts the
// whole cloud back. Near 5,000,000 floats are 0.5 apart, so a detail of 0.05 would vanish without
// this. No points give an empty cloud, as there is no first one to subtract.
GCloud LocalCloudOf(std::span<const GPointDouble> points) {
    GCloud cloud;
    if (points.empty()) return cloud;
    std::vector<GPointSimple> offsets;
    offsets.reserve(points.size());
    for (const GPointDouble& p : points) offsets.emplace_back(GPointDouble(p - points.front()));
    cloud.AddPointsInMemory(offsets);
    cloud += GVector3(points.front());
    return cloud;
}

PointCloud EmptySelectionOf(const GCloud& cloud) {
    PointCloud selection(cloud.GetClone());
    // Compacting would drop the unselected points, and the bits would no longer match the cloud's
    // own points.
    selection.Convert().AutoCompacts = false;
    return selection;
}

// Judges the points in parallel and only notes those to drop; their bits are cleared afterwards,
// on one thread. Clearing them at once would change the selection while other threads walk it. The
// deterministic reduction splits and joins alike on each run, so the rounding of the sums doesn't
// depend on the threads.
Deviations KeepWithin(GCloud& selection, double tolerance,
                      const std::function<double(const GPointDouble&)>& deviation) {
    using namespace Data::Cloud;
    struct Verdict {
        Deviations Kept;
        std::vector<GCloudPointRef> Dropped;
    };
    const auto judge = [&](const auto& indices, Verdict verdict) {
        const CloudRange points(selection, *indices.begin(), *indices.end(), Component::Coordinate(),
                                Component::CloudPointInfo());
        for (const auto [p, stored] : points) {
            // A deviation equal to the tolerance stays. One that is not a number fails the
            // comparison and is dropped.
            if (const double e = deviation(p); std::abs(e) <= tolerance)
                verdict.Kept.Add(e);
            else
                verdict.Dropped.push_back({stored.Subset->GetIndexInCloud(), stored.Index});
        }
        return verdict;
    };
    const auto join = [](Verdict left, const Verdict& right) {
        left.Kept += right.Kept;
        left.Dropped.insert(left.Dropped.end(), right.Dropped.begin(), right.Dropped.end());
        return left;
    };
    const Verdict verdict = Multithread::TBBHelper::ParallelDeterministicReduce(
        Multithread::Indices<std::uint64_t>(0, selection.GetNumber(), 1 << 16), Verdict(), judge, join);
    for (const GCloudPointRef& point : verdict.Dropped) selection.SetBit(point, false);
    return verdict.Kept;
}

void StoreDeviations(GCloud& cloud, const Data::Feature::GFeature& shape) {
    SetValueType(cloud, GCloud::FloatValue, {.OnlyType = true});
    cloud.ComputeDeviationsToFeature(shape);
}

// Gives nothing when the points determine no circle, for instance three on a line, so a caller
// must test the result before use.
std::optional<Circle> Circle::Through(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    GPointDouble centre;
    double squareRadius = 0.0;
    if (Math::Extraction::Circle3Points3D(centre, squareRadius, a, b, c) != 0 || !centre.IsValid()) return {};
    return Circle{centre, GVector3(a, b, c, true), std::sqrt(squareRadius)};
}

void BestFivePointCircle::Offer(const std::array<GPointDouble, 5>& points, Circle& circle) {
    constexpr unsigned FromGiven = GCloud::CircleFit::FromRadius | GCloud::CircleFit::FromCentre;
    // The fit works on a copy, so a failure halfway leaves the caller's circle untouched.
    Circle fitted = circle;
    double deviation = 0.0;
    if (BestCircleOf(LocalCloudOf(points), fitted.Centre, fitted.Normal, fitted.Radius,
                     {.Flags = FromGiven, .MaxDeviation = &deviation}) != GCloud::FitResult::Done) {
        return;
    }
    // The caller gets the refined circle even when it doesn't beat the best one so far.
    circle = fitted;
    // Also turns away a deviation that is not a number. After 0.03, 0.01 and 0.01 the second
    // circle stays the best, as an equal one doesn't replace it.
    if (!(deviation < m_Deviation)) return;
    m_Deviation = deviation;
    m_Best.Init(circle.Centre, circle.Normal, circle.Radius);
}

}  // namespace kyl::Algo::Extraction
