// Fits a line, removes the points farthest from it, and fits again, until the deviations settle. The segment then
// reaches as far as the points do, also those that were removed, unless they are strays.
#include "kyl/data/cloud/fit/BestLineFromCloud.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/fit/FitLineToCloud.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Approximation {

using namespace Data::Cloud;
using Math::Distance::SquareDistPtLine3D;
using ExitCode = BestLineFromCloud::ExitCode;

namespace {

constexpr int MostRounds = 10;  // ends fits that creep on
constexpr double Infinity = std::numeric_limits<double>::infinity();

struct Separation {
    PointCloud Kept, Removed;
};

// Supplies the general search for a start with a line fit and its residuals. The two lambdas share
// last: fitOnce stores each successful fit there, and residualOf measures against it, so a
// residual means something only after a fit has succeeded.
GCloud FindBeginning(const BestLineFromCloud::Input& iParam) {
    FitLineToCloud::Output last;
    const auto fitOnce = [&](const GCloud& some, bool, General::Thermometer*) {
        // Borrows the points without owning them. The cast is needed for the wrapper alone, as the
        // fit gets the cloud only to read it.
        const PointCloud points(const_cast<GCloud*>(&some), Data::Conversion::DontTakeOwnership());
        // The ends are asked for because residualOf needs them; the deviations aren't used here.
        auto [fit, code] = FitLineToCloud::Compute({&points, true, false, iParam.Point, iParam.Direction});
        if (code == FitLineToCloud::ExitCode::Success) last = std::move(fit);
        return int(code);
    };
    const auto residualOf = [&](const GPointDouble& p) {
        return std::sqrt(SquareDistPtLine3D(p, last.Extremities[0], last.Extremities[1]));
    };
    return Fit::FindBeginning(iParam.Cloud->Convert(), iParam.NumberOfPointsToRemove,
                              {.FewestKept = 2,
                               .FitsAny = 2,
                               .Restart = [] {},
                               .FitOnce = fitOnce,
                               .ResidualOf = residualOf,
                               .MakeFeature = {}});
}

// Both clouds keep the order of the points. Of points equally far away, the later ones go.
Separation RemoveFarthest(const PointCloud& cloud, const Multiline& segment, std::size_t count) {
    const GPointDouble a = segment[0], b = segment[1];
    // Pairs compare by distance first and by index second, which settles ties. With distances 4,
    // 1, 4, 0 and a count of 1, the point at index 2 goes and the one at index 0 stays.
    std::vector<std::pair<double, std::size_t>> distances;
    distances.reserve(cloud.GetPointCount());
    // An invalid point counts as infinitely far, so it is among the first to go. A distance that
    // isn't a number would break the ordering that nth_element relies on.
    for (const GPointDouble& p : cloud)
        distances.emplace_back(p.IsValid() ? SquareDistPtLine3D(p, a, b) : Infinity, distances.size());
    // The count must not exceed the number of points. Run sees to that, as it demands two more
    // points than are removed.
    const auto farthest = distances.end() - std::ptrdiff_t(count);
    std::nth_element(distances.begin(), farthest, distances.end());
    std::vector<bool> isRemoved(distances.size());
    for (auto i = farthest; i != distances.end(); ++i) isRemoved[i->second] = true;

    Separation parts;
    std::size_t i = 0;
    for (const GPointDouble& p : cloud) (isRemoved[i++] ? parts.Removed : parts.Kept).AddPoint(p);
    return parts;
}

// The segment, made longer until it reaches the feet of the other one's ends. When both lie beyond it, it runs as they
// do.
Multiline ExtendExtremities(const Multiline& segment, const Multiline& other) {
    // Places are measured along the segment, 0 at its first end and 1 at its second, so the two
    // ends must differ. For a segment from x = 0 to x = 10 and another from -2 to 12, the places
    // are -0.2 and 1.2, and the result runs from -2 to 12.
    const GVector3 along = segment[1] - segment[0];
    const auto place = [&](const GPointDouble& p) { return Dot(p - segment[0], along) / along.SquareLength(); };
    const double first = place(other[0]), last = place(other[1]);
    double from = std::min({0.0, first, last}), to = std::max({1.0, first, last});
    // Here the other segment runs the opposite way and sticks out at both ends, so the result is
    // turned round to match it.
    if (first > 1.0 && last < 0.0) std::swap(from, to);
    return {segment[0] + from * along, segment[0] + to * along};
}

void ColorCloudByDistanceToLine(PointCloud& points, const Multiline& segment) {
    GCloud& cloud = points.Convert();
    SetValueType(cloud, GCloud::FloatValue);  // only such values become intensities
    // The range starts inside out, so that the first distance sets both ends. A distance that
    // isn't a number leaves them alone, because min and max return their first argument when the
    // comparison is false.
    float low = 1e37f, high = -1e37f;
    using Inspection = Component::WriteExtraData<Data::ExtraData::CloudInspectionExtraData>;
    for (auto [p, value] : CloudRange(points, Component::Coordinate(), Inspection())) {
        const float distance = std::sqrt(float(SquareDistPtLine3D(p, segment[0], segment[1])));
        value.SetValueFloat(distance);
        low = std::min(low, distance);
        high = std::max(high, distance);
    }
    // This has to wait until all values are written, since the limits come from the same pass.
    SetValueType(cloud, GCloud::Intensity, {.Min = low, .Max = high});
}

// Takes a first line from FindBeginning, then alternates between removing the farthest points and
// fitting the rest. The outputs are put together only at the end, so a failure returns an empty
// one.
Result<BestLineFromCloud::Output, ExitCode> Run(const BestLineFromCloud::Input& iParam) {
    const PointCloud& cloud = *iParam.Cloud;
    const std::size_t removeCount = iParam.NumberOfPointsToRemove;
    // Adding to the count, rather than subtracting from the number of points, keeps the unsigned
    // numbers from wrapping for small clouds.
    if (cloud.GetPointCount() < removeCount + 2) return {{}, ExitCode::NotEnoughPoints};

    // Ends and deviations are always asked for, whatever the caller wants, because the rounds
    // below need both.
    const auto fitTo = [&](const PointCloud& points, General::Thermometer* gauge) {
        return FitLineToCloud::Compute({&points, true, true, iParam.Point, iParam.Direction, gauge});
    };
    ProgressStages progress(iParam.ProgressBar, {1.0, removeCount > 0 ? 1.0 : 0.0});
    PointCloud beginning;
    beginning.Convert() = FindBeginning(iParam);
    auto [fit, code] = fitTo(beginning, progress.Next());
    if (code != FitLineToCloud::ExitCode::Success) return {{}, ExitCode::Failed};

    Separation parts;
    General::ThermProgress rounds(progress.Next(), MostRounds);
    for (int round = 0; removeCount > 0 && round < MostRounds; ++round) {
        parts = RemoveFarthest(cloud, fit.Extremities, removeCount);
        const auto [next, nextCode] = fitTo(parts.Kept, nullptr);
        if (nextCode != FitLineToCloud::ExitCode::Success) return {{}, ExitCode::Failed};
        // The comparison is exact, without a tolerance: one of the two deviations must come out
        // the very same as in the round before.
        const bool isSettled = next.MaxDistance == fit.MaxDistance || next.RMSDistance == fit.RMSDistance;
        // The new fit is taken over before the loop may end, so that it belongs to the points in
        // parts.Kept.
        fit = next;
        if (isSettled) break;
        rounds.Progress(1, ProgressMode::Increment);
    }

    BestLineFromCloud::Output output;
    output.Line = fit.Line;
    Multiline extremities = fit.Extremities;
    if (removeCount > 0) {
        PointCloud withoutFarStrays;
        // This second fit only tells how far the points reach. The line and the deviations still
        // come from the kept points, and if it fails, their extremities stand.
        withoutFarStrays.Convert() = Fit::WithoutStrays(cloud.Convert(), removeCount);
        const auto [ofAll, allCode] = fitTo(withoutFarStrays, nullptr);
        if (allCode == FitLineToCloud::ExitCode::Success)
            extremities = ExtendExtremities(fit.Extremities, ofAll.Extremities);
    }
    if (iParam.ComputeExtremities) output.Extremities = extremities;
    if (iParam.ComputeDeviations) output.MaxDistance = *fit.MaxDistance, output.RMSDistance = *fit.RMSDistance;
    // Without a removal, parts is empty and the whole cloud is kept. It is cloned because the
    // colouring below writes values into the points, which must not reach the caller's cloud.
    if (iParam.OutputKeptPoints) output.KeptPoints = removeCount > 0 ? parts.Kept : cloud.Clone();
    if (iParam.OutputRemovedPoints) output.RemovedPoints = parts.Removed;
    ColorCloudByDistanceToLine(output.KeptPoints, extremities);
    if (!output.RemovedPoints.IsEmpty()) ColorCloudByDistanceToLine(output.RemovedPoints, extremities);
    return {output, ExitCode::Success};
}

}  // namespace

Result<BestLineFromCloud::Output, ExitCode> BestLineFromCloud::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Failed, Run, iParam);
}

}  // namespace kyl::Algo::Approximation
