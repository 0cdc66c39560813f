// Each point goes onto a polynomial surface through its neighbours (moving least squares). To average away much noise,
// that takes many of them, and then they also lie beyond edges and on the other sides of thin walls. So the surface
// grows by forward search (Fleishman, Cohen-Or and Silva, 2005): from a plane through the nearest, over a quadratic to
// a cubic surface, and each one only takes in points that lie near the one before.
//
// Noisy points can't tell on which side of a wall they lie. So a smoothed copy of the cloud decides who belongs
// together: planes through a few neighbours, some rounds of them, thin its surfaces out. They also flatten it, and so
// the surfaces are then fitted to the points as they were measured.
#include "kyl/algo/reconstruction/cloud/ScanNoise_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/algo/approximation/PolynomialFitCalulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Reconstruction {

using namespace Approximation;
using Data::Cloud::CloudRange;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;
namespace Component = Data::Cloud::Component;

namespace {

using Points = std::vector<GPointDouble>;

constexpr std::size_t Grain = 512;

Points PointsOf(const PointCloud& cloud) {
    Points points;
    points.reserve(cloud.GetPointCount());
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate())) points.push_back(p);
    return points;
}

struct Plane {
    GPointDouble Centroid;
    GVector3 Normal;  // null when the points lie on a line, or in one place
};

Plane PlaneThrough(const Details::CovarianceAccumulator& sums) {
    const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
    const Matrix3x3 scatter(xx, xy, xz, xy, yy, yz, xz, yz, zz);
    return {sums.GetCentroid(), ComputeSymmetricEigenVector(scatter, ComputeSymmetricEigenValues(scatter)[2])};
}

// Falls from 1 to 0 at the reach, so that a surface doesn't jump where one neighbour takes the place of another.
double Nearness(double squareDistance, double squareReach) {
    const double rest = 1.0 - squareDistance / squareReach;
    return rest * rest;
}

double Median(std::vector<double>& values) {
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

}  // namespace

// ---- Measuring

namespace {

// How far points lie from the quadratic surface that fits them best. All 0 when there is none.
struct Residuals {
    double Deviation = 0.0;  // standard deviation
    double Kurtosis = 0.0;   // the mean fourth power, in squares of the mean square
};

Residuals ResidualsOf(std::span<const KNNResult> points, double reach) {
    Details::CovarianceAccumulator sums;
    sums.Reference = points.front().Point;
    for (const KNNResult& p : points) sums.Add(p.Point, 1.0);
    const Plane plane = PlaneThrough(sums);
    if (plane.Normal.equals({})) return {};

    const auto scaled = [&](const KNNResult& p) { return GPointDouble() + (p.Point - plane.Centroid) / reach; };
    PolynomialFitCalulator<2, 1> fit(UVPlane({}, plane.Normal, GVector3::FindOrthogonal(plane.Normal)));
    for (const KNNResult& p : points) fit.AddPoint(scaled(p), 1.0);
    const PolynomialSurface<2, 1> surface = fit.GetSurface();
    if (!surface.m_IsValid) return {};
    double squares = 0.0, fourthPowers = 0.0;
    for (const KNNResult& p : points) {
        const double distance = surface.GetDistanceToSurface(scaled(p)), square = distance * distance;
        squares += square, fourthPowers += square * square;
    }
    const double count = double(points.size());
    return {reach * std::sqrt(squares / (count - double(fit.Count))),
            squares > 0.0 ? count * fourthPowers / (squares * squares) : 0.0};
}

}  // namespace

ScanNoise MeasureNoise(const PointCloud& cloud) {
    constexpr std::size_t SampleCount = 500;
    constexpr std::size_t FewestPoints = 1000;  // fewer show most surfaces too coarsely
    constexpr unsigned Few = 24;                // neighbours tell the noise: of more, some may lie across a wall
    constexpr unsigned Fewest = 12, Many = 40;  // tell whether it is noise
    // In spacings. Up to here a mesh through all points has neither holes nor spikes.
    constexpr double Harmless = 0.15;
    // Noise is the same for any number of neighbours. Where the surface bends too sharply for a quadratic one, half of
    // them have a third of the deviation.
    constexpr double LeastShare = 0.6;
    // With so many neighbours, Gaussian noise has 2.8, noise that is spread evenly 2.1, and two layers have 1.5 to 1.9
    // where they lie six times their own noise apart.
    constexpr double LeastKurtosis = 2.0;

    const Points points = PointsOf(cloud);
    if (points.size() < FewestPoints) return {};
    const KDTree tree(points);
    KNNResultSet found(Many);
    std::vector<double> deviations, ofFewest, spacings;
    double sumOfKurtosis = 0.0;
    for (std::size_t i = 0; i < points.size(); i += points.size() / SampleCount + 1) {
        if (!points[i].IsValid()) continue;
        tree.KnnSearch(points[i], found, true);
        const std::span<const KNNResult> neighbours = found.GetResults();
        if (neighbours.size() < Many) continue;
        const double reach = std::sqrt(neighbours[Few - 1].SquareDistance);
        if (!(reach > 0.0)) continue;
        deviations.push_back(ResidualsOf(neighbours.first(Few), reach).Deviation);
        ofFewest.push_back(ResidualsOf(neighbours.first(Fewest), reach).Deviation);
        spacings.push_back(reach * std::sqrt(std::numbers::pi / Few));
        sumOfKurtosis += ResidualsOf(neighbours, reach).Kurtosis;
    }
    if (deviations.empty()) return {};
    const double kurtosis = sumOfKurtosis / double(deviations.size());
    ScanNoise noise{Median(deviations), Median(spacings)};
    noise.IsStrong =
        Median(ofFewest) > std::max(Harmless * noise.Spacing, LeastShare * noise.Deviation) && kurtosis > LeastKurtosis;
    return noise;
}

// ---- Smoothing

namespace {

// The points on the planes of their neighbours, and the normals of these.
struct SmoothedCopy {
    Points Positions;
    std::vector<GVector3> Normals;
};

// Finds the nearest points, the nearest first. Where scanning directions count, only those that were seen from the same
// side.
class Neighbours {
public:
    Neighbours(const Points& points, const std::vector<GVector3>& directions)
        : m_Points(points), m_Directions(directions), m_Tree(points) {}
    void Find(std::size_t i, KNNResultSet& found) const {
        if (m_Directions.empty())
            m_Tree.KnnSearch(m_Points[i], found, true);
        else
            m_Tree.FilteredKnnSearch(m_Points[i], found, true, {m_Directions, m_Directions[i], 0.0});
    }

private:
    const Points& m_Points;
    const std::vector<GVector3>& m_Directions;
    const KDTree m_Tree;
};

SmoothedCopy OnPlanes(const Points& points, const std::vector<GVector3>& directions, unsigned neighbourCount,
                      Thermometer* progress) {
    const Neighbours neighbours(points, directions);
    SmoothedCopy result{points, std::vector<GVector3>(points.size())};
    const auto smooth = [&](const auto& chunk) {
        KNNResultSet found(neighbourCount);
        for (const std::size_t i : chunk) {
            const GPointDouble& p = points[i];
            if (!p.IsValid()) continue;
            neighbours.Find(i, found);
            const double squareReach = found.GetResults().empty() ? 0.0 : found.GetResults().back().SquareDistance;
            if (!(squareReach > 0.0)) continue;
            Details::CovarianceAccumulator sums;
            sums.Reference = p;
            for (const KNNResult& n : found.GetResults()) sums.Add(n.Point, Nearness(n.SquareDistance, squareReach));
            const Plane plane = PlaneThrough(sums);
            result.Normals[i] = plane.Normal;
            result.Positions[i] = p + plane.Normal * Dot(plane.Centroid - p, plane.Normal);
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, points.size(), Grain), smooth,
                                             progress);
    return result;
}

struct Neighbour {  // its places are relative to the point to smooth, whose search radius is 1
    GPointDouble Smoothed, Measured;
    double SquareDistance;
};

constexpr double Thickness = 0.25;  // of the layer around a surface, in reaches

// One step of the forward search. Not valid when too few points belong to the surface, or when it swings out: near the
// point, too, it must stay in the layer of the former one.
template <int Degree, int FormerDegree>
PolynomialSurface<Degree, 1> Grow(const PolynomialSurface<FormerDegree, 1>& former,
                                  const std::vector<Neighbour>& neighbours, double reach) {
    PolynomialFitCalulator<Degree, 1> fit(former.m_Plane);
    std::size_t count = 0;
    for (const Neighbour& n : neighbours) {
        if (n.SquareDistance >= reach * reach) break;
        if (former.GetDistanceToSurface(n.Smoothed) > Thickness * reach) continue;
        fit.AddPoint(n.Measured, Nearness(n.SquareDistance, reach * reach));
        ++count;
    }
    if (count < 2 * fit.Count) return {};
    PolynomialSurface<Degree, 1> surface = fit.GetSurface();
    const double change = surface.Evaluate(0.0, 0.0) - former.Evaluate(0.0, 0.0);
    if (!(std::abs(change) < Thickness * reach)) surface.m_IsValid = false;
    return surface;
}

// How far the point lies from its surface, along the normal.
double HeightOfSurface(const std::vector<Neighbour>& neighbours, const GVector3& normal) {
    const auto height = [](const auto& surface) { return surface.Evaluate(0.0, 0.0); };
    const PolynomialSurface<1, 1> start(UVPlane({}, normal, GVector3::FindOrthogonal(normal)), {});
    const auto plane = Grow<1>(start, neighbours, 0.5);
    if (!plane.m_IsValid) return 0.0;
    const auto quadratic = Grow<2>(plane, neighbours, 0.7);
    if (!quadratic.m_IsValid) return height(plane);
    const auto cubic = Grow<3>(quadratic, neighbours, 1.0);
    return cubic.m_IsValid ? height(cubic) : height(quadratic);
}

Points OnSurfaces(const Points& measured, const SmoothedCopy& copy, const std::vector<GVector3>& directions,
                  unsigned neighbourCount, Thermometer* progress) {
    const Neighbours search(copy.Positions, directions);
    Points result = copy.Positions;
    const auto smooth = [&](const auto& chunk) {
        KNNResultSet found(neighbourCount);
        std::vector<Neighbour> neighbours;
        for (const std::size_t i : chunk) {
            const GPointDouble& p = copy.Positions[i];
            if (copy.Normals[i].equals({})) continue;
            search.Find(i, found);
            const double squareReach = found.GetResults().back().SquareDistance, reach = std::sqrt(squareReach);
            neighbours.clear();
            const auto scaled = [&](const GPointDouble& q) { return GPointDouble() + (q - p) / reach; };
            for (const KNNResult& n : found.GetResults())
                neighbours.push_back({scaled(n.Point), scaled(measured[n.Index]), n.SquareDistance / squareReach});
            result[i] = p + copy.Normals[i] * (reach * HeightOfSurface(neighbours, copy.Normals[i]));
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, measured.size(), Grain), smooth,
                                             progress);
    return result;
}

}  // namespace

PointCloud WithoutNoise(const PointCloud& cloud, const ScanNoise& noise, bool usesScanningDirections,
                        Thermometer* progress) {
    // The more noise, the more neighbours: what is left falls with the root of their number, and detail goes with them.
    const double inSpacings = noise.Deviation / noise.Spacing;
    const auto count = [&](double factor, double fewest, double most) {
        return unsigned(std::clamp(factor * inSpacings, fewest, most));
    };
    constexpr int Rounds = 3;
    const unsigned onPlane = count(56.0, 20.0, 36.0), onSurface = count(400.0, 60.0, 200.0);

    const Points measured = PointsOf(cloud);
    std::vector<GVector3> directions;
    if (usesScanningDirections)
        for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
            directions.push_back(info.GetScanningDirection());
    ProgressStages stages(progress, {1, 1, 1, 6});
    SmoothedCopy copy{measured, {}};
    for (int round = 0; round < Rounds; ++round) copy = OnPlanes(copy.Positions, directions, onPlane, stages.Next());
    const Points smoothed = OnSurfaces(measured, copy, directions, onSurface, stages.Next());

    PointCloud result = cloud.Clone();
    result.Convert().SetThreadSafe();
    const Data::Cloud::ScopeOctreeRegen octree(result.Convert());
    auto place = smoothed.begin();
    for (auto&& point : CloudRange(result, Component::EditCoordinate())) point.SetValue(*place++);
    return result;
}

}  // namespace kyl::Algo::Reconstruction
