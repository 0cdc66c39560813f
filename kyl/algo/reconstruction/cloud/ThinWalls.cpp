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
#include <unordered_set>

#include "kyl/algo/extraction/Spread_internal.h"
#include "kyl/data/primitive/tetra/GTetrah.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

namespace {

constexpr std::size_t FewestInLayer = 4, MostNeighbours = 13;
constexpr double ClearGap = 3.0;                        // over the thickness of a layer
constexpr double WidestGap = 0.4, NarrowestGap = 1e-3;  // over the distance of the neighbours

// The vertices that share a tetrahedron with v, and v. Leaves no marks, so many threads may ask at once.
std::vector<TetraVertex*> Around(const TetraVertex& v) {
    constexpr std::size_t many = 100;  // the middle of a ball can have thousands
    std::vector<const GTetrah*> tetras{v.Tetrah};
    std::unordered_set<const GTetrah*> known;
    const auto isNew = [&](const GTetrah* t) {
        if (tetras.size() < many) return std::ranges::find(tetras, t) == tetras.end();
        if (known.empty()) known.insert(tetras.begin(), tetras.end());
        return known.insert(t).second;
    };
    std::vector<TetraVertex*> vertices;
    for (std::size_t i = 0; i < tetras.size(); ++i) {
        const GTetrah& t = *tetras[i];
        const unsigned away = GTetrah::GetTriOppositeToVertex(t.FindVertexIndex(&v));
        for (unsigned f = 0; f < 4; ++f)
            if (f != away && t.Neighbor[f] && isNew(t.Neighbor[f])) tetras.push_back(t.Neighbor[f]);
        for (TetraVertex* const w : t.Vertex)
            if (!w->GetAttribInternal()) vertices.push_back(w);
    }
    std::ranges::sort(vertices, {}, &TetraVertex::TableIndex);
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

// What a vertex knows about its side of a wall. Points are given relative to it.
struct Side {
    double Thickness = 0.0;  // of the wall; 0 outside of walls
    double Reach = 0.0;      // as far as this holds
    GVector3 Outwards;
    double Bend = 0.0;  // the height of this side above its tangent plane at distance 1

    double HeightOf(const GVector3& p) const {
        const double height = Dot(p, Outwards);
        return height - Bend * (p.SquareLength() - height * height);
    }
    Side Opposite() const { return {Thickness, Reach, -Outwards, -Bend}; }
};

using Layers = std::array<std::span<const GVector3>, 2>;

GVector3 NormalOf(const Layers& layers) {
    std::array<double, 6> products = {};
    for (const std::span<const GVector3> points : layers) {
        GVector3 sum;
        for (const GVector3& p : points) sum += p;
        for (const GVector3& p : points) {
            const GVector3 d = p - sum / double(points.size());
            const std::array more = {d.x * d.x, d.x * d.y, d.x * d.z, d.y * d.y, d.y * d.z, d.z * d.z};
            for (std::size_t i = 0; i < more.size(); ++i) products[i] += more[i];
        }
    }
    return Extraction::DirectionOfLeastSpread(Extraction::SymmetricMatrixOf(products));
}

// By linear regression of the heights, each layer with a mean of its own.
double BendOf(const Layers& layers, const GVector3& normal) {
    double variance = 0.0, covariance = 0.0;
    for (const std::span<const GVector3> points : layers) {
        double sum = 0.0, heightSum = 0.0;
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
            covariance += d * (Dot(p, normal) - heightSum / double(points.size()));
        }
    }
    return variance > 0.0 ? covariance / variance : 0.0;
}

Side FindSide(const TetraVertex& v) {
    constexpr int rounds = 4;
    std::vector<GVector3> points;
    for (const TetraVertex* const w : Around(v)) points.push_back(w->Position - v.Position);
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
    for (const TetraVertex* const w : Around(v)) {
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
    for (const TetraVertex* const w : Around(v)) {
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

bool AreThereWalls(const GPolyVolum& volume) {
    constexpr std::size_t sampleSize = 5000;
    constexpr std::ptrdiff_t fewest = 50;  // of them; in any cloud some three in a thousand look as if
    const std::size_t step = volume.Vertices.size() / sampleSize + 1;
    std::vector<std::uint8_t> isInWall((volume.Vertices.size() + step - 1) / step);
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, isInWall.size(), 64), [&](std::size_t i) {
        const TetraVertex& v = *volume.Vertices[i * step];
        isInWall[i] = !v.GetAttribInternal() && FindSide(v).Thickness > 0.0;
    });
    return std::ranges::count(isInWall, true) >= fewest;
}

}  // namespace

std::vector<std::pair<TetraVertex*, GVector3>> FindThinWalls(const GPolyVolum& volume, const Thermometer* progress) {
    constexpr int rounds = 4;  // of learning; at a corner, two are enough
    if (!AreThereWalls(volume)) return {};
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
