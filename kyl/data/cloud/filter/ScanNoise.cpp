// Around each sample, a quadratic surface is fitted to the nearest points: it follows the bends, and what is left is
// noise. Many points are needed to tell noise of a whole spacing from the surface. But their neighbourhood may also
// hold an edge, or the other side of a wall. Those are much thicker in a large neighbourhood than in a small one, and
// noise isn't.
//
// An edge that runs through both neighbourhoods is noise to either. So the median of the samples around counts.
#include "kyl/data/cloud/filter/ScanNoise_internal.h"

#include <algorithm>
#include <cmath>
#include <Eigen/Dense>
#include <limits>
#include <span>

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/LeastSpread_internal.h"

namespace kyl::Data::Cloud {
namespace {

using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;
namespace Component = Data::Cloud::Component;

constexpr unsigned Few = 32, Many = 128, SamplesAround = 9;
constexpr std::uint64_t PointsPerSample = 256;  // so that measuring takes a small part of the time

// The standard deviation of the points from the quadratic surface that fits them best.
double DeviationOf(std::span<const KNNResult> points) {
    constexpr int Coefficients = 6;
    const double reach = std::sqrt(points.back().SquareDistance);
    // So few points don't tell: all that they spread may be noise.
    if (points.size() < 2 * Coefficients) return std::numeric_limits<double>::infinity();
    if (!(reach > 0.0)) return 0.0;
    Algo::Approximation::Details::CovarianceAccumulator sums;
    sums.Reference = points.front().Point;
    for (const KNNResult& point : points) sums.Add(point.Point, 1.0);
    const GVector3 up = Math::Utility::FindLeastSpread(sums.GetScatterMatrix()).Direction;
    const GVector3 along = GVector3::FindOrthogonal(up), across = Cross(up, along);

    // Least squares in units of the reach, held a little, as points on a line don't tell all numbers.
    constexpr double Hold = 1e-9;
    using Vector6 = Eigen::Matrix<double, Coefficients, 1>;
    Eigen::Matrix<double, Coefficients, Coefficients> products = Hold * products.Identity();
    Vector6 right = Vector6::Zero();
    double squares = 0.0;
    for (const KNNResult& point : points) {
        const GVector3 off = (point.Point - points.front().Point) / reach;
        const double x = Dot(off, along), y = Dot(off, across), height = Dot(off, up);
        const Vector6 row{1.0, x, y, x * x, x * y, y * y};
        products += row * row.transpose();
        right += row * height;
        squares += height * height;
    }
    const double left = squares - right.dot(products.ldlt().solve(right));
    return reach * std::sqrt(std::max(0.0, left) / double(points.size() - Coefficients));
}

double NoiseAround(const KDTree& tree, const GPointDouble& place) {
    constexpr double LeastShare = 0.5;  // of the noise in a large neighbourhood that a small one shows, too
    KNNResultSet found(Many);
    tree.KnnSearch(place, found, false);
    const std::span points(found.GetResults());
    if (points.empty()) return 0.0;
    const double few = DeviationOf(points.first(std::min<std::size_t>(points.size(), Few)));
    const double many = DeviationOf(points);
    return few < LeastShare * many ? few : many;
}

}  // namespace

ScanNoise::ScanNoise(const KDTree& tree, const GCloud& cloud, std::uint64_t first, std::uint64_t end) {
    std::vector<GPointDouble> samples;
    for (std::uint64_t i = first; i < end; i += PointsPerSample)
        samples.push_back(*CloudRange(cloud, i, i + 1, Component::Coordinate()).begin());
    m_Samples = KDTree(samples);

    const auto indices = Multithread::Indices<std::size_t>(0, samples.size(), 16);
    std::vector<double> single(samples.size());
    Multithread::TBBHelper::ParallelForEach(indices, [&](std::size_t i) { single[i] = NoiseAround(tree, samples[i]); });
    m_Noise.resize(samples.size());
    Multithread::TBBHelper::ParallelForEach(indices, [&](std::size_t i) {
        KNNResultSet near(SamplesAround);
        m_Samples.KnnSearch(samples[i], near, false);
        std::vector<double> around;
        for (const KNNResult& sample : near.GetResults()) around.push_back(single[sample.Index]);
        if (around.empty()) return;  // the sample has no place
        const auto median = around.begin() + std::ptrdiff_t(around.size() / 2);
        std::nth_element(around.begin(), median, around.end());
        m_Noise[i] = *median;
    });
}

double ScanNoise::At(const GPointDouble& place) const {
    thread_local KNNResultSet near(1);
    m_Samples.KnnSearch(place, near, false);
    return near.GetResults().empty() ? 0.0 : m_Noise[near.GetResults().front().Index];
}

}  // namespace kyl::Data::Cloud
