// One pass over the triangles. The valences are counted once, and each flip moves one edge from two vertices to two
// others.
#include <numbers>
#include <vector>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Trigo.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation::RemeshInternal {
namespace {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Input = RemeshFlipEdge::Input;
using ExitCode = RemeshFlipEdge::ExitCode;
using Data::Surface::Details::CrossingSearch;
using Valences = std::vector<int>;  // the number of edges at each vertex

constexpr int IdealValence = 6;        // of equilateral triangles in a plane
constexpr int IdealBorderValence = 4;  // the same along a straight border

// The triangles (c, d, a) and (d, c, b). A flip makes (a, c, b) and (a, b, d) of them.
struct Quad {
    MeshVertex *a, *b, *c, *d;
};

// The edge that starts at the corner, and the one that ends there if no other triangle counts it.
int EdgesCountedAt(const Triangle& t, int corner) { return t.Neighbor[PreviousCorner(corner)] ? 1 : 2; }

Valences CountValences(const Mesh& mesh) {
    Valences valences(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) valences[t->Vertex[k]->TableIndex] += EdgesCountedAt(*t, k);
    return valences;
}

bool EvensValences(const Quad& q, const Valences& valences) {
    const auto gain = [&](const MeshVertex* v, int change) {
        const int excess = valences[v->TableIndex] - (v->GetAttribFreeEdge() ? IdealBorderValence : IdealValence);
        return excess * excess - (excess + change) * (excess + change);
    };
    return gain(q.a, 1) + gain(q.b, 1) + gain(q.c, -1) + gain(q.d, -1) > 0;
}

// Also when the walk around a meets fewer edges than a has: then it is pinched, and b may lie on another fan.
bool MayBeJoined(const Quad& q, const Triangle& atA, const Valences& valences) {
    int edges = 0;
    bool isJoined = false;
    WalkFan(&atA, q.a, [&](const Triangle& t, int corner) {
        edges += EdgesCountedAt(t, corner);
        isJoined |= t.FindVertexIndex(q.b) >= 0;
    });
    return isJoined || edges != valences[q.a->TableIndex];
}

bool IsDelaunay(const Quad& q) {
    const auto angleAt = [&q](const MeshVertex* v) {
        return Math::Trigo::FastACos(
            Dot((q.c->Position - v->Position).Normalized(), (q.d->Position - v->Position).Normalized()));
    };
    return !(angleAt(q.a) + angleAt(q.b) > std::numbers::pi);
}

GVector3 NormalOf(const MeshVertex* u, const MeshVertex* v, const MeshVertex* w) {
    return Cross(v->Position - u->Position, w->Position - u->Position);
}

bool KeepsOrientation(const Quad& q) {
    for (const GVector3& before : {NormalOf(q.c, q.d, q.a), NormalOf(q.c, q.b, q.d)})
        for (const GVector3& after : {NormalOf(q.a, q.c, q.b), NormalOf(q.a, q.b, q.d)})
            if (Dot(before, after) < 0.0) return false;
    return true;
}

// Whether a new triangle would have two sharp edges. Beside the rim of a bore it would lie on the face around that,
// back to back with its triangles.
bool CutsSharpCorner(const Quad& q) {
    const auto isCorner = [&q](MeshVertex* v) {
        return SharpLinksOf(v).contains(q.a) && SharpLinksOf(v).contains(q.b);
    };
    return isCorner(q.c) || isCorner(q.d);
}

// The same where no edge counts as sharp: whether a new triangle would lie back to back with one beside it.
bool MakesFold(const Quad& q, const Triangle& atA, int k, const Triangle& atB, int back) {
    constexpr double Folded = -0.9;  // a cosine: 154 degrees, as in smoothing
    const auto isFolded = [](const GVector3& normal, const Triangle* beside) {
        if (!beside) return false;
        const GVector3 other = beside->GetNormal(0);
        return Dot(normal, other) < Folded * normal.Length() * other.Length();
    };
    const GVector3 atC = NormalOf(q.a, q.c, q.b), atD = NormalOf(q.a, q.b, q.d);
    return isFolded(atC, atA.Neighbor[PreviousCorner(k)]) || isFolded(atC, atB.Neighbor[NextCorner(back)]) ||
           isFolded(atD, atA.Neighbor[NextCorner(k)]) || isFolded(atD, atB.Neighbor[PreviousCorner(back)]);
}

ExitCode FlipEdges(const Input& iParam, CrossingSearch& crossings, Mesh& mesh, Valences& valences, Thermometer* gauge) {
    std::vector<bool> isDone(mesh.GetTriangleCount());
    const auto isAvailable = [&](const Triangle* t) {
        return t && !isDone[t->TableIndex] && (!iParam.UseSelection || t->IsSelected());
    };
    const auto staysClear = [&](Triangle& t, int k, Triangle& n, int back) {
        if (!crossings.Has(&t) && !crossings.Has(&n)) return true;
        const std::vector<Triangle*> both{&t, &n};
        const Data::Surface::Details::TrialEdit trial(both);
        Data::Surface::TurnCorners(t, k, n, back);
        return crossings.Accept(both);
    };
    General::ThermProgress progress(gauge, mesh.GetTriangleCount());
    for (Triangle* const t : mesh.GetTriangles()) {
        progress.Progress(1, ProgressMode::Increment);
        if (!isAvailable(t)) continue;
        isDone[t->TableIndex] = true;
        for (int k = 0; k < 3; ++k) {
            Triangle* const n = t->Neighbor[k];
            MeshVertex *const c = t->Vertex[k], *const d = t->Vertex[NextCorner(k)];
            if (!isAvailable(n)) continue;
            const int back = n->GetEdge(c, d);
            if (back < 0) return ExitCode::NoCommonEdge;

            const Quad q{t->Vertex[PreviousCorner(k)], n->Vertex[PreviousCorner(back)], c, d};
            if (!EvensValences(q, valences) || (iParam.UseSharpEdges && SharpLinksOf(c).contains(d)) || IsDelaunay(q) ||
                MayBeJoined(q, *t, valences) || !KeepsOrientation(q) || MakesFold(q, *t, k, *n, back) ||
                (iParam.UseSharpEdges && CutsSharpCorner(q)) || !staysClear(*t, k, *n, back))
                continue;
            if (!mesh.Convert().FlipEdge(*t, k, *n, back)) return ExitCode::NoCommonEdge;
            for (const MeshVertex* const v : {q.a, q.b}) ++valences[v->TableIndex];
            for (const MeshVertex* const v : {q.c, q.d}) --valences[v->TableIndex];
            isDone[n->TableIndex] = true;
            break;
        }
    }
    return ExitCode::Success;
}

ExitCode Run(const Input& iParam, Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    CrossingSearch crossings(mesh.Convert(), FindNarrow(mesh));
    return FlipEdges(iParam, crossings, mesh);
}

}  // namespace

ExitCode FlipEdges(const Input& iParam, CrossingSearch& crossings, Mesh& mesh) {
    DebugTool::Dump().Mesh("RemeshFlipEdge_Mesh", mesh);

    const Data::Surface::MeshEdit edit(mesh.Convert());
    ProgressStages stages(iParam.Thermo, {0.1, 0.9});
    stages.Next();
    Valences valences = CountValences(mesh);
    const ExitCode code = FlipEdges(iParam, crossings, mesh, valences, stages.Next());
    if (code == ExitCode::Success) DebugTool::Dump().Mesh("RemeshFlipEdge_Mesh", mesh);
    return code;
}

ExitCode RemeshFlipEdge::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation::RemeshInternal
