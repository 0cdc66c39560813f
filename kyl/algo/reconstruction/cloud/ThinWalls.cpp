// Around each vertex, the nearest neighbours are sorted by their heights over the surface. The widest gap between two
// heights parts them into the layers of a wall if it is several times as wide as what is left on either side of it.
// Noise spreads heights evenly, and a random sample of ten hardly ever has such a gap.
//
// The layers must lie exactly across the normal, and they may be bent. So the normal is that of both layers together,
// once they are known, with a paraboloid on top, and the gap is sought again.
//
// All the same, a few vertices anywhere find one, and would tear the surface there. So neighbours must agree: in a wall
// thin enough, more than half of the vertices find it.
//
// Vertices at the rim of a wall have few neighbours on one side. They learn from the others which layer is theirs.
#include "kyl/algo/reconstruction/cloud/ThinWalls_internal.h"

#include <algorithm>
#include <array>
#include <span>

#include "kyl/algo/reconstruction/cloud/WallLayers_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

namespace {

constexpr std::size_t FewestInLayer = 4, MostNeighbours = 13;
constexpr double ClearGap = 3.0;                        // over the thickness of a layer
constexpr double WidestGap = 0.4, NarrowestGap = 1e-3;  // over the distance of the neighbours

// What a vertex knows about its side of a wall. Points are given relative to it.
struct Side {
    double Thickness = 0.0;  // of the wall; 0 outside of walls
    double Reach = 0.0;      // as far as this holds
    GVector3 Outwards;
    double Bend = 0.0;  // the height of this side above its tangent plane at distance 1

    double HeightOf(const GVector3& p) const { return Reconstruction::HeightOf(p, Outwards, Bend); }
    Side Opposite() const { return {Thickness, Reach, -Outwards, -Bend}; }
};

Side FindSide(const TetraVertex& v) {
    constexpr int rounds = 4;
    std::vector<GVector3> points;
    for (const TetraVertex* const w : VerticesAround(v)) points.push_back(w->Position - v.Position);
    std::ranges::stable_sort(points, {}, &GVector3::SquareLength);
    points.resize(std::min(points.size(), MostNeighbours));
    if (points.size() < 2 * FewestInLayer) return {};
    const double distance = points[points.size() / 2].Length();

    Side side{.Thickness = 0.0, .Reach = 2.0 * distance, .Outwards = {}, .Bend = 0.0};
    std::size_t lowerCount = 0;
    double spread = 0.0;
    const auto heightOf = [&](std::size_t i) { return side.HeightOf(points[i]); };
    for (int round = 0; round < rounds; ++round) {
        const std::span<const GVector3> all = points;
        const Layers layers = {all.first(lowerCount), all.subspan(lowerCount)};
        side.Outwards = NormalOf(layers);
        side.Bend = lowerCount == 0 ? 0.0 : BendOf(layers, side.Outwards);
        std::ranges::stable_sort(points, {}, [&](const GVector3& p) { return side.HeightOf(p); });
        side.Thickness = 0.0;
        for (std::size_t i = FewestInLayer; i + FewestInLayer <= points.size(); ++i) {
            const double gap = heightOf(i) - heightOf(i - 1);
            if (!(gap > side.Thickness)) continue;
            side.Thickness = gap;
            lowerCount = i;
        }
        if (side.Thickness == 0.0) return {};
        spread = std::max(heightOf(lowerCount - 1) - heightOf(0), heightOf(points.size() - 1) - heightOf(lowerCount));
    }
    if (!(side.Thickness > ClearGap * spread) || !(side.Thickness > NarrowestGap * distance) ||
        !(side.Thickness < WidestGap * distance))
        return {};
    return heightOf(lowerCount) > 0.0 ? side.Opposite() : side;  // the vertex itself has the height 0
}

// Whether enough of the vertices around are in a wall, too.
bool IsConfirmed(const TetraVertex& v, const std::vector<Side>& sides) {
    constexpr double leastShare = 0.3;
    const double reach = sides[v.TableIndex].Reach;
    int near = 0, inWall = 0;
    for (const TetraVertex* const w : VerticesAround(v)) {
        if (w == &v || (w->Position - v.Position).SquareLength() > reach * reach) continue;
        ++near;
        inWall += sides[w->TableIndex].Thickness > 0.0;
    }
    return inWall >= leastShare * near;
}

// For a vertex that can't tell by itself: as its nearest neighbour that can.
Side LearnSide(const TetraVertex& v, const std::vector<Side>& sides) {
    constexpr double tolerance = 0.35;  // of the thickness
    Side learnt;
    double nearest = 0.0;
    for (const TetraVertex* const w : VerticesAround(v)) {
        const Side& side = sides[w->TableIndex];
        const GVector3 p = v.Position - w->Position;
        const double squareDistance = p.SquareLength();
        if (side.Thickness == 0.0 || squareDistance > side.Reach * side.Reach) continue;
        if (learnt.Thickness != 0.0 && squareDistance >= nearest) continue;
        const double height = side.HeightOf(p) / side.Thickness;
        const bool isOpposite = height < -0.5;
        if (std::abs(isOpposite ? height + 1.0 : height) > tolerance) continue;
        learnt = isOpposite ? side.Opposite() : side;
        nearest = squareDistance;
    }
    return learnt;
}

}  // namespace

std::vector<std::pair<TetraVertex*, GVector3>> FindThinWalls(const GPolyVolum& volume, const Thermometer* progress) {
    constexpr int rounds = 4;  // of learning; at a corner, two are enough
    if (!AreThereWalls(volume, [](const TetraVertex& v) { return FindSide(v).Thickness > 0.0; })) return {};
    std::vector<Side> sides(volume.Vertices.size());
    const auto update = [&](const auto& find) {  // all at once, from what they are now
        std::vector<Side> found(sides.size());
        TBBHelper::ParallelForEach(Indices(sides), [&](std::size_t i) {
            ThrowIfStopped(progress);
            const TetraVertex& v = *volume.Vertices[i];
            if (!v.GetAttribInternal()) found[i] = find(v, sides[i]);
        });
        sides = std::move(found);
    };
    update([](const TetraVertex& v, const Side&) { return FindSide(v); });
    update([&](const TetraVertex& v, const Side& side) {
        return side.Thickness > 0.0 && IsConfirmed(v, sides) ? side : Side();
    });
    for (int i = 0; i < rounds; ++i)
        update(
            [&](const TetraVertex& v, const Side& side) { return side.Thickness > 0.0 ? side : LearnSide(v, sides); });

    std::vector<std::pair<TetraVertex*, GVector3>> directions;
    for (std::size_t i = 0; i < sides.size(); ++i)
        if (sides[i].Thickness > 0.0) directions.emplace_back(volume.Vertices[i], sides[i].Outwards);
    return directions;
}

}  // namespace kyl::Algo::Reconstruction
