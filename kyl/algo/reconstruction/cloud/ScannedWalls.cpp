// A scanner sees a wall aslant, and two points on its two sides may have been seen from nearly the same direction. But
// once the normal is known, the directions tell which neighbours lie on which side.
//
// The normal is that of the nearest neighbours in two layers, with a paraboloid on top, and the layers are sought
// again. Where that doesn't fit, as on an edge or in much noise, or where all neighbours lie to one side, as on a rim,
// the Voronoi cell tells the normal.
//
// Noise puts some points behind those of the other side. A surface can't run through them all without crossing itself,
// so a vertex counts to the layer in whose half of the wall it lies.
//
// Where vertices with normals meet others that still have their scanning directions, a surface tears easily. So it is
// the surroundings that decide whether a vertex gets one.
#include "kyl/algo/reconstruction/cloud/ScannedWalls_internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <span>

#include "kyl/algo/reconstruction/cloud/WallLayers_internal.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Reconstruction {

using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

namespace {

constexpr std::size_t FewestInLayer = 3, MostNeighbors = 13;  // for a plane; of a vertex, itself among them

struct Neighbour {
    GVector3 Position;  // from the vertex
    const TetraVertex* Vertex;
};

// The nearest first, which is the vertex itself. Without those beyond a gap: they lie on the other side of a thick
// wall.
std::vector<Neighbour> FindNeighbors(const TetraVertex& v, const std::vector<TetraVertex*>& around) {
    constexpr std::size_t sureOnes = 6;
    constexpr double farthest = 1.8;  // times the distance of the last sure one
    std::vector<Neighbour> neighbours;
    for (const TetraVertex* const w : around) neighbours.push_back({w->Position - v.Position, w});
    const auto squareDistance = [](const Neighbour& n) { return n.Position.SquareLength(); };
    std::ranges::stable_sort(neighbours, {}, squareDistance);
    if (neighbours.size() <= sureOnes) return neighbours;
    const double limit = farthest * farthest * squareDistance(neighbours[sureOnes - 1]);
    const auto end = std::ranges::upper_bound(neighbours, limit, {}, squareDistance);
    neighbours.resize(std::min(std::size_t(end - neighbours.begin()), MostNeighbors));
    return neighbours;
}

constexpr double BendAndNormal = 4.0;  // degrees of freedom that a fit takes

struct FittedLayers {
    std::vector<GVector3> Points;
    Layers Parts;  // of the points. That of the vertex comes second; the first may be empty
    GVector3 Normal;
    double Bend = 0.0;
};

// Starts from a rough normal that points to the side from which the vertex was seen, as that of the result does.
FittedLayers FitLayers(const TetraVertex& v, std::vector<Neighbour> neighbours, const GVector3& normal) {
    constexpr int rounds = 2;  // the layers tell a better normal, and that better layers
    FittedLayers fit{std::vector<GVector3>(neighbours.size()), {}, normal};
    for (int round = 0;; ++round) {
        const auto own = std::ranges::partition(
            neighbours, [&](const Neighbour& n) { return Dot(n.Vertex->GetCompressedNormal(), fit.Normal) < 0.0; });
        std::ranges::transform(neighbours, fit.Points.begin(), &Neighbour::Position);
        const std::span<const GVector3> all = fit.Points;
        fit.Parts = {all.first(all.size() - own.size()), all.last(own.size())};
        if (std::min(fit.Parts[0].size(), own.size()) < FewestInLayer) fit.Parts[0] = {};
        if (round == rounds || double(own.size()) <= BendAndNormal) return fit;
        fit.Normal = NormalOf(fit.Parts);
        if (Dot(fit.Normal, v.GetCompressedNormal()) < 0.0) fit.Normal = -fit.Normal;
        fit.Bend = BendOf(fit.Parts, fit.Normal);
    }
}

struct Place {
    GVector3 Outwards;  // may be null outside of walls
    bool IsInWall = false;
};

// Without a normal, unless it is needed, where all around was seen from nearly one direction: that shows one side only.
Place FindPlace(const TetraVertex& v, bool needsNormal = false) {
    // Over the distance of the neighbours. Thicker walls come out well without help, and rougher ones can't be judged.
    constexpr double thickest = 0.7, roughest = 0.35;
    constexpr double roughestNormal = 0.5, farthestMiddle = 0.35;  // beyond them, the cell tells a better normal
    constexpr double nearlyOne = 0.7;                              // a cosine

    const GVector3 scanner = v.GetCompressedNormal();
    const std::vector<GTetrah*> tetras = TetrasAround(v);
    const std::vector<Neighbour> neighbours = FindNeighbors(v, VerticesOf(tetras));
    assert(neighbours.front().Vertex == &v);
    const auto isSeenAlike = [&](const Neighbour& n) {
        return Dot(n.Vertex->GetCompressedNormal(), scanner) > nearlyOne;
    };
    if (!needsNormal && std::ranges::all_of(neighbours, isSeenAlike)) return {};

    const auto cell = Data::Surface::FindSurface_internal::FindNormalOfCell(v, tetras);
    GVector3 byCell = cell ? cell->Normal : v.AccumulatedNormal.Normalized();
    if (Dot(byCell, scanner) < 0.0) byCell = -byCell;
    const double distance = neighbours[neighbours.size() / 2].Position.Length();
    const FittedLayers fit = FitLayers(v, neighbours, byCell);
    if (double(fit.Parts[1].size()) <= BendAndNormal) return {byCell};

    std::array<double, 2> heights = {};
    double squares = 0.0, count = 0.0;
    GVector3 sum;
    for (std::size_t i = 0; i < 2; ++i) {
        const std::span<const GVector3> points = fit.Parts[i];
        const auto heightOf = [&](const GVector3& p) { return HeightOf(p, fit.Normal, fit.Bend); };
        for (const GVector3& p : points) heights[i] += heightOf(p) / double(points.size());
        for (const GVector3& p : points) {
            squares += std::pow(heightOf(p) - heights[i], 2);
            sum += p;
        }
        count += double(points.size());
    }
    const double roughness = std::sqrt(squares / (count - BendAndNormal));
    const double thickness = fit.Parts[0].empty() ? 0.0 : heights[1] - heights[0];
    const bool isInWall = thickness > 0.0 && thickness < thickest * distance && roughness < roughest * distance;
    if (roughness > roughestNormal * distance || sum.Length() > farthestMiddle * distance * count)
        return {byCell, isInWall};
    const bool isBehind = isInWall && heights[0] + heights[1] > 0.0;
    return {isBehind ? -fit.Normal : fit.Normal, isInWall};
}

}  // namespace

std::vector<std::pair<TetraVertex*, GVector3>> FindScannedWalls(const GPolyVolum& volume,
                                                                const std::function<Thermometer*()>& startGauge,
                                                                Thermometer* onlyForStop) {
    constexpr double leastShare = 0.4;  // of the neighbours in walls
    if (!AreThereWalls(
            volume, [](const TetraVertex& v) { return FindPlace(v).IsInWall; }, onlyForStop))
        return {};
    ProgressStages stages(startGauge(), {2, 1});
    const std::size_t count = volume.Vertices.size();
    std::vector<Place> places(count);
    std::vector<std::atomic<bool>> areBesideWalls(count);  // only these need a second look
    ForEachVertex(volume, stages.Next(), [&](std::size_t i, const TetraVertex& v) {
        places[i] = FindPlace(v);
        if (!places[i].IsInWall) return;
        for (const Neighbour& n : FindNeighbors(v, VerticesAround(v))) areBesideWalls[n.Vertex->TableIndex] = true;
    });
    std::vector<GVector3> normals(count);
    ForEachVertex(volume, stages.Next(), [&](std::size_t i, const TetraVertex& v) {
        if (!areBesideWalls[i]) return;
        const std::vector<Neighbour> neighbours = FindNeighbors(v, VerticesAround(v));
        const auto isInWall = [&](const Neighbour& n) { return places[n.Vertex->TableIndex].IsInWall; };
        const double share = double(std::ranges::count_if(neighbours, isInWall)) / double(neighbours.size());
        if (share < leastShare) return;
        const bool isKnown = !places[i].Outwards.equals(GVector3::NullVector);
        normals[i] = isKnown ? places[i].Outwards : FindPlace(v, true).Outwards;
    });
    return PairUp(volume, normals);
}

}  // namespace kyl::Algo::Reconstruction
