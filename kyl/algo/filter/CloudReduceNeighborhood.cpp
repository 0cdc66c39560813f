// Greedy Poisson-disk sampling: in the order of the cloud, each point that is still there removes its neighbours. Only
// the points that stay search for any, so the coarser the result, the fewer searches it takes.
#include "kyl/algo/filter/CloudReduceNeighborhood.h"

#include <vector>

#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Trigo.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Filter {

using ExitCode = CloudReduceNeighborhood::ExitCode;
using Input = CloudReduceNeighborhood::Input;
using Partition::Octree3D::KDTree;

namespace {

// Empty when directions don't matter.
std::vector<GVector3> ListDirections(const Input& iParam, PointCloud& cloud, Thermometer* progress) {
    using enum CloudReduceNeighborhood::ReduceMethod;
    if (iParam.Method == ScanDir) return cloud.Convert().BuildScanDirTable();
    if (iParam.Method != Normal) return {};
    // Normals that cover just a part of the points don't suffice: the estimate then runs for the
    // cloud.
    if (!cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<Data::ExtraData::CloudNormalExtraData>()))
        EstimateNormals(cloud, {.Radius = iParam.MiniAverageDist, .Progress = progress});
    return cloud.Convert().BuildNormalTable();
}

// Clears the marks of the neighbours of one point, Current, during its radius search. Run moves
// Current on and reads Stays to see which points still have to search. Stays and Directions are
// indexed by the position of a point in the cloud.
struct NeighborRemover final : KDTree::Visitor {
    Data::Cloud::PointMarks Stays;
    std::vector<GVector3> Directions;
    double LeastCosine = 0.0;
    std::size_t Current = 0;

    void Visit(const Partition::Octree3D::KNNResult& near) override {
        // The search also finds the point itself and earlier ones. Those are settled, and clearing
        // them would undo a decision that later points rely on.
        if (near.Index <= Current || !Stays[near.Index]) return;
        const auto isRepeated = [&] { return near.SquareDistance == 0.0 && !Directions[near.Index].IsValid(); };
        // The order matters: with no directions the first test ends it before anything is indexed.
        // A null direction gives a product of 0, which fails for angles below a right angle, so
        // isRepeated decides about it.
        if (Directions.empty() || Dot(Directions[Current], Directions[near.Index]) >= LeastCosine || isRepeated())
            Stays[near.Index] = false;
    }
};

ExitCode Run(const Input& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudReduceNeighborhood", cloud);
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    // Negated so that a distance that is not a number is refused as well.
    if (!(iParam.MiniAverageDist > 0.0)) return ExitCode::InvalidMiniAverageDist;

    constexpr double NormalsShare = 4.0;  // they take the most time
    ProgressStages stages(iParam.ProgressBar,
                          {iParam.Method == CloudReduceNeighborhood::ReduceMethod::Normal ? NormalsShare : 0.0, 1.0});
    NeighborRemover remover;
    remover.Stays.assign(cloud.GetPointCount(), true);
    remover.Directions = ListDirections(iParam, cloud, stages.Next());
    remover.LeastCosine = Math::Trigo::FastCos1(iParam.SmoothAngle.Value);
    const KDTree tree(cloud);
    const double squareRadius = iParam.MiniAverageDist * iParam.MiniAverageDist;

    General::ThermProgress steps(stages.Next(), double(cloud.GetPointCount()));
    for (const GPointDouble& p : std::as_const(cloud)) {
        // With a distance of 1 and points at 0, 0.6 and 1.2, the first removes the second. The
        // third then stays, because the second no longer searches.
        if (remover.Stays[remover.Current]) {
            tree.RadiusSearch(p, squareRadius, remover);
            steps.Progress(double(remover.Current), ProgressMode::Position);
        }
        // Has to advance for removed points too, or it would no longer name the point p.
        ++remover.Current;
    }
    // Until here points are just marked, so the indices in the tree stay valid throughout the
    // loop.
    KeepMarked(cloud.Convert(), remover.Stays);
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudReduceNeighborhood::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Cloud, iParam.MiniAverageDist, iParam.Method, iParam.SmoothAngle, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Filter
