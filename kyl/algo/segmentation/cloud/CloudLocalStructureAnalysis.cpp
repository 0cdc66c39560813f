// Weighted principal component analysis in a ball around each point. The weights, 1 - (distance / radius)^4, fade to
// its surface, so that the result doesn't jump when a neighbour comes or goes.
#include "kyl/algo/segmentation/cloud/CloudLocalStructureAnalysis.h"

#include <Eigen/Eigenvalues>

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Segmentation {

using Data::ExtraData::CloudLocalStructureExtraData;
using Data::ExtraData::LocalStructure;
using ExitCode = CloudLocalStructureAnalysis::ExitCode;
using Input = CloudLocalStructureAnalysis::Input;
using Partition::Octree3D::RadiusResultSet;

namespace {

constexpr std::uint32_t LeastNeighborhoodSize = 16;
constexpr std::size_t LeastNeighbourCount = 11;

LocalStructure::Class Classify(const LocalStructure& shape, const Input& iParam) {
    using enum LocalStructure::Class;
    if (shape.MajorValue > iParam.DominanceRatio * shape.MiddleValue) return Linear;
    const bool isRound = iParam.SimilarityRatio * shape.MiddleValue > shape.MajorValue;
    const bool isFlat = shape.MiddleValue > iParam.DominanceRatio * shape.MinorValue;
    return isRound && isFlat ? Planar : Scattered;
}

LocalStructure Analyse(const RadiusResultSet& neighbours, const Input& iParam) {
    if (neighbours.Results.size() < LeastNeighbourCount) return {};
    Approximation::Details::CovarianceAccumulator sums;
    sums.Reference = neighbours.Results.front().Point;
    for (const auto& neighbour : neighbours.Results) {
        const double share = neighbour.SquareDistance / neighbours.SquareRadius;
        sums.Add(neighbour.Point, 1.0 - share * share);
    }
    if (sums.TotalWeight == 0.0) return {};

    const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
    Eigen::Matrix3d scatter;
    scatter << xx, xy, xz, xy, yy, yz, xz, yz, zz;
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
    solver.computeDirect(scatter);
    const Eigen::Vector3d values = solver.eigenvalues().normalized();  // increasing; all 0 stay so
    const auto direction = [&](int i) {
        const Eigen::Matrix3d& vectors = solver.eigenvectors();
        return GVector3(vectors(0, i), vectors(1, i), vectors(2, i));
    };
    LocalStructure shape{direction(2), direction(1), direction(0), values[2], values[1], values[0]};
    shape.Structure = Classify(shape, iParam);
    return shape;
}

ExitCode Run(const Input& iParam, PointCloud& cloud) {
    namespace Component = Data::Cloud::Component;
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (iParam.NeighborhoodSize < LeastNeighborhoodSize) return ExitCode::NeighborhoodTooSmall;

    const Partition::Octree3D::KDTree tree(cloud);
    const Data::Cloud::CloudRange points(cloud, Component::Coordinate(),
                                         Component::WriteExtraData<CloudLocalStructureExtraData>());
    const auto analyseChunk = [&](const auto& chunk) {
        RadiusResultSet neighbours(iParam.SearchRadius, iParam.NeighborhoodSize);
        for (auto [p, shape] : chunk) {
            tree.RadiusSearch(p, neighbours, false);
            shape = Analyse(neighbours, iParam);
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::TBBHelper::MakeBlockedRange(points, 2048), analyseChunk,
                                             iParam.ProgressBar);
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudLocalStructureAnalysis::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Segmentation
