// A tree gives the moments of each ball, and from them the eigenvalues. To spread a ratio to all points of its ball
// would have threads add to the same sums. But a point lies in the ball of another just when that one lies in its own:
// so a second pass lets each point collect what would have been spread to it.
#include "kyl/algo/toolbox/PCAFilter.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/algo/approximation/BallTree_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Toolbox {

using Approximation::Details::BallTree;
namespace Component = Data::Cloud::Component;

namespace {

constexpr double FewestPoints = 5.0;  // fewer show no shape
constexpr double NoLine = 1.0;        // the ratio of points that tell nothing

// ---- The shape of some points

GVector3 EigenValuesOf(const CovarianceAccumulator& sums) {  // null for too few points
    if (sums.TotalWeight < FewestPoints) return {};
    const auto [first, second, third] = ComputeSymmetricEigenValues(SymmetricMatrixOf(sums.GetScatterMatrix()));
    return {first, std::max(second, 0.0), std::max(third, 0.0)};  // along a line they are rounding alone
}

bool IsElongated(const GVector3& eigenValues, double ratio) { return ratio * eigenValues.x > eigenValues.y; }

double RatioOf(const GVector3& eigenValues) {
    return eigenValues.x > Math::Utility::s_AbsoluteAccuracySquare ? eigenValues.y / eigenValues.x : NoLine;
}

std::vector<double> RatiosOf(const std::vector<GVector3>& eigenValues) {
    std::vector<double> ratios;
    for (const GVector3& values : eigenValues) ratios.push_back(RatioOf(values));
    return ratios;
}

// ---- The points around each point. All tables go by point index.

double BoundOf(double radius) {  // balls hold the points on their spheres, too
    return std::nextafter(radius * radius, std::numeric_limits<double>::infinity());
}

class Neighborhoods {
public:
    explicit Neighborhoods(PointCloud& cloud) : m_Tree(cloud), m_Count(cloud.GetPointCount()) {
        cloud.Convert().GetOctree(true);  // as the header says
    }

    // Null where there are too few points.
    std::vector<GVector3> EigenValues(double radius) const {
        std::vector<GVector3> values(m_Count);
        m_Tree.ForEachBall(BoundOf(radius), [&](const BallTree::Point& p, const CovarianceAccumulator& ball) {
            values[p.Index] = EigenValuesOf(ball);
        });
        return values;
    }

    std::vector<double> Ratios(double radius) const { return RatiosOf(EigenValues(radius)); }

    struct RatioSum {
        double Squares = 0.0, Count = 0.0;
        GPointDouble Reference = {};  // isn't needed

        void Add(double ratio) { Squares += ratio * ratio, ++Count; }
        RatioSum& operator+=(const RatioSum& other) {
            Squares += other.Squares, Count += other.Count;
            return *this;
        }
        RatioSum About(const GPointDouble&) const { return *this; }
        double Mean() const { return Count == 0.0 ? NoLine : Squares / Count; }  // a point that isn't finite has none
    };
    std::vector<RatioSum> Collect(double radius, const std::vector<double>& ratios) const {
        std::vector<RatioSum> sums(m_Count);
        const auto add = [&](RatioSum& sum, const BallTree::Point& p) { sum.Add(ratios[p.Index]); };
        m_Tree.ForEachGroup(BoundOf(radius), RatioSum(), add, [&](auto& group) {
            group.Gather();
            for (const BallTree::Point& p : group.Points) {
                RatioSum ball = group.Common;
                group.ForEachOther(
                    p, [&](const RatioSum& cell) { ball += cell; },
                    [&](const BallTree::Point& q, const GVector3&) { add(ball, q); });
                sums[p.Index] = ball;
            }
        });
        return sums;
    }

private:
    BallTree m_Tree;
    std::size_t m_Count;
};

// ---- Writing the result

// Appends the points to the outputs by their measures and whether isPositive(i).
template <class IsPositive>
bool Distribute(PointCloud& cloud, const std::vector<double>& measures, const IsPositive& isPositive,
                PointCloud& positive, PointCloud& negative) {
    SetValueType(cloud.Convert(), GCloud::FloatValue, {.Max = 1.0f});
    if (cloud.IsEmpty()) return true;
    const Data::Cloud::CloudRange results(cloud, Component::WriteExtraData<Data::ExtraData::CloudInspectionExtraData>(),
                                          Component::WriteExtraData<Data::ExtraData::CloudClassificationExtraData>());
    std::size_t i = 0;
    for (const auto& [value, pointClass] : results) {
        value.SetValueFloat(float(measures[i]));
        pointClass = isPositive(i) ? PCAPositive : PCANegative;
        ++i;
    }

    const PointCloud source = cloud.Clone();  // an output may be the cloud itself
    i = 0;
    for (const GPointDouble& p : source) (isPositive(i++) ? positive : negative).AddPoint(p);
    return true;
}

bool DistributeByThreshold(PointCloud& cloud, const std::vector<double>& measures, double threshold,
                           PointCloud& positive, PointCloud& negative) {
    return Distribute(
        cloud, measures, [&](std::size_t i) { return measures[i] < threshold; }, positive, negative);
}

double Smaller(double a, double b) { return std::min(std::abs(a), std::abs(b)); }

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
    const std::vector<GVector3> eigenValues = Neighborhoods(cloud).EigenValues(radius);
    return Distribute(
        cloud, RatiosOf(eigenValues), [&](std::size_t i) { return IsElongated(eigenValues[i], ratio); }, positive,
        negative);
}

bool CloudPCAFilterMultiScale(PointCloud& cloud, double smallRadius, double largeRadius, double threshold,
                              PointCloud& positive, PointCloud& negative) {
    const Neighborhoods neighborhoods(cloud);
    std::vector<double> measures = neighborhoods.Ratios(largeRadius);
    const std::vector<double> small = neighborhoods.Ratios(Smaller(smallRadius, largeRadius));
    for (std::size_t i = 0; i < measures.size(); ++i) measures[i] = std::min(measures[i], small[i]);
    return DistributeByThreshold(cloud, measures, threshold, positive, negative);
}

bool PCACombinedFilter(PointCloud& cloud, double smallRadius, double largeRadius, double threshold,
                       PointCloud& positive, PointCloud& negative) {
    const Neighborhoods neighborhoods(cloud);
    std::vector<double> measures(cloud.GetPointCount(), NoLine);
    for (const double radius : {largeRadius, Smaller(smallRadius, largeRadius)}) {
        const auto sums = neighborhoods.Collect(radius, neighborhoods.Ratios(radius));
        for (std::size_t i = 0; i < measures.size(); ++i) measures[i] = std::min(measures[i], sums[i].Mean());
    }
    return DistributeByThreshold(cloud, measures, threshold, positive, negative);
}

bool PCAPropagateFilter(PointCloud& cloud, double measuringRadius, double propagationRadius, double threshold,
                        PointCloud& positive, PointCloud& negative) {
    const Neighborhoods neighborhoods(cloud);
    const std::vector<double> ratios = neighborhoods.Ratios(measuringRadius);
    auto near = neighborhoods.Collect(measuringRadius, ratios);
    const auto far = neighborhoods.Collect(propagationRadius, ratios);
    std::vector<double> measures;
    for (std::size_t i = 0; i < near.size(); ++i) measures.push_back((near[i] += far[i]).Mean());
    return DistributeByThreshold(cloud, measures, threshold, positive, negative);
}

}  // namespace kyl::Algo::Toolbox
