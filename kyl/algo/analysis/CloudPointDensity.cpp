// One search of a k-d tree for each point. The points are taken in the order of their places, so that searches which
// follow one another find the same leaves in the cache.
#include "kyl/algo/analysis/CloudPointDensity.h"

#include <numbers>

#include "kyl/algo/analysis/CloudPointDensity_internal.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/PerThread.h"

namespace kyl::Algo::Analysis {

using namespace Data::Cloud;
using namespace Inspection_internal;
using namespace Partition::Octree3D;
using ExitCode = CloudPointDensity::ExitCode;
using std::numbers::pi;

namespace {

// By point index: what the rule makes of each finite point, else 0.
template <class Rule>
std::vector<double> ValuesOf(const PointCloud& cloud, const Rule& rule, Thermometer* progress) {
    // The zeros here are what a point that isn't finite keeps, since the rule is never run on it.
    std::vector<double> values(cloud.GetPointCount());
    const auto measure = [&](const InspectedPoint& point) {
        if (point.Position.IsValid()) values[point.Index] = rule(point.Position);
        // An empty Deviation will do: the result has already gone to the point's own slot in
        // values, so the order of the visits doesn't matter.
        return Deviation();
    };
    MeasurePoints(cloud.Convert(), Order::ByPlace, measure, progress);
    return values;
}

// No neighbour at all gives 0, and a result set that isn't full gives the largest double: in a
// cloud of 10 points, 10 results are fewer than 32.
double SquareReachAt(const GPointDouble& p, const KDTree& tree) {
    // Each thread uses its own result set again from search to search, so Init has to come before
    // every search.
    thread_local PerThread<KNNResultSet> kept;
    KNNResultSet& nearest = *kept;
    nearest.Init(CloudPointDensity::NeighborCount);
    tree.KnnSearch(p, nearest, /*toWorld=*/false);
    const std::vector<KNNResult>& found = nearest.GetResults();
    if (found.empty()) return 0.0;
    // Taking back() as the farthest neighbour relies on results sorted by distance.
    return found.size() < nearest.GetCapacity() ? std::numeric_limits<double>::max() : found.back().SquareDistance;
}

template <class Rule>
ExitCode InternalCompute(PointCloud& cloud, const Rule& rule, Thermometer* progress) {
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    const KDTree tree(cloud);
    // All values are known before the first is written, so an exception during the searches leaves
    // the cloud as it was.
    const std::vector<double> values = ValuesOf(
        cloud, [&](const GPointDouble& p) { return rule(p, tree); }, progress);
    // The values are by point index, so the range has to visit the points in that order.
    auto value = values.begin();
    for (double& stored : CloudRange(cloud, Component::WriteExtraData<Data::ExtraData::CloudDensityExtraData>()))
        stored = *value++;
    return ExitCode::Success;
}

ExitCode RunOnNearest(const CloudPointDensity::PointCountInput& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudPointDensityFromNearestNeighbors", cloud);
    const auto rule = [&](const GPointDouble& p, const KDTree& tree) {
        const double squareReach = SquareReachAt(p, tree);
        // With d = 2 the density is 32 / (4π), about 2.55. The largest double times π overflows to
        // infinity, so in a cloud of fewer than 32 points the density comes out as 0.
        return iParam.PerUnitArea ? CloudPointDensity::NeighborCount / (squareReach * pi) : squareReach;
    };
    return InternalCompute(cloud, rule, iParam.ProgressBar);
}

ExitCode RunOnSphere(const CloudPointDensity::SphereInput& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudPointDensityFromSphere", cloud);
    const double radius = iParam.NeighborhoodSize;
    // The negated comparison refuses NaN as well as 0 and negative radii.
    if (!(radius > 0.0)) return ExitCode::InvalidNeighborhoodSize;
    // For a radius of 0.5 the disc measures about 0.785, so the factor is 1.27 and 10 points give
    // 12.7.
    const double factor = iParam.PerUnitArea ? 1.0 / (radius * pi * radius) : 1.0;
    const auto rule = [&](const GPointDouble& p, const KDTree& tree) {
        LightRadiusResultSet within(radius);
        tree.RadiusSearch(p, within);
        return within.Count * factor;
    };
    return InternalCompute(cloud, rule, iParam.ProgressBar);
}

}  // namespace

// Takes the caller's tree, which has to hold the points of this cloud, and the same SquareReachAt
// as RunOnNearest, so both give equal values.
std::vector<double> Details::SquareReachOfNeighbors(const PointCloud& cloud, const KDTree& tree,
                                                    Thermometer* progress) {
    return ValuesOf(
        cloud, [&](const GPointDouble& p) { return SquareReachAt(p, tree); }, progress);
}

ExitCode CloudPointDensity::Compute(const PointCountInput& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.ProgressBar, ioParam.Cloud);
    return RunAlgorithm(ExitCode::UnexpectedError, RunOnNearest, iParam, ioParam.Cloud);
}

ExitCode CloudPointDensity::Compute(const SphereInput& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NeighborhoodSize, iParam.ProgressBar, ioParam.Cloud);
    return RunAlgorithm(ExitCode::UnexpectedError, RunOnSphere, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Analysis
