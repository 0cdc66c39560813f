// The plane of a point comes from a weighted principal component analysis of its k nearest neighbours. The weights fall
// to 0 at the farthest one, so that the plane doesn't jump where one neighbour takes the place of another. A round
// finds all new places first and then stores them: no point sees another that has moved already.
#include "kyl/algo/polish/cloud/CloudSmoothing.h"

#include <algorithm>
#include <Eigen/Eigenvalues>
#include <limits>
#include <vector>

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {
namespace {

using ExitCode = CloudSmoothing::ExitCode;
using Data::Cloud::CloudRange;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;
namespace Component = Data::Cloud::Component;

constexpr std::size_t Grain = 2048;

GVector3 DirectionOfLeastSpread(const std::array<double, 6>& scatter) {
    const auto [xx, xy, xz, yy, yz, zz] = scatter;
    Eigen::Matrix3d matrix;
    matrix << xx, xy, xz, xy, yy, yz, xz, yz, zz;
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
    const auto& vectors = solver.computeDirect(matrix).eigenvectors();
    return {vectors(0, 0), vectors(1, 0), vectors(2, 0)};
}

// The way from the point onto the plane of its neighbours; null when they have none.
GVector3 WayToPlane(const GPointDouble& p, const std::vector<KNNResult>& neighbours, std::size_t wanted) {
    const double farthest =
        neighbours.size() == wanted ? neighbours.back().SquareDistance : std::numeric_limits<double>::max();
    if (farthest == 0.0) return {};

    Approximation::Details::CovarianceAccumulator sums;
    sums.Reference = p;
    for (const KNNResult& neighbour : neighbours) {
        const double ratio = neighbour.SquareDistance / farthest;
        sums.Add(neighbour.Point, 1.0 - ratio * ratio);
    }
    if (!(sums.TotalWeight > 0.0)) return {};
    const GVector3 normal = DirectionOfLeastSpread(sums.GetScatterMatrix());
    return normal * (Dot(sums.Sum, normal) / sums.TotalWeight);
}

// Empty when the neighbours aren't to be filtered.
std::vector<GVector3> NormalsToFilterBy(const GCloud& cloud, double threshold) {
    const bool isOff = std::abs(threshold + 1.0) <= Math::Utility::EPSIL_DBLE * std::max(1.0, std::abs(threshold));
    if (isOff || !cloud.IsScanningDirectionDefinedOnAllPoints()) return {};
    return cloud.BuildNormalTable();
}

void SmoothOnce(PointCloud& cloud, const CloudSmoothing::Input& iParam, const std::vector<GVector3>& normals,
                Thermometer* progress) {
    const KDTree tree(cloud);
    std::vector<GVector3> ways(cloud.GetPointCount());
    const auto findWays = [&](const auto& chunk) {
        KNNResultSet found(unsigned(std::min<std::size_t>(iParam.NeighborhoodSize, ways.size())));
        std::size_t i = *chunk.begin();
        for (const GPointDouble& p : CloudRange(cloud, i, *chunk.end(), Component::Coordinate())) {
            if (normals.empty())
                tree.KnnSearch(p, found, true);
            else
                tree.FilteredKnnSearch(p, found, true, {normals, normals[i], iParam.NormalCosineThreshold});
            ways[i++] = WayToPlane(p, found.GetResults(), iParam.NeighborhoodSize);
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, ways.size(), Grain), findWays,
                                             progress);

    auto way = ways.begin();
    for (auto&& point : CloudRange(cloud, Component::EditCoordinate())) {
        if (way->IsValid()) point.SetValue(point.GetValue() + *way);
        ++way;
    }
}

ExitCode Run(const CloudSmoothing::Input& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudSmoothing", cloud);
    if (iParam.Iterations == 0) return ExitCode::NoIteration;
    if (iParam.NeighborhoodSize < CloudSmoothing::SmallestNeighborhood) return ExitCode::NeighborhoodTooSmall;
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;

    cloud.Convert().SetThreadSafe();
    const Data::Cloud::ScopeOctreeRegen octree(cloud.Convert());
    const std::vector<GVector3> normals = NormalsToFilterBy(cloud.Convert(), iParam.NormalCosineThreshold);
    for (std::uint32_t i = 0; i < iParam.Iterations; ++i) {
        Thermometer round(1.0 / iParam.Iterations, iParam.ProgressBar);
        SmoothOnce(cloud, iParam, normals, &round);
    }
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudSmoothing::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Iterations, iParam.NeighborhoodSize, iParam.ProgressBar, ioParam.Cloud);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Polish
