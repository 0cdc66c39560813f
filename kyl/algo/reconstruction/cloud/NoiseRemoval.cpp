// Each point goes onto a polynomial surface through its neighbours (moving least squares). To average away much noise,
// that takes many of them, and then they also lie beyond edges and on the other sides of thin walls. So the surface
// grows by forward search (Fleishman, Cohen-Or and Silva, 2005): from a plane through the nearest, over a quadratic to
// a cubic surface, and each one only takes in points that lie near the one before.
//
// Noisy points can't tell on which side of a wall they lie. So a smoothed copy of the cloud decides who belongs
// together: planes through a few neighbours, some rounds of them, thin its surfaces out. They also flatten it, and so
// the surfaces are then fitted to the points as they were measured.
//
// Scans are uneven, and the same noise is much where points lie dense, and little where they lie far apart. So each
// point has a neighbourhood of its own size.
#include "kyl/algo/reconstruction/cloud/NoiseRemoval_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "kyl/algo/approximation/PolynomialFitCalulator.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Reconstruction {

using namespace Approximation;
using Data::Cloud::CloudRange;
using Data::Cloud::TypicalNoise;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;
namespace Component = Data::Cloud::Component;

namespace {

using Points = std::vector<GPointDouble>;

constexpr std::size_t Grain = 512;  // points for each task, so that its work outweighs its start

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

Plane PlaneThrough(const CovarianceAccumulator& sums) {
    return {sums.GetCentroid(), DirectionOfLeastSpread(SymmetricMatrixOf(sums.GetScatterMatrix()))};
}

// Falls from 1 to 0 at the reach, so that a surface doesn't jump where one neighbour takes the place of another.
double Nearness(double squareDistance, double squareReach) {
    const double rest = 1.0 - squareDistance / squareReach;
    return rest * rest;
}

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

// How a point is smoothed. The more noise, the more neighbours: what is left falls with the root of their number, and
// detail goes with them. Where noise is slight, edges and thin parts would lose more than the surface gains.
class Treatment {
public:
    static constexpr unsigned MostOnPlane = 36;

    Treatment() = default;  // none
    explicit Treatment(double noise /* in spacings */)
        : CountOnPlane(CountFor(noise, 56.0, 12.0, MostOnPlane)),
          CountOnSurface(CountFor(noise, 400.0, 60.0, 200.0)),
          Share(std::clamp((noise - Slight) / (Strong - Slight), 0.0, 1.0)) {}

    unsigned CountOnPlane = 0, CountOnSurface = 0;  // neighbours
    double Share = 0.0;                             // of the way to its surface that the point goes

private:
    static constexpr double Slight = 0.05, Strong = 0.1;
    static unsigned CountFor(double noise, double factor, double fewest, double most) {
        return unsigned(std::clamp(factor * noise, fewest, most));
    }
};

// The share of the circle around a point that holds its neighbours: at a border about a half, in a corner a quarter.
// Their centre then lies off along the surface; at a sharp edge it does so across, and the circle is full.
double FilledShare(const GPointDouble& p, const std::vector<KNNResult>& nearest) {
    constexpr double Least = 0.25, Loss = 2.5;  // by the square of how far it lies off, in radii
    CovarianceAccumulator sums;
    sums.Reference = p;
    for (const KNNResult& n : nearest) sums.Add(n.Point, 1.0);
    const Plane plane = PlaneThrough(sums);
    const GVector3 off = plane.Centroid - p;
    const double squareAlong = off.SquareLength() - std::pow(Dot(off, plane.Normal), 2);
    return std::max(Least, 1.0 - Loss * squareAlong / nearest.back().SquareDistance);  // the least for no number
}

std::vector<Treatment> ChooseTreatments(const Points& points, const std::vector<GVector3>& directions,
                                        const TypicalNoise& noise, Thermometer* progress) {
    constexpr unsigned Some = 8, Many = 24;
    constexpr double StraysAreFarther = 3.0;  // in squares. Others may lie around, so it takes many to tell the surface
    const Neighbours neighbours(points, directions);
    std::vector<Treatment> result(points.size());
    const auto choose = [&](const auto& chunk) {
        KNNResultSet found(Many);
        for (const std::size_t i : chunk) {
            if (!points[i].IsValid()) continue;
            neighbours.Find(i, found);
            const std::vector<KNNResult>& nearest = found.GetResults();
            if (nearest.size() < Many) {
                result[i] = Treatment(noise.Deviation / noise.Spacing);
                continue;
            }
            // The ring between two distances holds as many points below a stray as elsewhere.
            const double some = nearest[Some - 1].SquareDistance;
            const double squareForEach = (nearest[Many - 1].SquareDistance - some) / (Many - Some);
            result[i] = Treatment(noise.Deviation /
                                  std::sqrt(std::numbers::pi * FilledShare(points[i], nearest) * squareForEach));
            if (some > StraysAreFarther * Some * squareForEach) result[i].CountOnPlane = Treatment::MostOnPlane;
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, points.size(), Grain), choose,
                                             progress);
    return result;
}

SmoothedCopy OnPlanes(const Points& points, const std::vector<GVector3>& directions,
                      const std::vector<Treatment>& treatments, Thermometer* progress) {
    const Neighbours neighbours(points, directions);
    SmoothedCopy result{points, std::vector<GVector3>(points.size())};
    const auto smooth = [&](const auto& chunk) {
        KNNResultSet found;
        for (const std::size_t i : chunk) {
            const GPointDouble& p = points[i];
            if (!p.IsValid()) continue;
            found.Init(treatments[i].CountOnPlane);
            neighbours.Find(i, found);
            const double squareReach = found.GetResults().empty() ? 0.0 : found.GetResults().back().SquareDistance;
            if (!(squareReach > 0.0)) continue;
            CovarianceAccumulator sums;
            sums.Reference = p;
            for (const KNNResult& n : found.GetResults())  // without the point: a stray would hold a plane of its own
                if (n.Index != i) sums.Add(n.Point, Nearness(n.SquareDistance, squareReach));
            if (!(sums.TotalWeight > 0.0)) continue;  // all others lie equally far, and tell no plane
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
                  const std::vector<Treatment>& treatments, Thermometer* progress) {
    const Neighbours search(copy.Positions, directions);
    Points result = measured;
    const auto smooth = [&](const auto& chunk) {
        KNNResultSet found;
        std::vector<Neighbour> neighbours;
        for (const std::size_t i : chunk) {
            const Treatment& treatment = treatments[i];
            if (!(treatment.Share > 0.0) || copy.Normals[i].equals({})) continue;
            const GPointDouble& p = copy.Positions[i];
            found.Init(treatment.CountOnSurface);
            search.Find(i, found);
            const double squareReach = found.GetResults().back().SquareDistance, reach = std::sqrt(squareReach);
            neighbours.clear();
            const auto scaled = [&](const GPointDouble& q) { return GPointDouble() + (q - p) / reach; };
            for (const KNNResult& n : found.GetResults())
                neighbours.push_back({scaled(n.Point), scaled(measured[n.Index]), n.SquareDistance / squareReach});
            const GPointDouble place = p + copy.Normals[i] * (reach * HeightOfSurface(neighbours, copy.Normals[i]));
            result[i] += (place - measured[i]) * treatment.Share;
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, measured.size(), Grain), smooth,
                                             progress);
    return result;
}

}  // namespace

PointCloud WithoutNoise(const PointCloud& cloud, const TypicalNoise& noise, bool usesScanningDirections,
                        Thermometer* progress) {
    constexpr int Rounds = 3;
    const Points measured = PointsOf(cloud);
    std::vector<GVector3> directions;
    if (usesScanningDirections)
        for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
            directions.push_back(info.GetScanningDirection());
    ProgressStages stages(progress, {1, 1, 1, 1, 6});
    const std::vector<Treatment> treatments = ChooseTreatments(measured, directions, noise, stages.Next());
    SmoothedCopy copy{measured, {}};
    for (int round = 0; round < Rounds; ++round) copy = OnPlanes(copy.Positions, directions, treatments, stages.Next());
    const Points smoothed = OnSurfaces(measured, copy, directions, treatments, stages.Next());

    PointCloud result = cloud.Clone();
    result.Convert().SetThreadSafe();
    const Data::Cloud::ScopeOctreeRegen octree(result.Convert());
    auto place = smoothed.begin();
    for (auto&& point : CloudRange(result, Component::EditCoordinate())) point.SetValue(*place++);
    return result;
}

}  // namespace kyl::Algo::Reconstruction
