// By least squares: all layers bend alike, as one quadratic surface, and each has a height of its own. Points change
// layers by turns with the fit, as in k-means. But layers are cut at the widest gaps between the heights: k-means would
// halve noise, which has none but around strays.
#include "kyl/data/cloud/filter/PointLayers_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <Eigen/Dense>
#include <functional>
#include <limits>
#include <numbers>
#include <numeric>
#include <set>
#include <utility>

#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/LeastSpread_internal.h"

namespace kyl::Data::Cloud {

using Partition::Octree3D::KNNResult;

namespace {

constexpr unsigned MostCuts = 2;  // plates side by side show three layers

struct Cuts {
    std::vector<unsigned> Layers;  // of each height, from below
    double Gap = 0.0;              // the widest
    double SquareSum = 0.0;        // of the distances from the mean of each layer
    double LeastCount = 0.0;       // of the heights in a layer
};

Cuts CutAtGaps(const std::vector<double>& heights, unsigned count) {
    std::vector<std::size_t> order(heights.size()), above(heights.size() - 1);  // the first point above each gap
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, [&](std::size_t i) { return heights[i]; });
    std::iota(above.begin(), above.end(), 1);
    const auto gapBelow = [&](std::size_t k) { return heights[order[k]] - heights[order[k - 1]]; };
    std::ranges::partial_sort(above, above.begin() + count, std::greater(), gapBelow);

    Cuts cuts{std::vector<unsigned>(heights.size()), count > 0 ? gapBelow(above[0]) : 0.0, 0.0, 0.0};
    for (unsigned cut = 0; cut < count; ++cut)
        for (std::size_t k = above[cut]; k < order.size(); ++k) ++cuts.Layers[order[k]];
    std::array<double, MostCuts + 1> sums = {}, counts = {};
    for (std::size_t i = 0; i < heights.size(); ++i) sums[cuts.Layers[i]] += heights[i], ++counts[cuts.Layers[i]];
    for (std::size_t i = 0; i < heights.size(); ++i)
        cuts.SquareSum += Square(heights[i] - sums[cuts.Layers[i]] / counts[cuts.Layers[i]]);
    cuts.LeastCount = *std::min_element(counts.begin(), counts.begin() + count + 1);
    return cuts;
}

// Layers may spread as much across as along. But then three points near each other often lie in one.
GVector3 FindNormal(std::span<const KNNResult> points, unsigned cuts) {
    constexpr std::size_t Near = 6;
    constexpr double LeastSine = 0.3;  // in the triangle
    CovarianceAccumulator sums;
    sums.Reference = points.front().Point;
    for (const KNNResult& point : points) sums.Add(point.Point, 1.0);
    GVector3 best = Math::Utility::FindLeastSpread(sums.GetScatterMatrix()).Direction;
    if (cuts == 0) return best;
    const auto squaresAcross = [&](const GVector3& normal) {
        std::vector<double> heights;
        for (const KNNResult& point : points) heights.push_back(Dot(point.Point - points.front().Point, normal));
        return CutAtGaps(heights, cuts).SquareSum;
    };
    double least = squaresAcross(best);
    for (std::size_t i = 2; i < Near; ++i)
        for (std::size_t j = 1; j < i; ++j)
            for (std::size_t k = 0; k < j; ++k) {
                const GVector3 a = points[j].Point - points[i].Point, b = points[k].Point - points[i].Point;
                const GVector3 normal = Cross(a, b).Normalized();
                if (Cross(a, b).Length() < LeastSine * a.Length() * b.Length()) continue;
                const double squares = squaresAcross(normal);
                if (squares < least) least = squares, best = normal;
            }
    return best;
}

PointLayers FitLayers(std::span<const KNNResult> points, unsigned cutCount) {
    constexpr int Bends = 5, Coefficients = Bends + 1 + MostCuts;
    constexpr int MostRounds = 6;  // until no point changes its layer
    constexpr double Hold = 1e-9;  // a little, as points on a line don't tell all numbers
    const std::size_t unknownCount = Bends + 1 + cutCount;
    const double reach = std::sqrt(points.back().SquareDistance);
    // So few points don't tell: all that they spread may be noise.
    if (points.size() < 2 * unknownCount) return {.Deviation = std::numeric_limits<double>::infinity(), .Normal = {}};
    if (!(reach > 0.0)) return {};
    const GVector3 up = FindNormal(points, cutCount);
    const GVector3 along = GVector3::FindOrthogonal(up), across = Cross(up, along);

    using Vector = Eigen::Matrix<double, Coefficients, 1>;
    std::vector<Vector> rows;
    std::vector<double> heights;
    for (const KNNResult& point : points) {
        const GVector3 off = (point.Point - points.front().Point) / reach;
        const double x = Dot(off, along), y = Dot(off, across);
        rows.push_back(Vector::Zero());
        rows.back().head<Bends>() << x, y, x * x, x * y, y * y;
        heights.push_back(Dot(off, up));
    }
    Cuts cuts{std::vector<unsigned>(points.size()), 0.0, 0.0, 0.0};
    Vector surface;
    for (int round = 0; round < MostRounds; ++round) {
        Eigen::Matrix<double, Coefficients, Coefficients> products = Hold * products.Identity();
        Vector right = Vector::Zero();
        for (std::size_t i = 0; i < rows.size(); ++i) {
            for (int layer = 0; layer <= int(MostCuts); ++layer) rows[i][Bends + layer] = int(cuts.Layers[i]) == layer;
            products += rows[i] * rows[i].transpose();
            right += rows[i] * heights[i];
        }
        surface = products.ldlt().solve(right);
        std::vector<double> left(rows.size());
        for (std::size_t i = 0; i < rows.size(); ++i)
            left[i] = heights[i] - surface.head<Bends>().dot(rows[i].head<Bends>());
        const std::vector<unsigned> before = std::exchange(cuts, CutAtGaps(left, cutCount)).Layers;
        if (cuts.Layers == before) break;
    }
    const auto own = double(std::ranges::count(cuts.Layers, cuts.Layers.front()));
    return {reach * std::sqrt(cuts.SquareSum / double(points.size() - unknownCount)),
            (up - along * surface[0] - across * surface[1]).Normalized(), reach * cuts.Gap,
            reach * std::sqrt(std::numbers::pi / own), cuts.LeastCount / double(points.size())};
}

}  // namespace

double DeviationFromSurface(std::span<const KNNResult> points) { return FitLayers(points, 0).Deviation; }

std::optional<PointLayers> FindClearLayers(std::span<const KNNResult> points) {
    constexpr double Most = 0.35;  // of the deviation from one surface. Noise leaves about half of it
    const double fromSurface = DeviationFromSurface(points);
    for (unsigned cuts = 1; cuts <= MostCuts; ++cuts) {
        const PointLayers layers = FitLayers(points, cuts);
        if (layers.Deviation < Most * fromSurface) return layers;
    }
    return {};
}

// Then all points anywhere lie on such levels, four or more of them in a row: three may be a plate with a pad.
bool AreLevels(const PointLayers& layers, std::span<const KNNResult> points, const std::vector<GPointDouble>& sample) {
    constexpr double Tolerance = 0.05;      // of a step
    constexpr double LeastOnLevels = 0.95;  // of the points
    std::set<double> levels;
    std::size_t mostOnLevels = sample.size();
    for (const GPointDouble& p : sample) {
        const double steps = Dot(p - points.front().Point, layers.Normal) / layers.Gap, level = std::round(steps);
        if (std::abs(steps - level) > Tolerance) {
            if (double(--mostOnLevels) < LeastOnLevels * double(sample.size())) return false;
            continue;
        }
        levels.insert(level);
    }
    return std::ranges::any_of(levels, [&](double level) {
        return levels.contains(level + 1.0) && levels.contains(level + 2.0) && levels.contains(level + 3.0);
    });
}

}  // namespace kyl::Data::Cloud
