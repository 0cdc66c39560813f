// Clustering in the manner of OPTICS, cut wherever a point isn't reachable from an earlier one. Core distances have no
// bound here, so every point reaches all its neighbours, and the clusters are the connected parts of the cloud whatever
// the order of the visit. They are found as such, without any list of neighbours.
#include "kyl/algo/experimental/CloudDensityFilter.h"

#include "kyl/algo/segmentation/cloud/ConnectedParts_internal.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Experimental::Filter {

using Data::Cloud::PointMarks;
using ExitCode = CloudDensityFilter::ExitCode;

namespace {

// The core distance of a point is that to its 16th neighbour. In smaller clouds none has one, and none reaches another.
constexpr std::size_t CoreNeighborCount = 16;

PointMarks MarkLargeClusters(const GCloud& cloud, const CloudDensityFilter::Input& iParam, Thermometer* progress) {
    if (cloud.GetNumber() < CoreNeighborCount) return PointMarks(cloud.GetNumber(), iParam.ClusterSize == 1);
    const Segmentation::ConnectedParts clusters =
        FindConnectedParts(cloud, iParam.ReachabilityDistance, Segmentation::Gaps::Exact, progress);
    PointMarks marks(cloud.GetNumber());
    for (std::size_t i = 0; i < marks.size(); ++i)
        marks[i] = clusters.Sizes[clusters.PartOfPoint[i]] >= iParam.ClusterSize;
    return marks;
}

Result<CloudDensityFilter::Output, ExitCode> Run(const CloudDensityFilter::Input& iParam, GCloud& cloud) {
    DebugTool::Dump().Cloud("CloudDensityFilter_Cloud", cloud);
    if (cloud.GetNumber() == 0) return {{}, ExitCode::EmptyCloud};
    if (!(iParam.ReachabilityDistance > 0.0)) return {{}, ExitCode::InvalidReachabilityDistance};
    if (iParam.ClusterSize == 0) return {{}, ExitCode::InvalidClusterSize};

    ProgressStages progress(iParam.ProgressBar, {4, 1});
    const PointMarks stays = MarkLargeClusters(cloud, iParam, progress.Next());
    progress.Next();
    const PointCloud removed = SplitByMarks(cloud, stays).Others;
    cloud -= removed.Convert();
    return {{removed}, ExitCode::Success};
}

}  // namespace

Result<CloudDensityFilter::Output, ExitCode> CloudDensityFilter::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.ReachabilityDistance, iParam.ClusterSize, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam.Cloud.Convert());
}

}  // namespace kyl::Algo::Experimental::Filter
