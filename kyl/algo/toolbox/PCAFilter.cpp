// The points of one octree leaf share most of their neighbours. So candidates are gathered once for each leaf, and each
// point only filters that short list. Near a scanner it isn't short: there, a tree that knows the moments of its cells
// serves in its place.
//
// To spread a ratio to all points of a ball would have threads add to the same sums. But a point lies in the ball of
// another just when that one lies in its own: so a second pass lets each point collect what would have been spread to
// it.
#include "kyl/algo/toolbox/PCAFilter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/algo/approximation/LocalMoments_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Toolbox {

using Approximation::Details::CovarianceAccumulator;
using Approximation::Details::MomentTree;
using Partition::Octree3D::VoxOcExplo3D;
using Partition::Octree3D::VoxOctree3D;
namespace Component = Data::Cloud::Component;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr double FewestPoints = 5.0;
constexpr double NoLine = 1.0;             // the ratio of points that tell nothing
constexpr std::size_t LongestList = 4000;  // of candidates: with more, the tree of moments is faster

// ---- The shape of some points

GVector3 EigenValuesOf(const CovarianceAccumulator& sums) {  // null for too few points
    if (sums.TotalWeight < FewestPoints) return {};
    const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
    const auto [first, second, third] = ComputeSymmetricEigenValues(Matrix3x3(xx, xy, xz, xy, yy, yz, xz, yz, zz));
    return {first, std::max(second, 0.0), std::max(third, 0.0)};  // along a line they are rounding alone
}

bool IsElongated(const GVector3& eigenValues, double ratio) { return ratio * eigenValues.x > eigenValues.y; }

double RatioOf(const GVector3& eigenValues) {
    return eigenValues.x > Math::Utility::s_AbsoluteAccuracy ? eigenValues.y / eigenValues.x : NoLine;
}

// ---- The points around each point

struct Point {
    GPointDouble Position;
    std::size_t Index;  // the global storage index
};
using Points = std::vector<Point>;

struct Candidates {
    Points List;                          // all points within the radius are among them; but empty when there is
    const MomentTree* Moments = nullptr;  // the tree of all points
};

class Neighbourhoods {
public:
    explicit Neighbourhoods(const PointCloud& cloud)
        : m_Root(Partition::Octree3D::ConstructVoxOcExplo3D(cloud.Convert())), m_Moments(cloud) {
        for (const auto* subset : cloud.Convert().GetSubsets())
            m_Starts.push_back(m_Starts.back() + subset->GetTotalNumber());
        if (m_Root.voxel) m_Root.voxel->ForEachLeaf([&](const VoxOctree3D& leaf) { m_Leaves.push_back(&leaf); });
    }

    // By storage index, measure(point, candidates). Only with canUseMoments may these be a tree.
    template <class Value, class Measure>
    std::vector<Value> Map(double radius, const Value& unlisted, bool canUseMoments, const Measure& measure) const {
        constexpr std::size_t LeavesPerChunk = 16;
        const std::size_t longest = canUseMoments ? LongestList : std::numeric_limits<std::size_t>::max();
        std::vector<Value> values(m_Starts.back(), unlisted);
        TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(m_Leaves, LeavesPerChunk), [&](const auto& leaves) {
            Points own;
            Candidates candidates;
            for (const VoxOctree3D* leaf : leaves) {
                own.clear();
                GBBox box;
                ForEachPoint(*leaf, [&](const Point& p) {
                    own.push_back(p);
                    box.Update(p.Position);
                });
                candidates.List.clear();
                const bool isComplete = Gather(m_Root, Grown(box, std::abs(radius)), longest, candidates.List);
                candidates.Moments = isComplete ? nullptr : &m_Moments.Get();
                for (const Point& p : own) values[p.Index] = measure(p, candidates);
            }
        });
        return values;
    }

private:
    // With a little more, so that rounding loses no point on a sphere.
    static GBBox Grown(const GBBox& box, double radius) {
        const GVector3 margin = (radius * (1.0 + 1e-9) + Math::Utility::s_AbsoluteAccuracy) * GVector3(1, 1, 1);
        return {box.GetLowerPt() - margin, box.GetUpperPt() + margin};
    }

    template <class Visit>
    void ForEachPoint(const VoxOctree3D& leaf, const Visit& visit) const {
        for (std::uint32_t i = 0; i < leaf.leaf.points.size(); ++i) {
            const PointInfo p = leaf.leaf.points[i];
            const GPointDouble position = p.Subset->GetMatrix() * GPointDouble(*p.Point);
            if (position.IsValid()) visit(Point{position, m_Starts[p.Subset->GetIndexInCloud()] + p.Index});
        }
    }

    // False when it gave up, since there are more than the list may hold.
    bool Gather(const VoxOcExplo3D& cell, const GBBox& box, std::size_t longest, Points& found) const {
        if (!cell.voxel->IsInternal()) {
            ForEachPoint(*cell.voxel, [&](const Point& p) {
                if (box.Contains(GBBox(p.Position, p.Position))) found.push_back(p);
            });
            return found.size() <= longest;
        }
        for (int i = 0; i < 8; ++i) {
            if (!cell.voxel->children[i]) continue;
            const VoxOcExplo3D child = cell.Child(i);
            if (ReachesSideOf(box, cell.centre, child.centre) && !Gather(child, box, longest, found)) return false;
        }
        return true;
    }

    // By the planes through the parent's centre, as points were sorted into the children.
    static bool ReachesSideOf(const GBBox& box, const GPointDouble& parent, const GPointDouble& child) {
        for (std::size_t axis = 0; axis < 3; ++axis) {
            if (child[axis] < parent[axis] && box.GetLowerPt()[axis] > parent[axis]) return false;
            if (child[axis] > parent[axis] && box.GetUpperPt()[axis] < parent[axis]) return false;
        }
        return true;
    }

    VoxOcExplo3D m_Root;
    Approximation::Details::DeferredMomentTree m_Moments;
    std::vector<std::size_t> m_Starts{0};  // the first storage index of each subset, and the count of all
    std::vector<const VoxOctree3D*> m_Leaves;
};

GVector3 EigenValuesAround(const Point& p, const Candidates& candidates, double radius) {
    const double square = radius * radius;
    if (candidates.Moments) {  // which takes what is below the bound
        const double bound = std::nextafter(square, std::numeric_limits<double>::infinity());
        return EigenValuesOf(candidates.Moments->Within(p.Position, bound));
    }
    CovarianceAccumulator sums;
    for (const Point& q : candidates.List) {
        const GVector3 offset = q.Position - p.Position;
        if (offset.SquareLength() <= square) sums.AddOffset(offset, 1.0);
    }
    return EigenValuesOf(sums);
}

std::vector<double> Ratios(const Neighbourhoods& neighbourhoods, double radius) {
    return neighbourhoods.Map(radius, NoLine, /*canUseMoments=*/true,
                              [&](const Point& p, const Candidates& candidates) {
                                  return RatioOf(EigenValuesAround(p, candidates, radius));
                              });
}

struct RatioAccumulator {
    double SumOfSquares = 0.0;
    std::uint32_t Count = 0;

    void AddBall(const Point& p, const Candidates& candidates, double radius, const std::vector<double>& ratios) {
        for (const Point& q : candidates.List) {
            if (!((q.Position - p.Position).SquareLength() <= radius * radius)) continue;
            SumOfSquares += ratios[q.Index] * ratios[q.Index];
            ++Count;
        }
    }
    double Mean() const { return Count == 0 ? 0.0 : SumOfSquares / Count; }
};

// ---- Writing the result

struct Verdict {
    float Measure;
    bool IsPositive;
};

Verdict ByThreshold(double measure, double threshold) { return {float(measure), measure < threshold}; }

bool Distribute(PointCloud& cloud, const std::vector<Verdict>& verdicts, PointCloud& positive, PointCloud& negative) {
    // In the order of the points: making room for values may compact the cloud, and then storage indices change.
    std::vector<Verdict> ordered;
    ordered.reserve(cloud.GetPointCount());
    for (auto i = std::as_const(cloud).begin(), end = std::as_const(cloud).end(); i != end; ++i)
        ordered.push_back(verdicts[i.GetCursor().GetGlobalIndex()]);

    cloud.Convert().SetType(GCloud::FloatValue, 0.0f, 1.0f, nullptr, true);
    if (cloud.IsEmpty()) return true;
    const Data::Cloud::CloudRange results(cloud, Component::WriteExtraData<Data::ExtraData::CloudInspectionExtraData>(),
                                          Component::WriteExtraData<Data::ExtraData::CloudClassificationExtraData>());
    auto verdict = ordered.cbegin();
    for (const auto& [value, pointClass] : results) {
        value.SetValueFloat(verdict->Measure);
        pointClass = verdict->IsPositive ? PCAPositive : PCANegative;
        ++verdict;
    }

    const PointCloud source = cloud.Clone();  // an output may be the cloud itself
    verdict = ordered.cbegin();
    for (const GPointDouble& p : source) (verdict++->IsPositive ? positive : negative).AddPoint(p);
    return true;
}

double Smaller(double a, double b) { return std::min(std::abs(a), std::abs(b)); }
double Larger(double a, double b) { return std::max(std::abs(a), std::abs(b)); }

}  // namespace

bool PCAFilter(const std::vector<GPointDouble>& points, double ratio, GVector3& eigenValues) {
    if (double(points.size()) < FewestPoints) return false;
    CovarianceAccumulator sums;
    sums.Reference = points.front();
    for (const GPointDouble& p : points) sums.Add(p, 1.0);
    eigenValues = EigenValuesOf(sums);
    return IsElongated(eigenValues, ratio);
}

bool CloudPCAFilter(PointCloud& cloud, double radius, double ratio, PointCloud& positive, PointCloud& negative) {
    const auto judge = [&](const Point& p, const Candidates& candidates) {
        const GVector3 eigenValues = EigenValuesAround(p, candidates, radius);
        return Verdict{float(RatioOf(eigenValues)), IsElongated(eigenValues, ratio)};
    };
    const auto verdicts =
        Neighbourhoods(cloud).Map(radius, Verdict{float(NoLine), false}, /*canUseMoments=*/true, judge);
    return Distribute(cloud, verdicts, positive, negative);
}

bool CloudPCAFilterMultiScale(PointCloud& cloud, double smallRadius, double largeRadius, double threshold,
                              PointCloud& positive, PointCloud& negative) {
    smallRadius = Smaller(smallRadius, largeRadius);
    const auto judge = [&](const Point& p, const Candidates& candidates) {
        return ByThreshold(std::min(RatioOf(EigenValuesAround(p, candidates, largeRadius)),
                                    RatioOf(EigenValuesAround(p, candidates, smallRadius))),
                           threshold);
    };
    const auto verdicts =
        Neighbourhoods(cloud).Map(largeRadius, ByThreshold(NoLine, threshold), /*canUseMoments=*/true, judge);
    return Distribute(cloud, verdicts, positive, negative);
}

bool PCACombinedFilter(PointCloud& cloud, double smallRadius, double largeRadius, double threshold,
                       PointCloud& positive, PointCloud& negative) {
    smallRadius = Smaller(smallRadius, largeRadius);
    const Neighbourhoods neighbourhoods(cloud);
    const std::vector<double> largeRatios = Ratios(neighbourhoods, largeRadius);
    const std::vector<double> smallRatios = Ratios(neighbourhoods, smallRadius);
    const auto judge = [&](const Point& p, const Candidates& candidates) {
        RatioAccumulator large, small;
        large.AddBall(p, candidates, largeRadius, largeRatios);
        small.AddBall(p, candidates, smallRadius, smallRatios);
        return ByThreshold(std::min(large.Mean(), small.Mean()), threshold);
    };
    return Distribute(cloud,
                      neighbourhoods.Map(largeRadius, ByThreshold(NoLine, threshold), /*canUseMoments=*/false, judge),
                      positive, negative);
}

bool PCAPropagateFilter(PointCloud& cloud, double measuringRadius, double propagationRadius, double threshold,
                        PointCloud& positive, PointCloud& negative) {
    const Neighbourhoods neighbourhoods(cloud);
    const std::vector<double> ratios = Ratios(neighbourhoods, measuringRadius);
    const auto judge = [&](const Point& p, const Candidates& candidates) {
        RatioAccumulator received;
        received.AddBall(p, candidates, measuringRadius, ratios);
        received.AddBall(p, candidates, propagationRadius, ratios);
        return ByThreshold(received.Mean(), threshold);
    };
    const double radius = Larger(measuringRadius, propagationRadius);
    return Distribute(cloud, neighbourhoods.Map(radius, ByThreshold(NoLine, threshold), /*canUseMoments=*/false, judge),
                      positive, negative);
}

}  // namespace kyl::Algo::Toolbox
