// Weighted principal component analysis in a ball around each point. The weights, 1 - (distance / radius)^4, fade to
// its surface, so that the result doesn't jump when a neighbour comes or goes.
//
// Where some points are near, they are listed. Near a scanner they can be a hundred thousand, and there most of a ball
// is added in whole cells of a tree (BallTree_internal.h). That works for weighted points, too, as the weights are a
// polynomial in the coordinates: with it, the moments that are wanted come from those of up to the sixth degree.
#include "kyl/algo/segmentation/cloud/CloudLocalStructureAnalysis.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <Eigen/Eigenvalues>
#include <vector>

#include "kyl/algo/approximation/BallTree_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {

using Data::ExtraData::CloudLocalStructureExtraData;
using Data::ExtraData::LocalStructure;
using ExitCode = CloudLocalStructureAnalysis::ExitCode;
using Input = CloudLocalStructureAnalysis::Input;
using Approximation::Details::BallTree;
using Partition::Octree3D::LightRadiusResultSet;
using Partition::Octree3D::RadiusResultSet;

namespace {

constexpr std::uint32_t LeastNeighborhoodSize = 16;  // points that are asked for
constexpr std::size_t LeastNeighborCount = 11;       // points that are there: with fewer, a place has no shape
constexpr unsigned LongestList = 2000;               // of neighbours: with more, the tree of sums is faster

LocalStructure::Class Classify(const LocalStructure& shape, const Input& iParam) {
    using enum LocalStructure::Class;
    if (shape.MajorValue > iParam.DominanceRatio * shape.MiddleValue) return Linear;
    const bool isRound = iParam.SimilarityRatio * shape.MiddleValue > shape.MajorValue;
    const bool isFlat = shape.MiddleValue > iParam.DominanceRatio * shape.MinorValue;
    return isRound && isFlat ? Planar : Scattered;
}

LocalStructure Analyse(const CovarianceAccumulator& sums, const Input& iParam) {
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

double WeightAt(double squareDistance, double squareRadius) {
    const double share = squareDistance / squareRadius;
    return 1.0 - share * share;
}

// ---- Sums of powers. Those of one reference become those of another one by the binomial theorem, along one axis after
// the other; the steps are those of Pascal's triangle.

constexpr int Degree = 6;
constexpr std::size_t Size = 84;  // of all monomials up to degree 6 in three variables

constexpr std::size_t IndexOf(int i, int j, int k) {
    std::size_t index = std::size_t(k);
    for (int a = 0; a < i; ++a) index += std::size_t((Degree - a + 1) * (Degree - a + 2) / 2);
    for (int b = 0; b < j; ++b) index += std::size_t(Degree - i - b + 1);
    return index;
}

struct Step {
    std::uint8_t To, From, Axis;
};
constexpr auto Steps = [] {
    std::array<Step, 378> steps{};
    std::size_t count = 0;
    for (std::uint8_t axis = 0; axis < 3; ++axis)
        for (int a = 0; a <= Degree; ++a)
            for (int b = 0; a + b <= Degree; ++b)
                for (int first = 1; first <= Degree - a - b; ++first)
                    for (int power = Degree - a - b; power >= first; --power) {
                        const auto at = [&](int p) {
                            return std::uint8_t(axis == 0   ? IndexOf(p, a, b)
                                                : axis == 1 ? IndexOf(a, p, b)
                                                            : IndexOf(a, b, p));
                        };
                        steps[count++] = {at(power), at(power - 1), axis};
                    }
    return steps;
}();

// The sums of x^i y^j z^k over points, for i + j + k up to 6. Coordinates are offsets from a reference, in radii.
class PowerSums {
public:
    GPointDouble Reference;

    explicit PowerSums(double radius) : m_Radius(radius) {}

    void Add(const GPointDouble& p) {
        const GVector3 d = (p - Reference) / m_Radius;
        double x = 1.0;
        std::size_t next = 0;
        for (int i = 0; i <= Degree; ++i, x *= d.x) {
            double xy = x;
            for (int j = 0; i + j <= Degree; ++j, xy *= d.y) {
                double xyz = xy;
                for (int k = 0; i + j + k <= Degree; ++k, xyz *= d.z) m_Sums[next++] += xyz;
            }
        }
    }
    PowerSums& operator+=(const PowerSums& other) {
        for (std::size_t i = 0; i < m_Sums.size(); ++i) m_Sums[i] += other.m_Sums[i];
        return *this;
    }
    PowerSums About(const GPointDouble& reference) const {
        PowerSums moved = *this;
        moved.Reference = reference;
        const GVector3 d = (Reference - reference) / m_Radius;
        for (const auto& [to, from, axis] : Steps) moved.m_Sums[to] += d[axis] * moved.m_Sums[from];
        return moved;
    }

    CovarianceAccumulator Weighted() const {
        const auto sum = [&](int i, int j, int k) {  // of the weight times x^i y^j z^k
            const auto at = [&](int a, int b, int c) { return m_Sums[IndexOf(i + a, j + b, k + c)]; };
            return at(0, 0, 0) - at(4, 0, 0) - at(0, 4, 0) - at(0, 0, 4) -
                   2.0 * (at(2, 2, 0) + at(2, 0, 2) + at(0, 2, 2));
        };
        const double r = m_Radius, r2 = r * r;
        return {GVector3(sum(1, 0, 0), sum(0, 1, 0), sum(0, 0, 1)) * r,
                {sum(2, 0, 0) * r2, sum(1, 1, 0) * r2, sum(1, 0, 1) * r2, sum(0, 2, 0) * r2, sum(0, 1, 1) * r2,
                 sum(0, 0, 2) * r2},
                sum(0, 0, 0),
                Reference};
    }

private:
    double m_Radius;
    std::array<double, Size> m_Sums{};
};

// ---- The neighbourhoods

CovarianceAccumulator SumOf(const RadiusResultSet& neighbours) {
    CovarianceAccumulator sums;
    sums.Reference = neighbours.Results.front().Point;
    for (const auto& neighbour : neighbours.Results)
        sums.Add(neighbour.Point, WeightAt(neighbour.SquareDistance, neighbours.SquareRadius));
    return sums;
}

// Of those that are marked.
void AnalyseDensePoints(const PointCloud& cloud, const std::vector<LocalStructure*>& shapes, const Input& iParam,
                        Thermometer* progress) {
    const double squareRadius = iParam.SearchRadius * iParam.SearchRadius;
    const auto add = [](PowerSums& sums, const BallTree::Point& p) { sums.Add(p.Position); };
    const auto analyse = [&](BallTree::Group<PowerSums>& group) {
        if (std::ranges::none_of(group.Points, [&](const auto& p) { return shapes[p.Index] != nullptr; })) return;
        group.Gather();
        for (const BallTree::Point& p : group.Points) {
            if (!shapes[p.Index]) continue;
            CovarianceAccumulator sums = group.Common.About(p.Position).Weighted();
            group.ForEachOther(
                p, [&](const PowerSums& cell) { sums += cell.About(p.Position).Weighted(); },
                [&](const auto&, const GVector3& offset) {
                    sums.AddOffset(offset, WeightAt(offset.SquareLength(), squareRadius));
                });
            *shapes[p.Index] = Analyse(sums, iParam);
        }
    };
    BallTree(cloud).ForEachGroup(squareRadius, PowerSums(std::abs(iParam.SearchRadius)), add, analyse, progress);
}

ExitCode Run(const Input& iParam, PointCloud& cloud) {
    namespace Component = Data::Cloud::Component;
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (iParam.NeighborhoodSize < LeastNeighborhoodSize) return ExitCode::NeighborhoodTooSmall;

    ProgressStages stages(iParam.ProgressBar, {0.5, 0.5});
    const Partition::Octree3D::KDTree tree(cloud);
    const Data::Cloud::CloudRange points(cloud, Component::Coordinate(),
                                         Component::WriteExtraData<CloudLocalStructureExtraData>());
    std::vector<LocalStructure*> dense(cloud.GetPointCount());  // those that are left for later
    // The sums of powers have the radius for their unit: it must be finite.
    const bool canSum =
        iParam.NeighborhoodSize > LongestList && std::isfinite(iParam.SearchRadius * iParam.SearchRadius);
    const auto analyseChunk = [&](const auto& chunk) {
        RadiusResultSet neighbours(iParam.SearchRadius, iParam.NeighborhoodSize);
        LightRadiusResultSet counted(iParam.SearchRadius);
        std::size_t i = chunk.begin().GetPointIndex();
        for (auto [p, shape] : chunk) {
            LocalStructure*& later = dense[i++];
            if (canSum) tree.RadiusSearch(p, counted);
            if (counted.Count > LongestList && counted.Count <= iParam.NeighborhoodSize) {
                later = &shape;
                continue;
            }
            tree.RadiusSearch(p, neighbours, false);
            shape =
                neighbours.Results.size() < LeastNeighborCount ? LocalStructure() : Analyse(SumOf(neighbours), iParam);
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::TBBHelper::MakeBlockedRange(points, 2048), analyseChunk,
                                             stages.Next());
    Thermometer* const rest = stages.Next();
    if (std::ranges::any_of(dense, [](const LocalStructure* shape) { return shape != nullptr; }))
        AnalyseDensePoints(cloud, dense, iParam, rest);
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudLocalStructureAnalysis::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Segmentation
