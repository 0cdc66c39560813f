// Fitting a shape without the points that lie farthest from it. For the sources of the fits only.
#pragma once

#include <functional>
#include <memory>
#include <tuple>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"

namespace kyl::Data::Cloud::Fit {

using Residual =
    std::function<double(const Math::Algebra::GPointDouble&)>;  // larger is worse; asked by several threads
constexpr double RejectedFirst = double(1e38f);
constexpr int MostRefits = 10;  // mostly the same points are rejected sooner

// The points with the greatest residuals, so many of them; of equal ones the first.
std::vector<GCloudPointRef> FindFarthest(const GCloud& cloud, const Residual& residual, std::size_t count);
// These points and the others, in clouds that share them with the first.
void Split(const GCloud& cloud, const Residual& residual, std::size_t count, GCloud* rejected, GCloud& kept);
void Split(const GCloud& cloud, const std::vector<GCloudPointRef>& farthest, GCloud* rejected, GCloud& kept);
// For the first fit, before there is a shape to measure by: the cloud without those of its "count" outermost points
// that lie far outside all others. Any shape would rather pass through such a stray than through the rest, and keep it.
GCloud WithoutStrays(const GCloud& cloud, std::size_t count);

// What a kind of shape brings to FitWithRejection. The functions work on the caller's variables.
struct RejectingFit {
    std::size_t FewestKept;   // the fit fails with fewer points, and rejects none of so many
    std::size_t FitsAny;      // some such shape passes close by any so many points: they tell nothing of strays
    bool IsOutline = false;   // its deviations begin at 0 instead of 1, and each fit has the same share of the progress
    bool SplitsLast = false;  // by the final shape; else as for the last refit, even one given up
    std::function<void()> Restart;  // gives the shape's variables back what they held before the first fit
    std::function<int(const GCloud& points, bool isRefit, General::Thermometer* progress)> FitOnce;  // 0 when it worked
    Residual ResidualOf;                                                                             // a distance
    std::function<std::unique_ptr<Feature::GFeature>()> MakeFeature;
    // Of an outline with ends: which of the points tell each end that isn't forced; see PointsAtEnds.
    std::function<std::vector<std::vector<Math::Algebra::GPointDouble>>(
        const std::vector<Math::Algebra::GPointDouble>&)>
        EndsOf = {};
};

// Gives the variables back the values that they have now.
template <class... T>
std::function<void()> Restoring(T&... variables) {
    return [references = std::tie(variables...), values = std::tuple<T...>(variables...)]() mutable {
        references = values;
    };
}

// The points for the first fit. Mostly those WithoutStrays; but where that fit would keep a stray, and reject a good
// point for it, those nearest to a shape that lies clearly closer to all but "count" points.
GCloud FindBeginning(const GCloud& cloud, std::size_t count, const RejectingFit& fit);

// Whether all but "count" points are those of an outline in a plane, and not of walls along it.
constexpr double FlatShare = 0.02;  // of the extent, for the root of the mean square height
bool LiesFlat(const GCloud& cloud, std::size_t count);

// Fits the points of FindBeginning, and then the best ones of all, until one of the deviations, which FitOnce writes,
// stays the same; or until the best ones would leave an end of an outline without any. 0, or 1 on failure: "kept" is
// then untouched. Unless all points lie near the shape, it also fails when they don't tell an end of it: none lies
// there, or no more than may be rejected, and rejected points could as well stand for them.
int FitWithRejection(const GCloud& cloud, unsigned rejectCount, const RejectingFit& fit, double& maxDeviation,
                     double& rmsDeviation, GCloud* rejected, GCloud* kept, General::Thermometer* progress);

inline GCloud* CloudBehind(PointCloud* cloud) { return cloud ? &cloud->Convert() : nullptr; }

}  // namespace kyl::Data::Cloud::Fit
