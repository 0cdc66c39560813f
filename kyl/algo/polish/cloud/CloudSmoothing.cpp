// The plane of a point comes from a weighted principal component analysis of its k nearest neighbours. The weights fall
// to 0 at the farthest one, so that the plane doesn't jump where one neighbour takes the place of another. A round
// finds all new places first and then stores them: no point sees another that has moved already.
//
// Beside an edge, the neighbours spread more across their plane than noise explains, and the plane cuts the edge off.
// Such a point goes by the planes of those of its neighbours that lie on flat ground, continued to it. Those that pass
// farther from it than noise explains are of another wall.
#include "kyl/algo/polish/cloud/CloudSmoothing.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/filter/ScanNoise_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/WasNegative_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/LeastSpread_internal.h"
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

constexpr std::size_t Grain = 2048;  // points for each task, so that its work outweighs its start

// The plane of the points around one, as seen from it.
struct Plane {
    GVector3 Normal;      // null without neighbours
    double Height = 0.0;  // of the plane over the point
    double Spread = 0.0;  // of the neighbours across the plane, as a standard deviation
};

Plane PlaneAround(const GPointDouble& p, const std::vector<KNNResult>& neighbours, std::size_t wanted) {
    const double farthest =
        neighbours.size() == wanted ? neighbours.back().SquareDistance : std::numeric_limits<double>::max();
    if (farthest == 0.0) return {};

    CovarianceAccumulator sums;
    sums.Reference = p;
    for (const KNNResult& neighbour : neighbours) {
        const double ratio = neighbour.SquareDistance / farthest;
        sums.Add(neighbour.Point, 1.0 - ratio * ratio);
    }
    if (!(sums.TotalWeight > 0.0)) return {};
    const auto [normal, squareSum] = Math::Utility::FindLeastSpread(sums.GetScatterMatrix());
    return {normal, Dot(sums.Sum, normal) / sums.TotalWeight, std::sqrt(squareSum / sums.TotalWeight)};
}

// Empty when the neighbours aren't to be filtered.
std::vector<GVector3> NormalsToFilterBy(const GCloud& cloud, double threshold) {
    const bool isOff = std::abs(threshold + 1.0) <= Math::Utility::EPSIL_DBLE * std::max(1.0, std::abs(threshold));
    return isOff ? std::vector<GVector3>() : cloud.BuildNormalTable();
}

// One round over a cloud.
class Smoothing {
public:
    Smoothing(const PointCloud& cloud, const CloudSmoothing::Input& iParam, const std::vector<GVector3>& normals)
        : m_Cloud(cloud),
          m_Input(iParam),
          m_Normals(normals),
          m_HasSides(cloud.Convert().IsScanningDirectionDefinedOnAllPoints()),
          m_Tree(cloud) {}

    // From each point to its new place.
    std::vector<GVector3> FindWays(Thermometer* progress) const {
        constexpr double Tolerance = 1.7;  // of the spread: few points vary that much, and noise is told too low
        constexpr double Farthest = 7.0;   // deviations from a plane to a point: no noise throws one so far
        const auto noise = Data::Cloud::FindNoiseForPlanes(m_Tree, m_Cloud.Convert(), m_Input.NeighborhoodSize);
        std::vector<Plane> planes(m_Cloud.GetPointCount());
        std::vector<char> isFlat(planes.size());
        ForEachPoint(0.7, progress, [&](std::size_t i, const GPointDouble& p, KNNResultSet& found) {
            planes[i] = PlaneAround(p, Search(i, p, found), m_Input.NeighborhoodSize);
            isFlat[i] = planes[i].Spread <= Tolerance * noise.At(p);
        });

        std::vector<GVector3> ways(planes.size());
        ForEachPoint(0.3, progress, [&](std::size_t i, const GPointDouble& p, KNNResultSet& found) {
            if (isFlat[i]) {
                ways[i] = planes[i].Normal * planes[i].Height;
                return;
            }
            const double farthest = Farthest * noise.At(p);
            GVector3 sum;
            double count = 0.0;
            for (const KNNResult& neighbour : Search(i, p, found)) {
                const auto& [normal, height, spread] = planes[neighbour.Index];
                if (!isFlat[neighbour.Index] || !normal.IsValid()) continue;
                const double way = Dot(neighbour.Point - p, normal) + height;
                if (std::abs(way) > farthest) continue;
                sum += normal * way;
                ++count;
            }
            if (count > 0.0) ways[i] = sum / count;
        });
        return ways;
    }

private:
    template <class Work>
    void ForEachPoint(double share, Thermometer* progress, const Work& work) const {
        Thermometer pass(share, progress);
        const auto workOn = [&](const auto& chunk) {
            KNNResultSet found(unsigned(std::min<std::size_t>(m_Input.NeighborhoodSize, m_Cloud.GetPointCount())));
            std::size_t i = *chunk.begin();
            for (const GPointDouble& p : CloudRange(m_Cloud, i, *chunk.end(), Component::Coordinate()))
                work(i++, p, found);
        };
        const auto indices = Multithread::Indices<std::size_t>(0, m_Cloud.GetPointCount(), Grain);
        Multithread::TBBHelper::ParallelForRange(indices, workOn, &pass);
    }

    const std::vector<KNNResult>& Search(std::size_t i, const GPointDouble& p, KNNResultSet& found) const {
        if (m_Normals.empty()) {
            m_Tree.KnnSearch(p, found, true);
        } else if (m_HasSides || !m_Normals[i].IsValid()) {
            m_Tree.FilteredKnnSearch(p, found, true, {m_Normals, m_Normals[i], m_Input.NormalCosineThreshold});
        } else {
            m_Tree.KnnSearch(p, found, true, [&](const KNNResult& neighbour) {
                const GVector3& normal = m_Normals[neighbour.Index];
                return !normal.IsValid() || std::abs(Dot(m_Normals[i], normal)) >= m_Input.NormalCosineThreshold;
            });
        }
        return found.GetResults();
    }

    const PointCloud& m_Cloud;
    const CloudSmoothing::Input& m_Input;
    const std::vector<GVector3>& m_Normals;
    const bool m_HasSides;  // normals point towards the scanner; else either way
    const KDTree m_Tree;
};

void SmoothOnce(PointCloud& cloud, const CloudSmoothing::Input& iParam, const std::vector<GVector3>& normals,
                Thermometer* progress) {
    const std::vector<GVector3> ways = Smoothing(cloud, iParam, normals).FindWays(progress);
    auto way = ways.begin();
    for (auto&& point : CloudRange(cloud, Component::EditCoordinate())) {
        if (way->IsValid()) point.SetValue(point.GetValue() + *way);
        ++way;
    }
}

ExitCode Run(const CloudSmoothing::Input& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudSmoothing", cloud);
    if (iParam.Iterations == 0 || WasNegative(iParam.Iterations)) return ExitCode::NoIteration;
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
