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
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Reconstruction {

using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;

namespace {

constexpr unsigned MostNeighbors = 28;                          // of a point; twice as many as one layer needs
constexpr std::size_t FewestNeighbors = 14, FewestInLayer = 5;  // points, for two layers to be told apart
// Of the thickness over the noise. Above five, a single surface hardly ever looks like a wall. But two scans that are
// off by several times their noise do, and they had better stay one surface. So there must be very clear places, too.
constexpr double Clear = 5.0, VeryClear = 10.0;

class Search {
public:
    explicit Search(const GPolyVolum& volume) : m_Volume(volume) {
        std::vector<GPointDouble> places(volume.Vertices.size());
        std::ranges::transform(volume.Vertices, places.begin(), &TetraVertex::Position);
        m_Tree = KDTree(places);
    }
    // The nearest first, which is v itself.
    std::vector<const TetraVertex*> FindAround(const TetraVertex& v) const {
        KNNResultSet found(MostNeighbors);
        m_Tree.KnnSearch(v.Position, found, false);
        std::vector<const TetraVertex*> around;
        for (const KNNResult& one : found.GetResults()) {
            const TetraVertex* const w = m_Volume.Vertices[std::uint32_t(one.Index)];
            if (!w->GetAttribInternal()) around.push_back(w);
        }
        return around;
    }

private:
    const GPolyVolum& m_Volume;
    KDTree m_Tree;
};

// Nearly the same, slower, but without a search tree of all: the nearest that are linked to v by two edges at most.
std::vector<const TetraVertex*> FindLinked(const TetraVertex& v) {
    constexpr std::size_t links = 13;  // of each vertex; no reason known
    const auto squareDistance = [&](const TetraVertex* w) { return (w->Position - v.Position).SquareLength(); };
    const auto keepNearest = [&](std::vector<TetraVertex*>& vertices, std::size_t count) {
        std::ranges::sort(vertices, {},
                          [&](const TetraVertex* w) { return std::pair(squareDistance(w), w->TableIndex); });
        vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
        vertices.resize(std::min(vertices.size(), count));
    };
    std::vector<TetraVertex*> near = VerticesAround(v), all;
    keepNearest(near, links);
    for (const TetraVertex* const w : near) {
        const std::vector<TetraVertex*> more = VerticesAround(*w);
        all.insert(all.end(), more.begin(), more.end());
    }
    keepNearest(all, MostNeighbors);
    return {all.begin(), all.end()};
}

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
bool AreMixed(const Wall& wall, const std::vector<const TetraVertex*>& around) {
    constexpr double farthestApart = 0.7;  // the centroids
    std::array<GVector3, 2> sums;
    std::array<double, 2> counts = {};
    for (const TetraVertex* const w : around) {
        const std::size_t side = wall.HeightOf(w->Position) > 0.0;
        const GVector3 p = wall.InFrame(w->Position);
        sums[side] += GVector3(p.x, p.y, 0.0);
        ++counts[side];
    }
    return counts[0] > 0.0 && counts[1] > 0.0 && (sums[0] / counts[0] - sums[1] / counts[1]).Length() < farthestApart;
}

Wall FindWall(const std::vector<const TetraVertex*>& around) {
    constexpr int mostRounds = 8;                       // ends fits that creep on
    constexpr double thinnest = 1e-3, thickest = 0.35;  // in distances to a neighbour; no reason known
    constexpr double sharpest = 0.4;                    // the curvature: on an edge of a grid, rows look like layers
    constexpr int unknownCount = Wall::TermCount + 1;   // the last one is the thickness
    using Unknowns = Eigen::Matrix<double, unknownCount, 1>;
    if (around.size() < FewestNeighbors) return {};

    Wall wall;
    wall.Origin = around[0]->Position;
    wall.Distance = (around[around.size() / 2]->Position - wall.Origin).Length();
    if (!(wall.Distance > 0.0)) return {};
    std::vector<GVector3> points;
    for (const TetraVertex* const w : around) points.push_back(w->Position - wall.Origin);
    const GVector3 normal = NormalOf({points, {}});
    const GVector3 across = Cross(normal, std::abs(normal.x) < 0.5 ? GVector3::XDir : GVector3::YDir).Normalized();
    wall.Axes = {across, Cross(normal, across), normal};

    const auto count = Eigen::Index(around.size());
    Eigen::Matrix<double, unknownCount, Eigen::Dynamic, 0, unknownCount, MostNeighbors> terms(unknownCount, count);
    Eigen::Matrix<double, Eigen::Dynamic, 1, 0, MostNeighbors, 1> heights(count);
    for (Eigen::Index i = 0; i < count; ++i) {
        const GVector3 p = wall.InFrame(around[std::size_t(i)]->Position);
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
    wall.Noise = (heights - terms.transpose() * found).norm() / std::sqrt(double(count - unknownCount));
    wall.Middle = found.head<Wall::TermCount>();
    wall.Middle[0] += wall.Thickness / 2.0;
    const double curvature =
        std::hypot(2.0 * wall.Middle[3], std::numbers::sqrt2 * wall.Middle[4], 2.0 * wall.Middle[5]);
    if (wall.Thickness > thinnest && wall.Thickness < thickest && curvature < sharpest && AreMixed(wall, around))
        wall.Clearness = wall.Thickness / std::max(wall.Noise, 1e-9 * wall.Thickness);
    return wall;
}

}  // namespace

std::vector<std::pair<TetraVertex*, GVector3>> FindThinWalls(const GPolyVolum& volume,
                                                             const std::function<Thermometer*()>& startGauge,
                                                             Thermometer* onlyForStop) {
    constexpr double leastShare = 0.4;  // of the neighbours in clear walls
    // How far a vertex may lie from a side that it learns: over the thickness, and in standard deviations of the noise.
    constexpr double tolerance = 0.35, mostDeviations = 3.0;
    constexpr int mostTeachers = 3;  // clear walls nearby that are asked for their sides
    const auto isInWall = [](const TetraVertex& v) { return FindWall(FindLinked(v)).Clearness > VeryClear; };
    if (!AreThereWalls(volume, isInWall, onlyForStop)) return {};
    ProgressStages stages(startGauge(), {2, 1, 1});

    const Search search(volume);
    const auto wallAt = [&](const TetraVertex& v) { return FindWall(search.FindAround(v)); };
    const std::size_t count = volume.Vertices.size();
    std::vector<std::uint8_t> areClear(count), areSure(count);
    ForEachVertex(volume, stages.Next(),
                  [&](std::size_t i, const TetraVertex& v) { areClear[i] = wallAt(v).Clearness > Clear; });
    ForEachVertex(volume, stages.Next(), [&](std::size_t i, const TetraVertex& v) {
        if (!areClear[i]) return;
        const auto around = search.FindAround(v);
        const auto clear = std::ranges::count_if(around, [&](const TetraVertex* w) { return areClear[w->TableIndex]; });
        areSure[i] = double(clear) >= leastShare * double(around.size());
    });
    std::vector<GVector3> normals(count);
    ForEachVertex(volume, stages.Next(), [&](std::size_t i, const TetraVertex& v) {
        int teacherCount = 0;
        for (const TetraVertex* const w : search.FindAround(v)) {  // v itself comes first
            if (!areSure[w->TableIndex]) continue;
            const Wall wall = wallAt(*w);
            const double fromSide = std::abs(std::abs(wall.HeightOf(v.Position)) - wall.Thickness / 2.0);
            if (w == &v || fromSide < std::max(tolerance * wall.Thickness, mostDeviations * wall.Noise)) {
                normals[i] = wall.OutwardsAt(v.Position);
                return;
            }
            if (++teacherCount == mostTeachers) return;
        }
    });
    return PairUp(volume, normals);
}

}  // namespace kyl::Algo::Reconstruction
