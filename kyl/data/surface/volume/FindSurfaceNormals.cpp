// The normal of a vertex, from its Voronoi cell, whose corners are the centres of the spheres around the vertex.
//
// The normal that a vertex gathers while points are inserted depends on their order. On a sharp edge it is often that
// of one side, and the other side, at a right angle to it, is never taken: the surface ends there, and goes on as
// another piece that may face the other way.
//
// Where a surface is well sampled, the cell is long, and its far corners, the poles, lie along the normal. On an edge
// they fan out between the normals of both sides, so the middle of the smallest cone around them suits both. Noise
// makes cells short, and at the border of a sheet the poles span half a circle: then the gathered normal stays.
#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "kyl/data/surface/volume/FindSurface_internal.h"

namespace kyl::Data::Surface::FindSurface_internal {

namespace {

constexpr double LongCell = 25.0;  // the squared radius of a far sphere over that of the smallest
// Cosines between the axis of a cone and its side.
constexpr double WidestCone = 0.5;  // the corner of a cube has 0.577
constexpr double SharpCone = 0.9;   // a wider one belongs to an edge of 50 degrees or more

bool TouchesEnclosingBox(const GTetrah& t) {
    return std::ranges::any_of(t.Vertex, [](const TetraVertex* v) { return v->GetAttribInternal(); });
}

struct Cone {
    GVector3 axis;
    double cosine;
};

// Roughly the smallest: its axis moves towards the direction that is farthest from it, by ever smaller steps.
Cone Enclose(std::span<const GVector3> directions) {
    constexpr int steps = 11;  // of a mean that turns to the farthest direction each time
    GVector3 sum = directions.front();
    const auto farthest = [&] {
        return std::ranges::min(directions, {}, [&](const GVector3& d) { return Dot(d, sum); });
    };
    for (int i = 0; i < steps; ++i) sum += farthest();
    sum.Normalize();
    return {sum, Dot(farthest(), sum)};
}

}  // namespace

std::optional<CellNormal> FindNormalOfCell(const TetraVertex& v, const std::vector<GTetrah*>& tetras) {
    if (tetras.empty()) return {};
    const auto [smallest, largest] = std::ranges::minmax(tetras, {}, &GTetrah::SquareRadius);
    // Among few points, the enclosing box cuts cells short that would have no end.
    if (!(largest->SquareRadius > LongCell * smallest->SquareRadius) && !TouchesEnclosingBox(*largest)) return {};

    const double far = std::min(0.25 * largest->SquareRadius, LongCell * smallest->SquareRadius);
    std::array<GVector3, 64> poles;  // more would tell nothing new
    std::size_t count = 0;
    poles[count++] = (largest->Centre - v.Position).Normalized();
    for (const GTetrah* const t : tetras) {
        if (t->SquareRadius < far || t == largest || count == poles.size()) continue;
        const GVector3 toCentre = t->Centre - v.Position;
        const double along = Dot(toCentre, poles[0]);
        const bool isOnOtherSide = along < 0.0 && along * along > 0.25 * t->SquareRadius;  // beyond 120 degrees
        if (!isOnOtherSide) poles[count++] = toCentre / std::sqrt(t->SquareRadius);
    }
    const Cone cone = Enclose({poles.data(), count});
    if (!(cone.cosine >= WidestCone)) return {};
    return CellNormal{cone.axis, cone.cosine < SharpCone, smallest};
}

void TakeNormalFromCell(TetraVertex* v) {
    BlocInfoExtrSfr1& block = Block(v);
    if (block.IsCellKnown) return;
    block.IsCellKnown = true;
    const std::optional<CellNormal> cell = FindNormalOfCell(*v, *GetTetrasAroundVertex(v));
    if (!cell) return;
    // On the rim of a wall that was scanned from both sides, the cell would lead around to the other one.
    const auto facesAway = [&](const TetraVertex* w) {
        return w->IsScanningDirectionSet() && Dot(w->GetCompressedNormal(), v->GetCompressedNormal()) < -0.5;
    };
    if (v->IsScanningDirectionSet() && std::ranges::any_of(cell->Smallest->Vertex, facesAway)) return;
    v->AccumulatedNormal = Dot(cell->Normal, v->AccumulatedNormal) < 0.0 ? -cell->Normal : cell->Normal;
    block.IsOnSharpEdge = cell->IsOnSharpEdge;
}

}  // namespace kyl::Data::Surface::FindSurface_internal
