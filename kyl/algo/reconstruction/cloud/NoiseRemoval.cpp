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
#include "kyl/algo/reconstruction/cloud/ThinWalls_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Reconstruction {

using namespace Approximation;
using Data::Cloud::CloudRange;
using Data::Cloud::ThinCrowdedRows;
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

// For each point, or empty when nothing tells.
struct Sides {
    std::vector<GVector3> Directions;  // towards the scanner, or away from the other side of a wall
    std::vector<GVector3> Normals;     // of the surface, to the same side
};

// Finds the nearest points, the nearest first. Where sides are known, only those on the same one. Two low scanners see
// the ground from opposite ways, and one may see both sides of a sheet aslant: only the normal tells.
class Neighbours {
public:
    Neighbours(const Points& points, const Sides& sides) : m_Points(points), m_Sides(sides), m_Tree(points) {}
    void Find(std::size_t i, KNNResultSet& found) const {
        if (m_Sides.Normals.empty())
            m_Tree.KnnSearch(m_Points[i], found, true);
        else
            m_Tree.FilteredKnnSearch(m_Points[i], found, true, {m_Sides.Directions, m_Sides.Normals[i], LeastCosine});
    }

private:
    // Noise turns normals by up to 2 degrees. Ground that is seen at less may have some that point down.
    static constexpr double LeastCosine = -0.03;

    const Points& m_Points;
    const Sides& m_Sides;
    const KDTree m_Tree;
};

// How a point is smoothed. The more noise, the more neighbours: what is left falls with the root of their number, and
// detail goes with them. Where noise is slight, edges and thin parts would lose more than the surface gains. Edges are
// looked for as far as they show through it: points would be torn between the two sides of one that hardly does.
class Treatment {
public:
    static constexpr unsigned MostOnPlane = 36;

    Treatment() = default;  // none
    explicit Treatment(double noise /* in spacings */)
        : CountOnPlane(CountFor(noise, 56.0, 12.0, MostOnPlane)),
          CountOnSurface(CountFor(noise, 400.0, 60.0, 200.0)),
          Share(Between(0.03, 0.05, noise)),
          ShareInDoubt(Between(0.09, 0.15, noise)),
          Sharpness(1.0 - Between(0.3, 0.5, noise)) {}

    unsigned CountOnPlane = 0, CountOnSurface = 0;  // neighbours
    double Share = 0.0;                             // of the way to its surface that the point goes
    double ShareInDoubt = 0.0;                      // the same beside edges and in thin walls
    double Sharpness = 0.0;                         // from 0, where edges are smoothed like all else, to 1

private:
    static double Between(double low, double high, double noise) {  // 0 at the low one, 1 at the high one
        return std::clamp((noise - low) / (high - low), 0.0, 1.0);
    }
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

std::vector<Treatment> ChooseTreatments(const Points& points, const Sides& sides, const TypicalNoise& noise,
                                        Thermometer* progress) {
    constexpr unsigned Some = 8, Many = 24;
    constexpr double StraysAreFarther = 3.0;  // in squares. Others may lie around, so it takes many to tell the surface
    const Neighbours neighbours(points, sides);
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

SmoothedCopy OnPlanes(const Points& points, const Sides& sides, const std::vector<Treatment>& treatments,
                      Thermometer* progress) {
    const Neighbours neighbours(points, sides);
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

// Of the layer around a surface, in reaches. A thin one leaves out what lies beyond an edge.
constexpr double MostThickness = 0.25;
double ThicknessFor(double deviation /* in reaches */, double sharpness) {
    constexpr double ForBends = 0.07;  // so far a plane leaves a curved surface within the reach
    return std::lerp(MostThickness, std::min(ForBends + 2.0 * deviation, MostThickness), sharpness);
}

// One step of the forward search. Not valid when too few points belong to the surface, or when it swings out: near the
// point, too, it must stay in the layer of the former one.
template <int Degree, int FormerDegree>
PolynomialSurface<Degree, 1> Grow(const PolynomialSurface<FormerDegree, 1>& former,
                                  const std::vector<Neighbour>& neighbours, double reach, double thickness) {
    PolynomialFitCalulator<Degree, 1> fit(former.m_Plane);
    std::size_t count = 0;
    for (const Neighbour& n : neighbours) {
        if (n.SquareDistance >= reach * reach) break;
        if (former.GetDistanceToSurface(n.Smoothed) > thickness * reach) continue;
        fit.AddPoint(n.Measured, Nearness(n.SquareDistance, reach * reach));
        ++count;
    }
    if (count < 2 * fit.Count) return {};
    PolynomialSurface<Degree, 1> surface = fit.GetSurface();
    const double change = surface.Evaluate(0.0, 0.0) - former.Evaluate(0.0, 0.0);
    if (!(std::abs(change) < thickness * reach)) surface.m_IsValid = false;
    return surface;
}

// Where a point comes to lie on its surface, seen like its neighbours.
struct Footing {
    double Height = 0.0;     // along the normal with which the search began
    GVector3 Normal;         // of the surface there
    bool IsCertain = false;  // the nearer points lie off the surface by no more than noise: no edge is near
};

template <int Degree>
Footing FootingOn(const PolynomialSurface<Degree, 1>& surface, const std::vector<Neighbour>& neighbours,
                  double deviation) {
    constexpr double Near = 0.5, Tolerance = 1.3;  // few points vary that much
    constexpr double OtherSide = MostThickness;    // such points belong to another wall
    double squares = 0.0, count = 0.0;
    for (const Neighbour& n : neighbours) {
        if (n.SquareDistance >= Near * Near) break;
        const double distance = surface.GetDistanceToSurface(n.Measured);
        if (distance > OtherSide + 3.0 * deviation) continue;
        squares += distance * distance, ++count;
    }
    const auto& coefficients = surface.GetCoeffs();
    const GVector3 normal = surface.m_Plane.ToWorldRotation * GVector3(-coefficients[2], -coefficients[1], 1.0);
    return {coefficients[0], normal.Normalized(), squares < count * std::pow(Tolerance * deviation, 2)};
}

Footing FindFooting(const std::vector<Neighbour>& neighbours, const GVector3& normal, double deviation,
                    double sharpness) {
    const double thickness = ThicknessFor(deviation, sharpness);
    const PolynomialSurface<1, 1> start(UVPlane({}, normal, GVector3::FindOrthogonal(normal)), {});
    const auto plane = Grow<1>(start, neighbours, 0.5, thickness);
    if (!plane.m_IsValid) return {};
    const auto quadratic = Grow<2>(plane, neighbours, 0.7, thickness);
    if (!quadratic.m_IsValid) return FootingOn(plane, neighbours, deviation);
    const auto cubic = Grow<3>(quadratic, neighbours, 1.0, thickness);
    return cubic.m_IsValid ? FootingOn(cubic, neighbours, deviation) : FootingOn(quadratic, neighbours, deviation);
}

struct Spot {  // of a surface
    GPointDouble Position;
    GVector3 Normal;
    bool IsCertain = false;
};

class SurfaceSearch {
public:
    SurfaceSearch(const Points& measured, const SmoothedCopy& copy, const Sides& sides,
                  const std::vector<Treatment>& treatments, double deviation)
        : m_Measured(measured),
          m_Copy(copy),
          m_Treatments(treatments),
          m_Deviation(deviation),
          m_Neighbours(copy.Positions, sides) {}

    Points Run(Thermometer* progress) const {
        ProgressStages stages(progress, {5, 1});
        std::vector<Spot> spots(m_Measured.size());
        ForEachPoint(stages.Next(), [&](std::size_t i, KNNResultSet& found, std::vector<Neighbour>& neighbours) {
            spots[i] = FindSpot(i, found, neighbours);
        });
        Points result = m_Measured;
        ForEachPoint(stages.Next(), [&](std::size_t i, KNNResultSet& found, const auto&) {
            const Treatment& treatment = m_Treatments[i];
            GVector3 way = spots[i].Position - m_Measured[i];
            if (!spots[i].IsCertain && treatment.Sharpness > 0.0)
                way += (WayBesideEdge(i, spots, found) - way) * treatment.Sharpness;
            result[i] += way * (spots[i].IsCertain ? treatment.Share : treatment.ShareInDoubt);
        });
        return result;
    }

private:
    template <class Work>
    void ForEachPoint(Thermometer* progress, const Work& work) const {
        const auto workOn = [&](const auto& chunk) {
            KNNResultSet found;
            std::vector<Neighbour> neighbours;
            for (const std::size_t i : chunk)
                if (m_Treatments[i].Share > 0.0 && !m_Copy.Normals[i].equals({})) work(i, found, neighbours);
        };
        Multithread::TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, m_Measured.size(), Grain), workOn,
                                                 progress);
    }

    // Between two edges, only a smaller neighbourhood may be certain. It leaves more of the noise.
    Spot FindSpot(std::size_t i, KNNResultSet& found, std::vector<Neighbour>& neighbours) const {
        constexpr std::size_t Fewer = 2;
        found.Init(m_Treatments[i].CountOnSurface);
        m_Neighbours.Find(i, found);
        const std::span<const KNNResult> all = found.GetResults();
        const Spot spot = FindSpotAmong(all, i, neighbours);
        if (spot.IsCertain || m_Treatments[i].Sharpness == 0.0 || m_Treatments[i].ShareInDoubt < 1.0) return spot;
        const Spot nearer = FindSpotAmong(all.first((all.size() + Fewer - 1) / Fewer), i, neighbours);
        return nearer.IsCertain ? nearer : spot;
    }

    Spot FindSpotAmong(std::span<const KNNResult> found, std::size_t i, std::vector<Neighbour>& neighbours) const {
        const GPointDouble& p = m_Copy.Positions[i];
        const GVector3& up = m_Copy.Normals[i];
        const double squareReach = found.back().SquareDistance, reach = std::sqrt(squareReach);
        if (!(reach > 0.0)) return {p, up};
        neighbours.clear();
        const auto scaled = [&](const GPointDouble& q) { return GPointDouble() + (q - p) / reach; };
        for (const KNNResult& n : found)
            neighbours.push_back({scaled(n.Point), scaled(m_Measured[n.Index]), n.SquareDistance / squareReach});
        const auto [height, normal, isCertain] =
            FindFooting(neighbours, up, m_Deviation / reach, m_Treatments[i].Sharpness);
        return {p + up * (reach * height), normal, isCertain};
    }

    // The surface of such a point cuts the edge off. So the point goes by those of its neighbours that lie farther from
    // the edge, as long as it may belong to them.
    GVector3 WayBesideEdge(std::size_t i, const std::vector<Spot>& spots, KNNResultSet& found) const {
        constexpr unsigned Around = 48;
        constexpr double Farthest = 4.0;  // in deviations
        constexpr unsigned Fewest = 6;    // a stray may lie near a few surfaces that are wrong
        found.Init(Around);
        m_Neighbours.Find(i, found);
        GVector3 sum;
        double weights = 0.0;
        unsigned votes = 0;
        for (const KNNResult& n : found.GetResults()) {
            const Spot& spot = spots[n.Index];
            if (!spot.IsCertain) continue;
            const double height = Dot(spot.Position - m_Measured[i], spot.Normal);
            if (std::abs(height) >= Farthest * m_Deviation) continue;
            const double weight = Nearness(height * height, std::pow(Farthest * m_Deviation, 2));
            sum += spot.Normal * (weight * height), weights += weight, ++votes;
        }
        if (votes >= Fewest) return sum / weights;
        // The detail between edges, and the sides of thin walls, would be flattened. Only strays come back.
        const GVector3 way = spots[i].Position - m_Measured[i];
        const double spacing = std::sqrt(found.GetResults().back().SquareDistance * std::numbers::pi / Around);
        return way.Length() < spacing ? GVector3() : way;
    }

    const Points& m_Measured;
    const SmoothedCopy& m_Copy;
    const std::vector<Treatment>& m_Treatments;
    const double m_Deviation;  // of the noise
    const Neighbours m_Neighbours;
};

}  // namespace

PointCloud WithoutNoise(const PointCloud& given, const TypicalNoise& noise, bool usesScanningDirections,
                        Thermometer* progress) {
    constexpr int Rounds = 3;
    const PointCloud cloud = noise.CrowdInRow > 1 ? ThinCrowdedRows(given, noise, progress) : given;
    const Points measured = PointsOf(cloud);
    ProgressStages stages(progress, {1, 1, 1, 1, 1, 6});
    Thermometer* const ofSides = stages.Next();
    Sides sides;
    if (usesScanningDirections) {
        PointCloud withNormals = cloud.Clone();
        EstimateNormals(withNormals, {.Progress = ofSides});
        sides = {cloud.Convert().BuildScanDirTable(), withNormals.Convert().BuildNormalTable()};
    } else {  // the two sides of a thin wall would be drawn together, here and there, and the mesh torn between
        sides.Directions = sides.Normals = FindSidesOfNoisyWalls(measured, noise.Deviation, ofSides);
    }
    const std::vector<Treatment> treatments = ChooseTreatments(measured, sides, noise, stages.Next());
    SmoothedCopy copy{measured, {}};
    for (int round = 0; round < Rounds; ++round) copy = OnPlanes(copy.Positions, sides, treatments, stages.Next());
    const Points smoothed = SurfaceSearch(measured, copy, sides, treatments, noise.Deviation).Run(stages.Next());

    PointCloud result = cloud.Clone();
    result.Convert().SetThreadSafe();
    const Data::Cloud::ScopeOctreeRegen octree(result.Convert());
    auto place = smoothed.begin();
    for (auto&& point : CloudRange(result, Component::EditCoordinate())) point.SetValue(*place++);
    return result;
}

}  // namespace kyl::Algo::Reconstruction
