// Helpers for thin walls, where the points of two surfaces lie so close that a mesh might join them. Each side is a
// layer, and both share a normal: the direction in which the points of each layer spread least.
#include "kyl/algo/reconstruction/cloud/WallLayers_internal.h"

#include <algorithm>
#include <cstdint>
#include <unordered_set>

#include "kyl/data/primitive/tetra/GTetrah.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

// Gathers what surrounds a vertex of a tetrahedrization, and measures how the two layers of points
// there lie. A walk over neighbouring tetrahedra yields their corners; NormalOf fits one direction
// to both layers, and BendOf needs that direction to fit their curvature. The functions that go
// over a whole volume pass vertices to callbacks on several threads, so a callback must not write
// to shared data unguarded. A vertex whose GetAttribInternal is set belongs to the enclosing box,
// and is left out of neighbourhoods, samples and visits.
std::vector<GTetrah*> TetrasAround(const TetraVertex& v) {
    constexpr std::size_t many = 100;  // the middle of a ball can have thousands
    std::vector<GTetrah*> tetras{v.Tetrah};
    std::unordered_set<const GTetrah*> known;
    const auto isNew = [&](const GTetrah* t) {
        // A short list is searched directly. From 100 entries on, a set takes over, filled once
        // from the list. Its insert both tests and records, so the caller has to append each
        // tetrahedron for which this returns true.
        if (tetras.size() < many) return std::ranges::find(tetras, t) == tetras.end();
        if (known.empty()) known.insert(tetras.begin(), tetras.end());
        return known.insert(t).second;
    };
    // By index, as push_back may move the list's memory during the walk.
    for (std::size_t i = 0; i < tetras.size(); ++i) {
        const GTetrah& t = *tetras[i];
        // The face opposite v is the only one without v. Crossing just the other three keeps v a
        // corner of every tetrahedron reached, so its index can be looked up in each.
        const unsigned away = GTetrah::GetTriOppositeToVertex(t.FindVertexIndex(&v));
        for (unsigned f = 0; f < 4; ++f)
            if (f != away && t.Neighbor[f] && isNew(t.Neighbor[f])) tetras.push_back(t.Neighbor[f]);
    }
    return tetras;
}

std::vector<TetraVertex*> VerticesOf(const std::vector<GTetrah*>& tetras) {
    std::vector<TetraVertex*> vertices;
    for (const GTetrah* const t : tetras)
        for (TetraVertex* const w : t->Vertex)
            if (!w->GetAttribInternal()) vertices.push_back(w);
    // Neighbouring tetrahedra share corners. Sorting brings the repeats together, as unique needs,
    // and makes the order independent of the walk.
    std::ranges::sort(vertices, {}, &TetraVertex::TableIndex);
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

bool AreThereWalls(std::size_t pointCount, const std::function<bool(std::size_t)>& isInWall, Thermometer* onlyForStop) {
    constexpr std::size_t sampleSize = 1000;  // about: of the points
    constexpr std::ptrdiff_t fewest = 8;      // of the sample; fewer may be strays
    // For 2500 points the step is 3, which gives 834 samples, the last at index 2499.
    const std::size_t step = pointCount / sampleSize + 1;
    // Bytes, since threads write neighbouring entries at once, and the packed bits of a
    // vector<bool> would race.
    std::vector<std::uint8_t> found((pointCount + step - 1) / step);
    TBBHelper::ParallelForEach(
        Indices<std::size_t>(0, found.size(), 16), [&](std::size_t i) { found[i] = isInWall(i * step); }, onlyForStop);
    return std::ranges::count(found, true) >= fewest;
}

bool AreThereWalls(const GPolyVolum& volume, const std::function<bool(const TetraVertex&)>& isInWall,
                   Thermometer* onlyForStop) {
    const auto look = [&](std::size_t i) {
        const TetraVertex& v = *volume.Vertices[std::uint32_t(i)];
        return !v.GetAttribInternal() && isInWall(v);
    };
    return AreThereWalls(volume.Vertices.size(), look, onlyForStop);
}

void ForEachVertex(const GPolyVolum& volume, Thermometer* progress,
                   const std::function<void(std::size_t, const TetraVertex&)>& visit) {
    const auto visitInner = [&](std::size_t i) {
        const TetraVertex& v = *volume.Vertices[std::uint32_t(i)];
        if (!v.GetAttribInternal()) visit(i, v);
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, volume.Vertices.size(), 64), visitInner, progress);
}

std::vector<std::pair<TetraVertex*, GVector3>> PairUp(const GPolyVolum& volume,
                                                      const std::vector<GVector3>& directions) {
    std::vector<std::pair<TetraVertex*, GVector3>> pairs;
    // Directions are looked up by TableIndex, so they need an entry for box vertices too.
    for (TetraVertex* const v : volume.Vertices)
        if (!directions[v->TableIndex].equals(GVector3::NullVector)) pairs.emplace_back(v, directions[v->TableIndex]);
    return pairs;
}

GVector3 NormalOf(const Layers& layers) {
    CovarianceAccumulator sums;
    for (const std::span<const GVector3> points : layers) {
        // Each layer is centred on its own mean, so the gap between layers doesn't count as
        // spread: flat layers at heights 0 and 1 both give offsets of height 0. An empty layer
        // never reaches the division.
        GVector3 sum;
        for (const GVector3& p : points) sum += p;
        for (const GVector3& p : points) sums.AddOffset(p - sum / double(points.size()), 1.0);
    }
    return DirectionOfLeastSpread(SymmetricMatrixOf(sums.SecondMoments));
}

// By linear regression of the heights, each layer with a mean of its own.
double BendOf(const Layers& layers, const GVector3& normal) {
    double variance = 0.0, covariance = 0.0;
    for (const std::span<const GVector3> points : layers) {
        double sum = 0.0, heightSum = 0.0;
        // From the axis through the origin along the normal, by Pythagoras; this needs a normal of
        // length 1.
        const auto squareDistance = [&](const GVector3& p) {
            return p.SquareLength() - Dot(p, normal) * Dot(p, normal);
        };
        for (const GVector3& p : points) {
            sum += squareDistance(p);
            heightSum += Dot(p, normal);
        }
        for (const GVector3& p : points) {
            const double d = squareDistance(p) - sum / double(points.size());
            variance += d * d;
            // Heights 0, 0.5 and 2 at square distances 0, 1 and 4 give a bend of 0.5; raising a
            // whole layer changes nothing.
            covariance += d * (Dot(p, normal) - heightSum / double(points.size()));
        }
    }
    // Without variance, as with one point per layer, no slope can be found, and the layers count
    // as flat.
    return variance > 0.0 ? covariance / variance : 0.0;
}

}  // namespace kyl::Algo::Reconstruction
