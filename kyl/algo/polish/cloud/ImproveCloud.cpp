// One walk over the cloud picks the centres greedily: a point becomes one unless an earlier centre has covered it. A
// centre fits a surface to the points around it that have a like normal, covers the nearer ones, and hands the nearest
// their places on that surface as targets. Covered points are never searched from, so the cost goes with the centres.
//
// Nothing moves during the walk. Afterwards each point goes to the weighted mean of its targets. For thinning, the
// weights fall with the distance, and the faster the more the surface bends: there a centre covers less.
#include "kyl/algo/polish/cloud/ImproveCloud.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/algo/polish/cloud/LocalSurfaceFitter_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloudExt.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/io/cloud/NPY.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Trigo.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {
namespace Details {
namespace {

using ExitCode = ImproveCloud::ExitCode;
using Input = ImproveCloud_details::Input;
using Output = ImproveCloud_details::Output;
using Data::Cloud::CloudRange;
using Data::Cloud::PointCloudExt;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
namespace Component = Data::Cloud::Component;

constexpr double SearchFactor = 2.5;    // a fit reaches so much farther than its points are used: it is poor at its rim
constexpr double DecayFactor = 10.0;    // how strongly the curvature lowers the weights
constexpr double LeastWeight = 0.1;     // of a target
constexpr double ScanningFactor = 0.1;  // normals don't mix what was scanned from opposite sides

struct PointImprovementState {
    bool Moved = false;    // it has a target
    bool Covered = false;  // it won't become a centre
    bool Kept = false;
    GVector3 TargetSum = {};
    double WeightSum = 0.0;
};
using States = std::vector<PointImprovementState>;

class Stopwatch {
public:
    std::int64_t Milliseconds() const {
        return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - m_Start).count();
    }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point m_Start = Clock::now();
};

// 0 when there is nothing to do.
double WorkingRadius(const Input& iParam) {
    if (!iParam.ReducePoints) return iParam.MovePoints ? iParam.RadiusDisplacement : 0.0;
    return iParam.MovePoints ? std::max(iParam.RadiusDisplacement, iParam.ReductionRadius) : iParam.ReductionRadius;
}

// Points that get none count as isolated.
bool ComputeNormals(const PointCloudExt& cloud, Thermometer* progress) {
    using enum PointCloud::ExitCodeComputeNormal;
    const auto code = cloud.ComputePointNormalsExt(/*radius=*/0.0, /*perPatch=*/false, /*firstPatch=*/false,
                                                   /*keepExisting=*/false, ScanningFactor, progress);
    return code == Success || code == SomeNotComputed;
}

// Which axes it has in the plane changes no fit, but they must exist.
Approximation::UVPlane FrameAt(const GPointDouble& p, const GVector3& normal) {
    return {p, normal.Normalized(), std::abs(normal.x) < 0.9 ? GVector3::XDir : GVector3::YDir};
}

// Covers the neighbours of a centre whose surface has just been fitted, and gives them their targets.
void HandOut(const Input& iParam, const LocalSurfaceFitter& fitter, const GPointDouble& centre, bool givesTargets,
             const std::vector<KNNResult>& neighbours, States& states) {
    const auto reachOf = [&](double radius) { return std::min(SearchFactor * Square(radius), fitter.FitRadius2); };
    const double squareReach = reachOf(iParam.RadiusDisplacement);
    const double squareMoveRadius =
        std::min(Square(iParam.RadiusDisplacement), fitter.FitRadius2 / Square(SearchFactor));
    const double squareCoverRadius = Square(iParam.ReducePoints ? iParam.ReductionRadius : iParam.RadiusDisplacement);
    const double coverWeight = std::clamp(iParam.CoverageWeightThreshold, 0.0, 1.0);
    const double decayReach = squareReach > 0.0 ? squareReach : reachOf(iParam.ReductionRadius);
    // The curvature per distance of kept points is a plain number: the result is the same in metres and millimetres.
    const double bend = iParam.ReducePoints ? std::abs(fitter.Curvature(centre)) * iParam.ReductionRadius : 0.0;
    const double decay = -DecayFactor * bend / decayReach;

    for (const KNNResult& neighbour : neighbours) {
        const double squareDistance = neighbour.SquareDistance;
        if (squareDistance > std::max(squareCoverRadius, squareMoveRadius)) continue;
        PointImprovementState& state = states[neighbour.Index];
        const double weight = std::exp(decay * squareDistance);
        if (weight > coverWeight && squareDistance < squareCoverRadius) state.Covered = true;
        if (!(givesTargets && squareDistance <= squareMoveRadius && weight >= LeastWeight)) continue;

        const bool projects = iParam.MovePoints && squareDistance < squareMoveRadius;
        state.Moved = true;
        state.TargetSum += GVector3(projects ? fitter.Project(neighbour.Point) : neighbour.Point) * weight;
        state.WeightSum += weight;
    }
}

// Leaves out the other side of a thin wall, whose normals are alike unless the scanner's place is known. As seen along
// the normal, a gap with hardly a point lies between.
void KeepOwnSide(const GPointDouble& centre, const GVector3& normal, double radius, std::vector<KNNResult>& found) {
    constexpr double LeastGap = 0.3;    // in radii, which hold several points: a single surface leaves none so wide
    constexpr std::size_t Strays = 50;  // one in so many may lie in the gap...
    constexpr std::size_t Fewest = 20;  // ...and more than one in so many lie beyond it, or they are only noise
    const auto heightOf = [&](const KNNResult& neighbour) { return Dot(neighbour.Point - centre, normal); };
    std::vector<double> near;  // the centre itself may lie far off its surface
    for (const KNNResult& neighbour : found)
        if (neighbour.SquareDistance <= Square(radius)) near.push_back(heightOf(neighbour));
    if (near.empty()) return;
    const auto middle = near.begin() + std::ptrdiff_t(near.size() / 2);
    std::ranges::nth_element(near, middle);

    std::vector<double> above = {0.0}, below = {0.0};
    for (const KNNResult& neighbour : found) {
        const double height = heightOf(neighbour) - *middle;
        (height > 0.0 ? above : below).push_back(std::abs(height));
    }
    const auto reachOf = [&](std::vector<double>& heights) {
        const double highest = std::ranges::max(heights);
        if (highest <= LeastGap * radius) return highest;  // no room for a gap
        std::ranges::sort(heights);
        const std::size_t step = 1 + heights.size() / Strays, beyond = found.size() / Fewest;
        for (std::size_t i = 0; i + step + beyond < heights.size(); ++i)
            if (heights[i + step] - heights[i] > LeastGap * radius) return heights[i];
        return heights.back();
    };
    const double top = reachOf(above), bottom = -reachOf(below);
    std::erase_if(found, [&](const KNNResult& neighbour) {
        const double height = heightOf(neighbour) - *middle;
        return height > top || height < bottom;
    });
}

// In order and on one thread: each centre depends on those before it.
States VisitNeighborhoods(const PointCloud& cloud, const Input& iParam, const std::vector<GVector3>& normals,
                          LocalSurfaceFitter& fitter, Thermometer* gauge) {
    const KDTree tree(cloud);
    const double angle = std::min(std::abs(iParam.CompatibilityAngle.Value), std::numbers::pi);
    const double leastCosine = Math::Trigo::FastCos1(angle);
    Partition::Octree3D::RadiusResultSet found(SearchFactor * WorkingRadius(iParam));
    States states(normals.size(), {.Kept = !iParam.ReducePoints});

    General::ThermProgress progress(gauge, double(states.size()));
    std::size_t next = 0;
    for (const GPointDouble& p : cloud) {
        progress.Progress(1, ProgressMode::Increment);
        const GVector3& normal = normals[next];
        PointImprovementState& state = states[next++];
        if (state.Covered) continue;

        tree.FilteredRadiusSearch(p, found, true, {normals, normal, leastCosine});
        state.Kept = found.Results.size() >= 2;  // itself, and another
        if (normal.IsValid()) KeepOwnSide(p, normal, WorkingRadius(iParam), found.Results);
        if (state.Kept && normal.IsValid() && fitter.Fit(iParam.FitMode, FrameAt(p, normal), normal, found))
            HandOut(iParam, fitter, p, !state.Moved, found.Results, states);
    }
    return states;
}

// Returns how far each point has moved.
std::vector<float> MoveToTargets(PointCloud& cloud, const States& states) {
    assert(cloud.GetPointCount() == states.size());
    std::vector<float> distances(states.size());
    std::size_t i = 0;
    for (auto&& point : CloudRange(cloud, Component::EditCoordinate())) {
        if (states[i].Kept && states[i].WeightSum > 0.0) {
            const GPointDouble target = GPointDouble() + states[i].TargetSum / states[i].WeightSum;
            distances[i] = float((target - point.GetValue()).Length());
            point.SetValue(target);
        }
        ++i;
    }
    return distances;
}

void StoreDistances(PointCloud& cloud, const std::vector<float>& distances) {
    auto distance = distances.begin();
    for (auto& stored : CloudRange(cloud, Component::WriteExtraData<Data::ExtraData::CloudImprovementStatsExtraData>()))
        stored = *distance++;
}

void RemoveUnkept(PointCloud& cloud, const States& states) {
    std::vector<Data::Cloud::GCloudPointRef> unkept;
    for (auto point = cloud.cbegin(), end = cloud.cend(); point != end; ++point)
        if (!states[point.GetPointIndex()].Kept)
            unkept.push_back({point.GetCursor().GetSubsetIndex(), std::uint32_t(point.GetCursor().GetPosition())});
    for (const Data::Cloud::GCloudPointRef& point : unkept) cloud.Convert().SetBit(point, false);
    if (!unkept.empty()) cloud.Compact();
}

void Apply(PointCloud& cloud, const Input& iParam, const States& states) {
    cloud.DeleteSpaceTree();
    if (iParam.MovePoints) {
        const std::vector<float> distances = MoveToTargets(cloud, states);
        if (iParam.StoreStats) StoreDistances(cloud, distances);
    }
    RemoveUnkept(cloud, states);
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
}

bool Export(const PointCloud& original, const IO::FilePath& path, const States& states) {
    using IO::Cloud::NPY;
    std::vector<NPY::PointRecord> records;
    records.reserve(states.size());
    for (const PointImprovementState& state : states) records.push_back({state.Moved, state.TargetSum});
    return NPY::Save({original, path, records}) == NPY::ExitCodeSave::Success;
}

Result<Output, ExitCode> Run(const Input& iParam, PointCloudExt cloud) {
    DebugTool::Dump().Cloud("ImproveCloud_details_InitialCloud", cloud);
    if (cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    const double radius = WorkingRadius(iParam);
    if (!(radius > 0.0) || !std::isfinite(Square(SearchFactor * radius)) ||
        !(std::abs(iParam.CompatibilityAngle.Value) > 0.0))  // no two normals are just alike: all points would go
        return {{}, ExitCode::InvalidParameters};
    const bool exports = !iParam.ExportPath.IsEmpty();
    const PointCloud original = exports ? cloud.Clone() : PointCloud();

    Output output;
    const Stopwatch total;
    ProgressStages stages(iParam.ProgressBar, {1, 6, 1, 1});
    if (!ComputeNormals(cloud, stages.Next())) return {{}, ExitCode::Failed};
    const std::vector<GVector3> normals = cloud.BuildNormalTable();
    if (normals.size() != cloud.GetPointCount()) return {{}, ExitCode::Failed};
    output.NormalTime = total.Milliseconds();

    const Stopwatch walk;
    LocalSurfaceFitter fitter(normals, iParam);
    const States states = VisitNeighborhoods(cloud, iParam, normals, fitter, stages.Next());
    if (std::ranges::none_of(states, &PointImprovementState::Kept)) return {{}, ExitCode::InvalidParameters};
    output.FitCount = fitter.FitCount;
    output.PlaneCount = fitter.PlaneCount;
    output.Degree3Count = fitter.Degree3Count;
    output.Degree5Count = fitter.Degree5Count;
    output.Degree7Count = fitter.Degree7Count;
    output.FailedFitCount = fitter.FailedFitCount;
    output.NeighbourhoodTime = walk.Milliseconds();

    const Stopwatch apply;
    stages.Next();
    Apply(cloud, iParam, states);
    if (exports && !Export(original, iParam.ExportPath, states)) return {{}, ExitCode::Failed};
    output.ApplyTime = apply.Milliseconds();

    const Stopwatch finalNormals;
    if (!ComputeNormals(cloud, stages.Next())) return {{}, ExitCode::Failed};
    output.FinalNormalTime = finalNormals.Milliseconds();
    output.TotalTime = total.Milliseconds();
    return {output, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ImproveCloud_details::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Cloud, iParam.RadiusDisplacement, iParam.CompatibilityAngle, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::Failed, Run, iParam, ioParam.Cloud);
}

}  // namespace Details

ImproveCloud::ExitCode ImproveCloud::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Cloud, iParam.RadiusDisplacement, iParam.CompatibilityAngle, iParam.StoreStats,
              iParam.ProgressBar);
    DebugTool::Dump().Cloud("ImproveCloud_InitialCloud", ioParam.Cloud);
    const Details::ImproveCloud_details::Input settings{.RadiusDisplacement = iParam.RadiusDisplacement,
                                                        .CompatibilityAngle = iParam.CompatibilityAngle,
                                                        .StoreStats = iParam.StoreStats,
                                                        .ProgressBar = iParam.ProgressBar};
    Details::ImproveCloud_details::InOut inOut{ioParam.Cloud};
    return Details::ImproveCloud_details::Compute(settings, inOut).ExitCode;
}

}  // namespace kyl::Algo::Polish
