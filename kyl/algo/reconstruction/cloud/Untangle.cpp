// Each edge of a tangled triangle is tried: it is flipped when the two new triangles wouldn't be tangled.
//
// Folds count like crossings. On a flat wall the two lie in one plane, where it is up to rounding whether they cut.
#include "kyl/algo/reconstruction/cloud/Untangle_internal.h"

#include <algorithm>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/SubMesh.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

using Triangles = std::vector<Triangle*>;

// The cosine between normals, for a wedge of 15 degrees. Blunter ones may be edges, and refusing those of 60 degrees
// leaves one noisy point in thirty beyond the deviation.
constexpr double SharpestFold = -0.966;

Triangles WithRing(const Triangles& triangles) {
    Triangles all = triangles;
    for (Triangle* const t : triangles)
        for (const MeshVertex* const v : t->Vertex) t->TriangleAroundVertex(v, all);
    return all;
}

bool AreFolded(const Triangle& t, const Triangle* neighbour) {
    return neighbour && Dot(t.GetNormal(1), neighbour->GetNormal(1)) < SharpestFold;
}

bool CutsAnother(const Triangle* t, Triangles near) {
    std::erase(near, t);
    return !Data::Surface::CheckTriangleInsertion(near, *t);
}

bool HaveEdge(const Triangles& triangles, const MeshVertex* a, const MeshVertex* b) {
    return std::ranges::any_of(
        triangles, [&](const Triangle* t) { return t->FindVertexIndex(a) >= 0 && t->FindVertexIndex(b) >= 0; });
}

// Only when both new triangles have an area, lie on no neighbour and cut nothing.
void FlipIfSound(MeshCore& mesh, Triangle& t, int edge) {
    Triangle* const other = t.Neighbor[edge];
    const int back = other ? other->FindVertexIndex(t.Vertex[NextCorner(edge)]) : -1;
    if (back < 0) return;
    MeshVertex *const a = t.Vertex[edge], *const b = t.Vertex[NextCorner(edge)];
    MeshVertex *const left = t.Vertex[PreviousCorner(edge)], *const right = other->Vertex[PreviousCorner(back)];
    Triangles near = WithRing({&t, other});
    if (HaveEdge(near, left, right)) return;
    std::erase_if(near, [&](const Triangle* n) { return n == &t || n == other; });
    const double leastArea = 1e-3 * (t.GetArea() + other->GetArea());
    const LooseTriangle atA(left, a, right), atB(right, b, left);
    const auto isSound = [&](const Triangle& made, const Triangle* first, const Triangle* second) {
        return made.GetArea() > leastArea && !AreFolded(made, first) && !AreFolded(made, second) &&
               Data::Surface::CheckTriangleInsertion(near, made);
    };
    if (!AreFolded(atA, &atB) && isSound(atA, t.Neighbor[PreviousCorner(edge)], other->Neighbor[NextCorner(back)]) &&
        isSound(atB, t.Neighbor[NextCorner(edge)], other->Neighbor[PreviousCorner(back)]))
        mesh.FlipEdge(t, edge);
}

}  // namespace

bool IsFolded(const Triangle* t) {
    return std::ranges::any_of(t->Neighbor, [t](const Triangle* n) { return AreFolded(*t, n); });
}

void Untangle(MeshCore& mesh, const Triangles& patch) {
    const Triangles near = WithRing(patch);
    const auto isTangled = [&](const Triangle* t) { return IsFolded(t) || CutsAnother(t, near); };
    if (std::ranges::none_of(patch, isTangled)) return;
    for (Triangle* const t : near)
        for (int edge = 0; edge < 3 && isTangled(t); ++edge) FlipIfSound(mesh, *t, edge);
}

}  // namespace kyl::Algo::Reconstruction::Details
