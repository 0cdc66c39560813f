// A feature line crosses an edge where the extremality changes its sign. That sign depends on which way the principal
// direction happens to point, but their product doesn't: it is the way in which the curvature grows. So the line passes
// between two vertices whose ways oppose each other, and it is a crest, not a flat, when they lead into the edge.
#include <bit>
#include <cmath>

#include "kyl/algo/extraction/featureline/FeatureLines_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Extraction::FeatureLines {

using Data::Primitive::NextCorner;

namespace {

bool IsCrossed(const MeshVertex& a, const MeshVertex& b, const Curvatures& curvatures, double sign) {
    const VertexCurvatureInfo &atA = curvatures[a.TableIndex], &atB = curvatures[b.TableIndex];
    if (!(sign * atA.Kappa1 > 0.0 && sign * atB.Kappa1 > 0.0)) return false;
    const GVector3 growthA = sign * atA.Cubic1 * atA.Direction1, growthB = sign * atB.Cubic1 * atB.Direction1;
    const GVector3 edge = b.Position - a.Position;
    return Dot(growthA, growthB) <= 0.0 && (Dot(growthA, edge) > 0.0 || Dot(growthB, edge) < 0.0);
}

// A crossing that leads nowhere on either side is no line.
void DropLoneCrossings(const MeshCore& mesh, Crossings& crossings) {
    for (const Triangle* const t : mesh.Triangles) {
        FeatureTriangleInfo& info = crossings[t->TableIndex];
        if (info.CrossingCount != 1) continue;
        const Triangle* const across = t->Neighbor[std::countr_zero(info.Crossed)];
        if (across && crossings[across->TableIndex].CrossingCount < 2) info = {};
    }
}

}  // namespace

Crossings FindFeatureCrossings(const MeshCore& mesh, const Curvatures& curvatures, Kind kind) {
    const double sign = kind == Kind::Ridge ? 1.0 : -1.0;
    Crossings crossings(mesh.Triangles.size());
    // The test is symmetric, so the two triangles of an edge agree without asking each other.
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(crossings), [&](std::size_t i) {
        const Triangle& t = *mesh.Triangles[i];
        for (int edge = 0; edge < 3; ++edge) {
            if (!IsCrossed(*t.Vertex[edge], *t.Vertex[NextCorner(edge)], curvatures, sign)) continue;
            crossings[i].Crossed |= std::uint8_t(1 << edge);
            ++crossings[i].CrossingCount;
        }
    });
    DropLoneCrossings(mesh, crossings);
    return crossings;
}

GPointDouble CrossingPoint(const Triangle& t, int edge, const Curvatures& curvatures) {
    const MeshVertex *a = t.Vertex[edge], *b = t.Vertex[NextCorner(edge)];
    if (b->TableIndex < a->TableIndex) std::swap(a, b);
    const double atA = std::abs(curvatures[a->TableIndex].Cubic1), atB = std::abs(curvatures[b->TableIndex].Cubic1);
    const double share = atA + atB > 0.0 ? atA / (atA + atB) : 0.5;
    return a->Position + share * (b->Position - a->Position);
}

}  // namespace kyl::Algo::Extraction::FeatureLines
