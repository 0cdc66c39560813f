// A curved surface is fitted to the neighbours of a vertex, of which some lie on it and the others at a constant height
// above it. Who lies where is found by turns with the fit, as k-means does. Noise, too, falls into two parts. But those
// of a wall are clear: they lie many times as far apart as the points stray from them.
//
// The neighbours on both sides must be mixed. At a step they aren't.
//
// All the same, a few vertices anywhere look as if they were in a wall, and would tear the surface there. So neighbours
// must agree. Others there, as on edges and rims, learn from them which side is theirs.
#include "kyl/algo/reconstruction/cloud/ThinWalls_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <numeric>

#include <Eigen/Dense>

#include "kyl/algo/reconstruction/cloud/WallLayers_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Reconstruction {

using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;

namespace {

using Points = std::vector<GPointDouble>;

constexpr unsigned MostNeighbors = 40;                          // of any kind: the matrices have room for so many
constexpr std::size_t FewestNeighbors = 14, FewestInLayer = 5;  // points, for two layers to be told apart

// What is looked for.
struct Kind {
    unsigned Neighbors;           // of a point; twice as many as one layer needs
    double Thickest;              // in distances to a neighbour
    double Clear;                 // the thickness over the noise, from where on it is a wall
    double LeastThickness = 0.0;  // as a length
};
// Above five, a single surface hardly ever looks like a wall. But two scans that are off by several times their noise
// do, and they had better stay one surface. So there must be very clear places, too.
// With thicker walls, boxes of a few gridded points would be torn.
constexpr Kind Meshed{.Neighbors = 28, .Thickest = 0.35, .Clear = 5.0};
constexpr double VeryClear = 10.0;

class Search {
public:
    Search(const Points& points, const Kind& kind) : m_Points(points), m_Kind(kind), m_Tree(points) {}
    std::vector<std::size_t> FindAround(std::size_t i) const {  // the nearest first, which is the point itself
        KNNResultSet found(m_Kind.Neighbors);
        m_Tree.KnnSearch(m_Points[i], found, false);
        std::vector<std::size_t> around;
        for (const KNNResult& one : found.GetResults()) around.push_back(one.Index);
        return around;
    }
    Points PlacesAround(std::size_t i) const {
        Points places;
        for (const std::size_t k : FindAround(i)) places.push_back(m_Points[k]);
        return places;
    }

private:
    const Points& m_Points;
    const Kind& m_Kind;
    const KDTree m_Tree;
};

// Lengths within it are in distances of the neighbours.
struct Wall {
    static constexpr int TermCount = 6;
    using Terms = Eigen::Matrix<double, TermCount, 1>;

    GPointDouble Origin;
    std::array<GVector3, 3> Axes;  // the last one across the wall
    double Distance = 0.0;
    Terms Middle = Terms::Zero();  // of 1, x, y, x², xy and y²
    double Thickness = 0.0, Noise = 0.0;
    double Clearness = 0.0;  // 0: there is none

    GVector3 InFrame(const GPointDouble& p) const {
        const GVector3 d = (p - Origin) / Distance;
        return {Dot(d, Axes[0]), Dot(d, Axes[1]), Dot(d, Axes[2])};
    }
    static Terms TermsAt(const GVector3& p) {
        Terms terms;
        terms << 1.0, p.x, p.y, p.x * p.x, p.x * p.y, p.y * p.y;
        return terms;
    }
    double HeightOf(const GPointDouble& place) const {  // above the middle
        const GVector3 p = InFrame(place);
        return p.z - Middle.dot(TermsAt(p));
    }
    GVector3 OutwardsAt(const GPointDouble& place) const {
        const GVector3 p = InFrame(place);
        const double x = Middle[1] + 2.0 * Middle[3] * p.x + Middle[4] * p.y;
        const double y = Middle[2] + Middle[4] * p.x + 2.0 * Middle[5] * p.y;
        const GVector3 normal = (Axes[2] - Axes[0] * x - Axes[1] * y).Normalized();
        return HeightOf(place) < 0.0 ? -normal : normal;
    }
};

// Parts them in two so that the squares in both parts are smallest. True: in the upper one.
void Part(const std::vector<double>& heights, std::vector<std::uint8_t>& isUpper) {
    std::array<std::uint8_t, MostNeighbors> order;
    const auto end = order.begin() + std::ptrdiff_t(heights.size());
    std::iota(order.begin(), end, std::uint8_t(0));
    std::sort(order.begin(), end, [&](std::size_t a, std::size_t b) { return heights[a] < heights[b]; });
    const double total = std::accumulate(heights.begin(), heights.end(), 0.0), count = double(heights.size());
    double below = 0.0, widest = -1.0;
    std::size_t lowerCount = 0;
    for (std::size_t i = 1; i + FewestInLayer <= heights.size(); ++i) {
        below += heights[order[i - 1]];
        const double n = double(i), gap = (total - below) / (count - n) - below / n;
        if (i < FewestInLayer || !(n * (count - n) * gap * gap > widest)) continue;
        widest = n * (count - n) * gap * gap;
        lowerCount = i;
    }
    isUpper.assign(heights.size(), 0);
    for (std::size_t i = lowerCount; i < heights.size(); ++i) isUpper[order[i]] = 1;
}

// Whether the points above the middle of the wall lie among those below it.
bool AreMixed(const Wall& wall, const Points& around) {
    constexpr double farthestApart = 0.7;  // the centroids
    std::array<GVector3, 2> sums;
    std::array<double, 2> counts = {};
    for (const GPointDouble& place : around) {
        const std::size_t side = wall.HeightOf(place) > 0.0;
        const GVector3 p = wall.InFrame(place);
        sums[side] += GVector3(p.x, p.y, 0.0);
        ++counts[side];
    }
    return counts[0] > 0.0 && counts[1] > 0.0 && (sums[0] / counts[0] - sums[1] / counts[1]).Length() < farthestApart;
}

Wall FindWall(const Points& around, const Kind& kind) {
    constexpr int mostRounds = 8;                      // ends fits that creep on
    constexpr double thinnest = 1e-3;                  // in distances to a neighbour
    constexpr double sharpest = 0.4;                   // the curvature: on an edge of a grid, rows look like layers
    constexpr int unknownCount = Wall::TermCount + 1;  // the last one is the thickness
    using Unknowns = Eigen::Matrix<double, unknownCount, 1>;
    if (around.size() < FewestNeighbors) return {};

    Wall wall;
    wall.Origin = around[0];
    wall.Distance = (around[around.size() / 2] - wall.Origin).Length();
    if (!(wall.Distance > 0.0)) return {};
    std::vector<GVector3> points;
    for (const GPointDouble& place : around) points.push_back(place - wall.Origin);
    const GVector3 normal = NormalOf({points, {}});
    const GVector3 across = Cross(normal, std::abs(normal.x) < 0.5 ? GVector3::XDir : GVector3::YDir).Normalized();
    wall.Axes = {across, Cross(normal, across), normal};

    const auto count = Eigen::Index(around.size());
    Eigen::Matrix<double, unknownCount, Eigen::Dynamic, 0, unknownCount, MostNeighbors> terms(unknownCount, count);
    Eigen::Matrix<double, Eigen::Dynamic, 1, 0, MostNeighbors, 1> heights(count);
    for (Eigen::Index i = 0; i < count; ++i) {
        const GVector3 p = wall.InFrame(around[std::size_t(i)]);
        terms.col(i) << Wall::TermsAt(p), 0.0;
        heights[i] = p.z;
    }
    const auto surfaceTerms = terms.topRows<Wall::TermCount>();
    Unknowns found = Unknowns::Zero();
    found.head<Wall::TermCount>() = (surfaceTerms * surfaceTerms.transpose()).ldlt().solve(surfaceTerms * heights);
    std::vector<double> left(around.size());
    std::vector<std::uint8_t> isUpper, before;
    for (int round = 0; round < mostRounds && found.allFinite(); ++round) {
        for (Eigen::Index i = 0; i < count; ++i)
            left[std::size_t(i)] = heights[i] - found.head<Wall::TermCount>().dot(surfaceTerms.col(i));
        Part(left, isUpper);
        if (isUpper == before) break;
        before = isUpper;
        for (Eigen::Index i = 0; i < count; ++i) terms(Wall::TermCount, i) = isUpper[std::size_t(i)];
        found = (terms * terms.transpose()).ldlt().solve(terms * heights);
    }
    if (!found.allFinite()) return {};

    wall.Thickness = found[Wall::TermCount];
    const auto errors = (heights - terms.transpose() * found).eval();
    wall.Noise = errors.norm() / std::sqrt(double(count - unknownCount));
    wall.Middle = found.head<Wall::TermCount>();
    wall.Middle[0] += wall.Thickness / 2.0;
    const double curvature =
        std::hypot(2.0 * wall.Middle[3], std::numbers::sqrt2 * wall.Middle[4], 2.0 * wall.Middle[5]);
    const double least = std::max(thinnest, kind.LeastThickness / wall.Distance);
    if (wall.Thickness > least && wall.Thickness < kind.Thickest && curvature < sharpest && AreMixed(wall, around))
        wall.Clearness = wall.Thickness / std::max(wall.Noise, 1e-9 * wall.Thickness);
    return wall;
}

bool AreThereWalls(const Points& points, const Search& search, const Kind& kind, double veryClear,
                   Thermometer* onlyForStop) {
    const auto isInWall = [&](std::size_t i) {
        return points[i].IsValid() && FindWall(search.PlacesAround(i), kind).Clearness > veryClear;
    };
    return Reconstruction::AreThereWalls(points.size(), isInWall, onlyForStop);
}

// For each point in a wall, the direction away from the other side; for others, and those that are no numbers, null.
std::vector<GVector3> FindWaysOutOfWalls(const Points& points, const Search& search, const Kind& kind,
                                         Thermometer* progress) {
    constexpr double leastShare = 0.4;  // of the neighbours in clear walls
    // How far a point may lie from a side that it learns: over the thickness, and in standard deviations of the noise.
    constexpr double tolerance = 0.35, mostDeviations = 3.0;
    constexpr int mostTeachers = 3;  // clear walls nearby that are asked for their sides
    ProgressStages stages(progress, {2, 1, 1});

    const auto wallAt = [&](std::size_t i) { return FindWall(search.PlacesAround(i), kind); };
    const auto forEachPoint = [&](const auto& visit) {
        const auto visitValid = [&](std::size_t i) {
            if (points[i].IsValid()) visit(i);
        };
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, points.size(), 64), visitValid,
                                                stages.Next());
    };
    std::vector<std::uint8_t> areClear(points.size()), areSure(points.size());
    forEachPoint([&](std::size_t i) { areClear[i] = wallAt(i).Clearness > kind.Clear; });
    forEachPoint([&](std::size_t i) {
        if (!areClear[i]) return;
        const auto around = search.FindAround(i);
        const auto clear = std::ranges::count_if(around, [&](std::size_t k) { return areClear[k]; });
        areSure[i] = double(clear) >= leastShare * double(around.size());
    });
    std::vector<GVector3> sides(points.size());
    forEachPoint([&](std::size_t i) {
        int teacherCount = 0;
        for (const std::size_t k : search.FindAround(i)) {  // the point itself comes first
            if (!areSure[k]) continue;
            const Wall wall = wallAt(k);
            const double fromSide = std::abs(std::abs(wall.HeightOf(points[i])) - wall.Thickness / 2.0);
            if (k == i || fromSide < std::max(tolerance * wall.Thickness, mostDeviations * wall.Noise)) {
                sides[i] = wall.OutwardsAt(points[i]);
                return;
            }
            if (++teacherCount == mostTeachers) return;
        }
    });
    return sides;
}

}  // namespace

std::vector<std::pair<TetraVertex*, GVector3>> FindThinWalls(const GPolyVolum& volume,
                                                             const std::function<double()>& findThinnest,
                                                             const std::function<Thermometer*()>& startGauge,
                                                             Thermometer* onlyForStop) {
    Points places(volume.Vertices.size());
    for (std::size_t i = 0; i < places.size(); ++i) {
        const TetraVertex& v = *volume.Vertices[std::uint32_t(i)];
        if (v.GetAttribInternal())
            places[i].InitInvalid();
        else
            places[i] = v.Position;
    }
    Kind kind = Meshed;
    const Search search(places, kind);
    if (!AreThereWalls(places, search, kind, VeryClear, onlyForStop)) return {};
    kind.LeastThickness = findThinnest();
    if (kind.LeastThickness > 0.0 && !AreThereWalls(places, search, kind, VeryClear, onlyForStop)) return {};
    return PairUp(volume, FindWaysOutOfWalls(places, search, kind, startGauge()));
}

std::vector<GVector3> FindSidesOfNoisyWalls(const std::vector<GPointDouble>& points, double noise,
                                            Thermometer* progress) {
    // Many neighbours also tell the sides of walls that are thicker than points lie apart. Two scans that are off look
    // like noise all over the cloud, and so they are no wall.
    const Kind kind{.Neighbors = MostNeighbors, .Thickest = 1.3, .Clear = 3.5, .LeastThickness = 3.0 * noise};
    constexpr double veryClear = 4.0;  // where hardly a wall is, most of it can't be told, and would be torn
    const Search search(points, kind);
    ProgressStages stages(progress, {1, 20});
    if (!AreThereWalls(points, search, kind, veryClear, stages.Next())) return {};
    return FindWaysOutOfWalls(points, search, kind, stages.Next());
}

}  // namespace kyl::Algo::Reconstruction
