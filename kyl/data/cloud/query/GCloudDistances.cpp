// The plane that fits a cloud best, and how far the points lie from simple shapes. Everything is measured in world
// coordinates, so the frames of the subsets don't matter, not even when one scales.
#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr std::size_t Grain = 8192;  // points for each task, so that its work outweighs its start

auto PointsOf(const GCloud& cloud) {
    const CloudRange points(cloud, Component::Coordinate());
    return TBBHelper::MakeBlockedRange(points, Grain);
}

// ---- Distances, as functions of a point

auto ToPoint(const GPointDouble& point) {
    return [=](const GPointDouble& p) { return (p - point).Length(); };
}
auto ToAxis(const GPointDouble& origin, const GVector3& direction) {
    return [=, unit = direction.Normalized()](const GPointDouble& p) { return Cross(p - origin, unit).Length(); };
}
auto ToPlane(const GPointDouble& origin, const GVector3& normal, bool absolute) {
    return [=, unit = normal.Normalized()](const GPointDouble& p) {
        const double height = Dot(p - origin, unit);
        return absolute ? std::abs(height) : height;
    };
}
auto ToCone(const Feature::FCone& cone) {
    return [&cone](const GPointDouble& p) { return DistanceFrom(cone, p); };
}

// ---- Statistics

template <class Function>
double MeanOf(const GCloud& cloud, const Function& f) {
    const auto add = [&](const auto& chunk, double sum) {
        for (const GPointDouble& p : chunk) sum += f(p);
        return sum;
    };
    const std::size_t count = cloud.GetNumber();
    if (count == 0) return 0.0;
    return TBBHelper::ParallelDeterministicReduce(PointsOf(cloud), 0.0, add, std::plus<>()) / double(count);
}

template <class Distance>
double DeviationOf(const GCloud& cloud, const Distance& distance, const double* givenMean) {
    const double mean = givenMean ? *givenMean : MeanOf(cloud, distance);
    return std::sqrt(MeanOf(cloud, [&](const GPointDouble& p) {
        const double d = distance(p) - mean;
        return d * d;
    }));
}

struct Range {
    double Min = std::numeric_limits<double>::max();
    double Max = -std::numeric_limits<double>::max();
};

template <class Distance>
Range RangeOf(const GCloud& cloud, const Distance& distance) {
    return TBBHelper::ParallelReduce(
        PointsOf(cloud), Range(),
        [&](const auto& chunk, Range range) {
            for (const GPointDouble& p : chunk) {
                const double d = distance(p);
                range = {std::min(range.Min, d), std::max(range.Max, d)};
            }
            return range;
        },
        [](const Range& a, const Range& b) {
            return Range{std::min(a.Min, b.Min), std::max(a.Max, b.Max)};
        });
}

template <class Distance>
int GetRange(const GCloud& cloud, const Distance& distance, double* range) {
    if (cloud.GetNumber() == 0) return 1;
    const auto [min, max] = RangeOf(cloud, distance);
    range[0] = min, range[1] = max;
    return 0;
}

}  // namespace

double GCloud::GetMeanDist2Point(const GPointDouble& point) const { return MeanOf(*this, ToPoint(point)); }
double GCloud::GetMeanDist2Axis(const GPointDouble& origin, const GVector3& direction) const {
    return MeanOf(*this, ToAxis(origin, direction));
}
double GCloud::GetMeanDist2Plane(const GPointDouble& origin, const GVector3& normal, bool absolute) const {
    return MeanOf(*this, ToPlane(origin, normal, absolute));
}
double GCloud::GetMeanDist2Cone(const Feature::FCone& cone) const { return MeanOf(*this, ToCone(cone)); }

int GCloud::GetRangeOfDist2Point(const GPointDouble& point, double* range) const {
    return GetRange(*this, ToPoint(point), range);
}
int GCloud::GetRangeOfDist2Axis(const GPointDouble& origin, const GVector3& direction, double* range) const {
    return GetRange(*this, ToAxis(origin, direction), range);
}
int GCloud::GetRangeOfDist2Plane(const GPointDouble& origin, const GVector3& normal, double* range,
                                 bool absolute) const {
    return GetRange(*this, ToPlane(origin, normal, absolute), range);
}
int GCloud::GetRangeOfDist2Cone(const Feature::FCone& cone, double* range) const {
    return GetRange(*this, ToCone(cone), range);
}

double GCloud::GetStdDevOfDist2Point(const GPointDouble& point, const double* mean) const {
    return DeviationOf(*this, ToPoint(point), mean);
}
double GCloud::GetStdDevOfDist2Axis(const GPointDouble& origin, const GVector3& direction, const double* mean) const {
    return DeviationOf(*this, ToAxis(origin, direction), mean);
}
double GCloud::GetStdDevOfDist2Plane(const GPointDouble& origin, const GVector3& normal, const double* mean,
                                     bool absolute) const {
    return DeviationOf(*this, ToPlane(origin, normal, absolute), mean);
}
double GCloud::GetStdDevOfDist2Cone(const Feature::FCone& cone, const double* mean) const {
    return DeviationOf(*this, ToCone(cone), mean);
}

// ---- Best plane

namespace {

// A square in the plane, large enough for the whole cloud. It begins with the plane's point.
void DrawPlane(const GCloud& cloud, const GPointDouble& point, const GVector3& normal, Line::Multiline& outline) {
    const GPointDouble low = cloud.GetLowerPoint(), high = cloud.GetUpperPoint();
    GPointDouble middle;
    Math::Projection::ProjPtPlane(middle, point, normal, low + (high - low) / 2.0);
    Matrix3x3 frame;
    frame.InitLandmarkZ(normal);
    const double half = (high - low).Length() / 2.0;
    const GVector3 x = frame.Row(0) * half, y = frame.Row(1) * half;

    outline.Clear();
    for (const GPointDouble& p :
         {point, middle - x - y, middle + x - y, middle + x + y, middle - x + y, middle - x - y}) {
        outline.InsertBack(p, 0.0);
    }
    outline.Convert().SetNormal(normal);
}

}  // namespace

int GCloud::BestPlane(GPointDouble& point, GVector3& normal, Thermometer* progress) const {
    const PointCloud handle(const_cast<GCloud*>(this), Conversion::DontTakeOwnership());
    using Algo::Approximation::ApproxPlaneFromCloud;
    const auto [output, exitCode] = ApproxPlaneFromCloud::Compute({handle, progress});
    if (exitCode != ApproxPlaneFromCloud::ExitCode::Success) return 1;
    point = output.Plane.Center;
    normal = output.Plane.Normal;
    return 0;
}

int GCloud::BestPlane(GPointDouble& point, GVector3& normal, bool drawPlane, Line::Multiline* outline, unsigned flags,
                      Thermometer* progress) const {
    const bool keepPoint = flags & PlaneFit::KeepPoint, keepNormal = flags & PlaneFit::KeepNormal,
               reverse = flags & PlaneFit::Reverse;
    if ((drawPlane && !outline) || GetNumber() < 3) return 1;
    if (keepNormal) {
        if (!(normal.Length() > double(Math::Utility::ZERO_FLT))) return 1;
        normal.Normalize();
        if (!keepPoint) GetCentroid(point);
    } else {
        GPointDouble centre;
        if (BestPlane(centre, normal, progress) != 0) return 1;
        if (!keepPoint) point = centre;
        if (reverse) normal = -normal;
    }
    if (drawPlane) DrawPlane(*this, point, normal, *outline);
    return 0;
}

int GCloud::BestPlane(GPointDouble& point, GVector3& normal, bool drawPlane, Line::Multiline* outline,
                      double& maxDeviation, double& rmsDeviation, unsigned flags, Thermometer* progress) const {
    if (const int failed = BestPlane(point, normal, drawPlane, outline, flags, progress)) return failed;
    const auto distance = ToPlane(point, normal, true);
    maxDeviation = RangeOf(*this, distance).Max;
    const double none = 0.0;
    rmsDeviation = DeviationOf(*this, distance, &none);
    return 0;
}

int GCloud::BestPlane(GPointDouble& point, GVector3& normal, bool drawPlane, Line::Multiline* outline, bool& isFlat,
                      unsigned flags, Thermometer* progress) const {
    if (const int failed = BestPlane(point, normal, drawPlane, outline, flags, progress)) return failed;
    isFlat = RangeOf(*this, ToPlane(point, normal, true)).Max <= 300.0 * Math::Utility::s_AbsoluteAccuracy;
    return 0;
}

// ---- Best plane without the farthest points

int GCloud::BestPlane(unsigned rejectCount, GPointDouble& point, GVector3& normal, double& maxDeviation,
                      double& rmsDeviation, Line::Multiline* outline, GCloud* rejected, GCloud* kept, unsigned flags,
                      Thermometer* progress) const {
    constexpr int MaximumRefits = 10;  // ends fits whose rejected points change for ever
    maxDeviation = rmsDeviation = 1.0;
    General::ThermProgress steps(progress, MaximumRefits + 3);
    const std::size_t count = GetNumber();
    if (count < 3) return 1;
    const std::size_t rejectedCount = std::min<std::size_t>(rejectCount, count - 3);
    const auto fit = [&](const GCloud& cloud, bool isLast) {
        steps.Progress(steps.GetStep(), ProgressMode::Increment);
        return cloud.BestPlane(point, normal, outline && isLast, outline, maxDeviation, rmsDeviation, flags, nullptr);
    };
    const Fit::RejectingFit trial{
        .FewestKept = 3,
        .FitsAny = 3,
        .Restart = Fit::Restoring(point, normal),
        .FitOnce = [&](const GCloud& some, bool,
                       Thermometer*) { return BestPlaneOf(some, point, normal, {.Flags = flags}); },
        .ResidualOf = [&](const GPointDouble& p) { return ToPlane(point, normal, true)(p); },
        .MakeFeature = {}};
    const GCloud first = Fit::FindBeginning(*this, rejectedCount, trial);
    if (const int failed = fit(first, rejectedCount == 0)) return failed;
    // The beginning may be a mere sample, and all points lie exactly in its plane.
    const bool hasStrays = first.GetNumber() < count && RangeOf(*this, ToPlane(point, normal, true)).Max > 0.0;

    // Each fit leaves out the points farthest from the last plane, until the plane stays.
    GCloud inside(*this), outside;
    int failed = 0;
    if (rejectedCount > 0 && (hasStrays || maxDeviation != 0.0 || rmsDeviation != 0.0)) {
        std::vector<GCloudPointRef> farthest;
        double lastMax = hasStrays ? -1.0 : 0.0, lastRms = lastMax;  // an exact fit must still set them aside
        for (int i = 0; i < MaximumRefits && !failed && maxDeviation != lastMax && rmsDeviation != lastRms; ++i) {
            lastMax = maxDeviation, lastRms = rmsDeviation;
            for (const GCloudPointRef& p : farthest) inside.SetBit(p, true);
            farthest = Fit::FindFarthest(*this, ToPlane(point, normal, true), rejectedCount);
            for (const GCloudPointRef& p : farthest) inside.SetBit(p, false);
            failed = fit(inside, true);
        }
        SubsetsMap map;
        CopyWithSubsetsMap(*this, outside, map);
        for (const GCloudPointRef& p : farthest) outside.SetBit(p, true);
    }

    steps.Progress(MaximumRefits + 1, ProgressMode::Position);  // few fits need so many
    const Thermometer storing(1.0, ThermoShare::OfRest, progress);
    if (kept && !failed) {
        inside.ComputePlaneDeviations(point, normal);
        Swap(inside, *kept);
    }
    if (rejected) {
        if (!failed && outside.GetNumber() > 0) outside.ComputePlaneDeviations(point, normal);
        Swap(outside, *rejected);
        rejected->AutoCompact();
    }
    return failed;
}

}  // namespace kyl::Data::Cloud
