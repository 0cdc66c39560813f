// Free-space carving: the ray to each point votes against the points of other times that it passes (RayVoting.cpp), and
// the votes become whole objects (LabelConsolidation.cpp).
#include "kyl/algo/filter/moving/MovingObjectsFilterOnMobileMappingData.h"

#include <algorithm>
#include <optional>

#include "kyl/algo/filter/moving/RayVotes.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Containers.h"

namespace kyl::Algo::Filter {

namespace TBBHelper = Multithread::TBBHelper;
using Data::Cloud::CloudRange;
using Data::Cloud::Component::Coordinate;
using Data::Cloud::Component::ReadExtraData;
using Data::ExtraData::CloudScanIDExtraData;
using Data::ExtraData::CloudTimestampExtraData;
using General::GetFactoryTypeId;
using Scanner::Trajectory;

namespace {

using Input = MovingObjectsFilterOnMobileMappingData::Input;
using InOut = MovingObjectsFilterOnMobileMappingData::InOut;
using Output = MovingObjectsFilterOnMobileMappingData::Output;
using ExitCode = MovingObjectsFilterOnMobileMappingData::ExitCode;
using TrajectoryMap = MovingObjectsFilterOnMobileMappingData::TrajectoryMap;
using Ballot = Details::MovingObjectsFilterOnMobileMappingData_internal;

// Any other one puts the scanner at the origin, from where its rays would pass through static things.
bool TellsPositions(const Trajectory& trajectory) { return trajectory.CanBeAsked() && trajectory.GetDuration() > 0.0; }

// Needs a map that isn't empty: min_element would else give end(), which can't be dereferenced.
// Check tests that first. The map is unordered, so the lowest id has to be searched for.
const Trajectory& FirstOf(const TrajectoryMap& trajectories) {
    return std::ranges::min_element(trajectories, {}, &TrajectoryMap::value_type::first)->second;
}

bool HasScanIds(const PointCloud& cloud) {
    return cloud.IsExtraDataDefinedOnAllPoints(GetFactoryTypeId<CloudScanIDExtraData>());
}

// The first test that fails decides, so an empty map with an empty cloud gives InvalidTrajectory,
// not EmptyCloud. The walk over all points comes last.
ExitCode Check(const Input& iParam, const PointCloud& cloud) {
    if (iParam.Trajectories.empty() || !TellsPositions(FirstOf(iParam.Trajectories)))
        return ExitCode::InvalidTrajectory;
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (!cloud.IsExtraDataDefinedOnAllPoints(GetFactoryTypeId<CloudTimestampExtraData>()))
        return ExitCode::MissingTimestamps;
    // Comparisons with NaN are false, so the negated forms here and below refuse it; a plain test
    // for <= 0.0 would let it through.
    if (!(iParam.DistanceToRay > 0.0)) return ExitCode::InvalidDistanceToRay;
    if (!(iParam.DistanceToStaticObjects > iParam.DistanceToRay)) return ExitCode::InvalidDistanceToStaticObjects;
    if (!(iParam.SimilarityPercentage >= 0.0 && iParam.SimilarityPercentage <= 1.0))
        return ExitCode::InvalidSimilarityPercentage;
    if (!(iParam.TimestampThreshold >= 0.0)) return ExitCode::InvalidTimestampThreshold;
    // Without ids on all points only the trajectory with the lowest id is used, and that one has
    // passed above.
    if (!HasScanIds(cloud)) return ExitCode::Success;

    std::optional<std::uint32_t> checked;
    // An empty optional differs from every id, so the first id is tested even if it is 0. After
    // that a run of equal ids costs one lookup: 0, 0, 0, 1, 1 takes two. For an id without a
    // trajectory At throws, which the caller gets as ExceptionOccurred.
    for (const std::uint32_t id : CloudRange(cloud, ReadExtraData<CloudScanIDExtraData>())) {
        if (id != checked && !TellsPositions(At(iParam.Trajectories, id, "invalid hash_map<K, T> key")))
            return ExitCode::InvalidTrajectory;
        checked = id;
    }
    return ExitCode::Success;
}

// Each point comes with its time, and its scan id if that component is given.
template <class TrajectoryOf, class... ScanId>
void TraceRays(const PointCloud& cloud, Ballot& ballot, Thermometer* progress, const TrajectoryOf& trajectoryOf,
               const ScanId&... scanId) {
    // Trace uses the context as working memory, so threads must not share one. Each chunk makes
    // its own and keeps it for all its rays, which spares an allocation per ray.
    const auto trace = [&](const auto& chunk) {
        Ballot::ThreadContext context;
        const auto traceOne = [&](const GPointDouble& p, double time, const auto&... id) {
            ballot.Trace(trajectoryOf(id...).EstimatePosition(time), p, time, context);
        };
        // A point is a tuple of place, time and perhaps scan id. The pack takes what follows the
        // time, so trajectoryOf gets either one id or no argument, as the lambda from Run expects.
        for (const auto& point : chunk) std::apply(traceOne, point);
    };
    const CloudRange points(cloud, Coordinate(), ReadExtraData<CloudTimestampExtraData>(), scanId...);
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points), trace, progress);
}

Result<Output, ExitCode> Run(const Input& iParam, InOut& ioParam) {
    PointCloud& cloud = ioParam.Cloud;
    DebugTool::Dump().Cloud("MovingObjectsFilterOnMobileMappingData_Cloud", cloud);
    if (const ExitCode refusal = Check(iParam, cloud); refusal != ExitCode::Success) return {{}, refusal};

    PointCloud removed = cloud.Clone();
    Ballot ballot(cloud, iParam.DistanceToRay, iParam.DistanceToStaticObjects, iParam.TimestampThreshold);
    ProgressStages progress(iParam.ProgressBar, {1, 1});
    if (HasScanIds(cloud)) {
        // The return type is spelled out because a deduced one would drop the reference and copy a
        // whole trajectory for each ray.
        const auto ofScan = [&](std::uint32_t id) -> const Trajectory& {
            return At(iParam.Trajectories, id, "invalid hash_map<K, T> key");
        };
        TraceRays(cloud, ballot, progress.Next(), ofScan, ReadExtraData<CloudScanIDExtraData>());
    } else {
        const Trajectory& first = FirstOf(iParam.Trajectories);
        TraceRays(cloud, ballot, progress.Next(), [&]() -> const Trajectory& { return first; });
    }
    // All votes must be in by now, since the verdict on a point starts from its final count.
    ballot.Consolidate(iParam.SimilarityPercentage, progress.Next());
    // The clone still has all points and the cloud only those that survived, so the difference is
    // what went.
    removed.Convert() -= cloud.Convert();
    return {{removed}, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> MovingObjectsFilterOnMobileMappingData::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.DistanceToRay, iParam.DistanceToStaticObjects, iParam.SimilarityPercentage,
              iParam.TimestampThreshold, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Filter
