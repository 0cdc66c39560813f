/*
 * Computes for each point the unit vector to the scanner's place at the point's time, with one
 * trajectory for the whole cloud or one for each scan identifier. Both functions check the cloud
 * first and then share one parallel loop, which differs only in how a point finds its trajectory.
 * The directions are gathered in a table apart and handed to the cloud at the end, if no point
 * failed.
 */
#include "kyl/scanner/trajectory/EstimateScanDir.h"

#include <atomic>
#include <stdexcept>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Scanner {

namespace {

using Data::Cloud::Component::ReadExtraData;
using ScanId = Data::ExtraData::CloudScanIDExtraData;
using Timestamp = Data::ExtraData::CloudTimestampExtraData;

template <class T>
bool AllHave(const PointCloud& cloud) {
    return cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<T>());
}

// trajectoryOf gets a point's coordinates, its time and its values of the further types, as a tuple. False, and nothing
// is changed, when it names a trajectory that can't be asked, or whose answer is no place in the cloud's frame.
template <class... Further, class TrajectoryOf>
bool SetDirections(PointCloud& cloud, const GPointDouble& shift, const TrajectoryOf& trajectoryOf) {
    if (!shift.IsValid()) return false;
    // Has an entry for each point, so that the threads write to different places without a lock.
    Collection::TableClusterOf<GVector3> directions;
    directions.Resize(cloud.GetPointCount());
    // Threads only ever set it to false, and it is read after the loop has ended, so relaxed order
    // is enough.
    std::atomic<bool> allCanBeAsked = true;
    const Data::Cloud::CloudRange points(cloud, Data::Cloud::Component::Coordinate(), ReadExtraData<Timestamp>(),
                                         ReadExtraData<Further>()...);
    Multithread::TBBHelper::ParallelForRange(Multithread::TBBHelper::MakeBlockedRange(points), [&](const auto& chunk) {
        const auto end = chunk.end();
        for (auto point = chunk.begin(); point != end; ++point) {
            // A tuple in the order of the readers above: 0 is the coordinate, 1 the time, and 2
            // the first further type.
            const auto values = *point;
            const Trajectory& trajectory = trajectoryOf(values);
            const GPointDouble scanner = trajectory.EstimatePosition(std::get<1>(values));
            // The trajectories of a map are first checked here, point by point, so an unusable one
            // does no harm while no point names it.
            if (!trajectory.CanBeAsked() || !scanner.IsValid()) allCanBeAsked.store(false, std::memory_order_relaxed);
            // A scanner at (0, 0, 10), a point at (0, 0, 4) and a shift of (0, 0, 2) give (0, 0,
            // 1).
            directions[point.GetPointIndex()] = (scanner - (std::get<0>(values) + shift)).Normalized();
        }
    });
    if (allCanBeAsked) cloud.Convert().SetScanDirForAllPoints(directions);
    return allCanBeAsked;
}

}  // namespace

std::uint32_t EstimateScanDirFromTrajectory(PointCloud& cloud, const Trajectory& trajectory,
                                            const GPointDouble& shift) {
    // The order of the checks decides the code when several causes apply.
    if (cloud.IsEmpty()) return ScanDirCode::EmptyCloud;
    if (!trajectory.CanBeAsked()) return ScanDirCode::NoTrajectory;
    if (!AllHave<Timestamp>(cloud)) return ScanDirCode::NoTimestamps;
    // The return type is spelled out because a plain lambda would return a copy of the trajectory
    // for each point.
    const auto theOnlyOne = [&](const auto&) -> const Trajectory& { return trajectory; };
    return SetDirections(cloud, shift, theOnlyOne) ? ScanDirCode::Done : ScanDirCode::NoTrajectory;
}

bool EstimateScanDirFromTrajectories(PointCloud& cloud,
                                     const std::unordered_map<std::uint32_t, Trajectory>& trajectories,
                                     const GPointDouble& shift) {
    if (cloud.IsEmpty() || !AllHave<Timestamp>(cloud) || !AllHave<ScanId>(cloud)) return false;
    return SetDirections<ScanId>(cloud, shift, [&](const auto& values) -> const Trajectory& {
        const auto found = trajectories.find(std::get<2>(values));
        // Leaves the parallel loop as an exception, before the cloud is given any direction.
        if (found == trajectories.end()) throw std::out_of_range("invalid hash_map<K, T> key");
        return found->second;
    });
}

}  // namespace kyl::Scanner
