#include "kyl/data/cloud/fit/Rejection_internal.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud::Fit {

namespace TBBHelper = Multithread::TBBHelper;

namespace {

// Of each coordinate.
GPointDouble MedianOf(Points points) {
    std::erase_if(points, [](const GPointDouble& p) { return !p.IsValid(); });
    GPointDouble median;
    const auto half = points.begin() + std::ptrdiff_t(points.size() / 2);
    for (std::size_t axis = 0; axis < 3 && !points.empty(); ++axis) {
        std::ranges::nth_element(points, half, {}, [axis](const GPointDouble& p) { return p[axis]; });
        median[axis] = (*half)[axis];
    }
    return median;
}

}  // namespace

std::vector<GCloudPointRef> FindFarthest(const GCloud& cloud, const Residual& residual, std::size_t count) {
    constexpr std::size_t Grain = 4096;
    std::vector<double> residuals(cloud.GetNumber());
    count = std::min(count, residuals.size());
    if (count == 0) return {};
    const CloudRange points(cloud, Component::Coordinate());
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points, Grain), [&](const auto& chunk) {
        std::size_t i = chunk.begin().GetPointIndex();
        for (const Math::Algebra::GPointDouble& p : chunk) {
            const double value = residual(p);
            residuals[i++] = std::isnan(value) ? std::numeric_limits<double>::infinity() : value;
        }
    });
    std::vector<double> sorted = residuals;
    const auto last = sorted.begin() + std::ptrdiff_t(count - 1);
    std::nth_element(sorted.begin(), last, sorted.end(), std::greater<>());
    const double limit = *last;
    auto ties = std::size_t(std::count(sorted.begin(), last + 1, limit));  // that belong to the farthest

    std::vector<GCloudPointRef> farthest;
    farthest.reserve(count);
    CloudCursor cursor(cloud, 0);
    for (const double d : residuals) {
        if (d > limit || (d == limit && ties > 0)) {
            if (d == limit) --ties;
            farthest.push_back({cursor.GetSubsetIndex(), std::uint32_t(cursor.GetPosition())});
        }
        cursor.Increment();
    }
    return farthest;
}

void Split(const GCloud& cloud, const Residual& residual, std::size_t count, GCloud* rejected, GCloud& kept) {
    GCloud inside(cloud), outside;
    GCloud::SubsetsMap map;
    GCloud::CopyWithSubsetsMap(cloud, outside, map);
    for (const GCloudPointRef& p : FindFarthest(cloud, residual, count))
        inside.SetBit(p, false), outside.SetBit(p, true);
    GCloud::Swap(inside, kept);
    if (rejected) GCloud::Swap(outside, *rejected);
}

GCloud WithoutStrays(const GCloud& cloud, std::size_t count) {
    constexpr double Far = 3.0;  // times the reach of the others from the middle
    GCloud inside(cloud);
    if (count == 0 || count >= cloud.GetNumber()) return inside;
    const Points points = PointsOf(cloud);
    const GPointDouble middle = MedianOf(Sample(points).Get());
    const Residual distanceOf = [&](const GPointDouble& p) {
        return p.IsValid() ? (p - middle).Length() : std::numeric_limits<double>::infinity();
    };
    std::vector<double> distances(points.size());
    std::ranges::transform(points, distances.begin(), distanceOf);
    const auto outermost = distances.end() - std::ptrdiff_t(std::min(count, points.size() / 2));
    std::ranges::nth_element(distances, outermost - 1);
    const double limit = Far * outermost[-1];
    const auto strays = std::count_if(outermost, distances.end(), [limit](double d) { return d > limit; });
    if (strays == 0 || limit == 0.0) return inside;
    for (const GCloudPointRef& p : FindFarthest(cloud, distanceOf, std::size_t(strays))) inside.SetBit(p, false);
    return inside;
}

int FitWithRejection(const GCloud& cloud, unsigned rejectCount, const RejectingFit& fit, double& maxDeviation,
                     double& rmsDeviation, GCloud* rejected, GCloud* kept, Thermometer* progress) {
    maxDeviation = rmsDeviation = fit.IsOutline ? 0.0 : 1.0;
    if (cloud.GetNumber() < fit.FewestPoints) return 1;
    const GCloud all(cloud);  // shares the points, and the cloud may also be an output
    const std::size_t count = std::min<std::size_t>(rejectCount, all.GetNumber() - fit.FewestKept);

    constexpr double EvenShare = 1.0 / (MostRefits + 1);
    const double firstShare = fit.IsOutline ? (count == 0 ? 1.0 : EvenShare) : (count == 0 ? 0.9 : 0.45);
    if (Thermometer stage(firstShare, progress); fit.FitOnce(WithoutStrays(all, count), false, &stage) != 0) return 1;

    GCloud inside(all);
    if (count > 0) {
        Thermometer refits(fit.IsOutline ? 1.0 - EvenShare : 0.45, progress);
        double lastMax = 0.0, lastRms = 0.0;
        int done = 0;
        for (; done < MostRefits && maxDeviation != lastMax && rmsDeviation != lastRms; ++done) {
            Thermometer stage(fit.IsOutline ? 1.0 / MostRefits : 0.5, fit.IsOutline ? 0 : 1, &refits);
            lastMax = maxDeviation, lastRms = rmsDeviation;
            Split(all, fit.ResidualOf, count, rejected, inside);
            if (fit.FitOnce(inside, true, &stage) != 0) return 1;
        }
        if (done == 0 || fit.SplitsLast) Split(all, fit.ResidualOf, count, rejected, inside);
    } else if (rejected) {
        rejected->Empty();
    }

    const std::unique_ptr<Feature::GFeature> feature = fit.MakeFeature();
    if (kept) {
        inside.ComputeDeviationsToFeature(*feature);
        GCloud::Swap(inside, *kept);
    }
    if (rejected && rejected->GetNumber() > 0) rejected->ComputeDeviationsToFeature(*feature);
    const Thermometer rest(1.0, ThermoShare::OfRest, progress);
    return 0;
}

}  // namespace kyl::Data::Cloud::Fit
