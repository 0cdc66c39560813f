// Half-edge collapses: a vertex goes to one of its neighbours, which stays where it is. The triangles on their edge
// vanish, and the others around the vertex take the neighbour as their corner.
//
// The best neighbour is found by trying each one: a few samples of the old fan are measured against the fan that would
// replace it, and the smallest sum of squared distances wins.
#include <algorithm>
#include <limits>
#include <optional>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::TriangleSearchOctree;

namespace {

// A triangle around the vertex that is to go, which is its corner.
struct Wedge {
    Triangle* Of;
    int Corner;

    MeshVertex* Next() const { return Of->Vertex[NextCorner(Corner)]; }
    MeshVertex* Previous() const { return Of->Vertex[PreviousCorner(Corner)]; }
    bool Has(const MeshVertex* v) const { return Next() == v || Previous() == v; }
    bool StartsFree() const { return !Of->Neighbor[Corner]; }
    bool EndsFree() const { return !Of->Neighbor[PreviousCorner(Corner)]; }
    bool HasMarkedEdge() const { return Of->GetAttribEdge(Corner) || Of->GetAttribEdge(PreviousCorner(Corner)); }
    GVector3 NormalFrom(const GPointDouble& p) const { return Cross(Next()->Position - p, Previous()->Position - p); }
    GVector3 Normal() const { return NormalFrom(Of->Corner(Corner)); }
};
using Fan = std::vector<Wedge>;

// Empty when the links around the vertex are broken.
Fan GatherFan(const Triangle* start, const MeshVertex* v) {
    Fan fan;
    const auto state = Primitive::WalkFan(start, v, [&](Triangle& t, int corner) { fan.push_back({&t, corner}); });
    return state == Primitive::TriangleFanCursor::State::Broken ? Fan() : fan;
}

// ---- The collapse

void RenewTriUsing(const GPolyhedron& mesh, TriangleSearchOctree* search, MeshVertex& v) {
    const std::vector<Triangle*> users = FindUsers(mesh, search, v);
    v.TriUsing = users.empty() ? nullptr : users.front();
}

// ---- The best neighbour

// The vertex first, then the middles of its free edges and of its triangles.
std::vector<GPointDouble> SamplesOf(const Fan& fan, const GPointDouble& centre) {
    constexpr std::size_t MostSamples = 33;  // keeps the work at a crowded vertex from growing with the third power
    std::vector<GPointDouble> samples{centre};
    for (const Wedge& wedge : fan) {
        const GVector3 toNext = wedge.Next()->Position - centre, toPrevious = wedge.Previous()->Position - centre;
        if (wedge.StartsFree()) samples.push_back(centre + 0.5 * toNext);
        if (wedge.EndsFree()) samples.push_back(centre + 0.5 * toPrevious);
        samples.push_back(centre + (1.0 / 3.0) * (toNext + toPrevious));
    }
    samples.resize(std::min(samples.size(), MostSamples));
    return samples;
}

// The link condition: no neighbour of the vertex is joined to the target already, but across the vanishing triangles.
// Nor does the target have a triangle over the far edge of a wedge, as on a tetrahedron.
bool WouldDoubleAnEdge(const Fan& fan, const Wedge& along) {
    const MeshVertex *const lost = along.Of->Vertex[along.Corner], *const target = along.Next();
    const auto isOnlyBesideLost = [&](const MeshVertex* v) {
        return v != lost && std::ranges::any_of(fan, [&](const Wedge& w) { return w.Has(v); }) &&
               std::ranges::none_of(fan, [&](const Wedge& w) { return w.Has(v) && w.Has(target); });
    };
    return std::ranges::any_of(GatherFan(along.Of, target), [&](const Wedge& there) {
        const auto hasSameFarEdge = [&](const Wedge& w) { return w.Has(there.Next()) && w.Has(there.Previous()); };
        return isOnlyBesideLost(there.Next()) || isOnlyBesideLost(there.Previous()) ||
               std::ranges::any_of(fan, hasSameFarEdge);
    });
}

bool WouldSpoilATriangle(const Fan& fan, const MeshVertex* target, bool sparesNormals) {
    constexpr double LeastSquareSine = 1e-20;  // below it, corners are aligned but for rounding
    return std::ranges::any_of(fan, [&](const Wedge& wedge) {
        if (wedge.Has(target)) return false;
        const GVector3 a = wedge.Next()->Position - target->Position, b = wedge.Previous()->Position - target->Position;
        const GVector3 normal = Cross(a, b);
        return normal.SquareLength() <= LeastSquareSine * a.SquareLength() * b.SquareLength() ||
               (sparesNormals && Dot(normal, wedge.Normal()) <= 0.0);
    });
}

// The sum of the squared distances of the samples from the new fan. Empty when one of them is above the maximum, or
// when the sum isn't below the limit.
std::optional<double> DeviationOf(const Fan& fan, const MeshVertex* target, const std::vector<GPointDouble>& samples,
                                  double maximumSquareDistance, double limit) {
    MeshVertex corners[3];
    Triangle replacement(&corners[0], &corners[1], &corners[2]);
    corners[0].Position = target->Position;
    double sum = 0.0;
    for (const GPointDouble& sample : samples) {
        double nearest = NoLimit;
        for (const Wedge& wedge : fan) {
            if (wedge.Has(target)) continue;
            corners[1].Position = wedge.Next()->Position;
            corners[2].Position = wedge.Previous()->Position;
            signed char where = 0;
            GVector3 normal;
            nearest = std::min(nearest, replacement.SquareDistPtTri(sample, where, normal, nearest));
        }
        if (nearest == NoLimit || nearest > maximumSquareDistance) return std::nullopt;
        sum += nearest;
        if (sum >= limit) return std::nullopt;
    }
    return sum;
}

}  // namespace

bool MayCollapse(const Triangle& t, int k) {
    const Fan fan = GatherFan(&t, t.Vertex[k]), other = GatherFan(&t, t.Vertex[NextCorner(k)]);
    if (fan.empty() || other.empty()) return false;
    const bool joinsBorders =
        t.Neighbor[k] && std::ranges::any_of(fan, &Wedge::StartsFree) && std::ranges::any_of(other, &Wedge::StartsFree);
    return !joinsBorders && !WouldDoubleAnEdge(fan, fan.front());
}

int GPolyhedron::CollapseEdge_Private(Triangle* t, int a, int b, int flags, TriangleSearchOctree* search) {
    if (!t || a == b || std::min(a, b) < 0 || std::max(a, b) > 2) return CollapseRefused;
    MeshVertex *const lost = t->Vertex[a], *const kept = t->Vertex[b];
    const Fan fan = GatherFan(t, lost);
    if (fan.empty()) return CollapseBrokenFan;
    if (flags & CollapseSparesContours && std::ranges::any_of(fan, &Wedge::HasMarkedEdge)) return CollapseRefused;
    const auto turnsOver = [&](const Wedge& wedge) {
        return !wedge.Has(kept) && Dot(wedge.Normal(), wedge.NormalFrom(kept->Position)) < 0.0;
    };
    if (flags & CollapseSparesNormals && std::ranges::any_of(fan, turnsOver)) return CollapseSpoilsShape;

    TrackedMesh tracked(*this, search);
    std::vector<Triangle*> triangles;
    for (const Wedge& wedge : fan) triangles.push_back(wedge.Of);
    for (MeshVertex* const v : CollapseFan(tracked, triangles, *lost, *kept, CollapseMarks::OfKeptVertex))
        if (!v->TriUsing) RenewTriUsing(*this, search, *v);
    ResetBoundingBox();

    RenewTriUsing(*this, search, *lost);
    if (lost->TriUsing) return CollapsedButVertexStays;
    for (TriangleSearchOctree* const each : {OptimStruct(Operation::Get, WaitMode::Wait), search})
        if (each) each->RemoveVertex(lost);
    DeleteVertex(lost);
    return Collapsed;
}

int GPolyhedron::CollapseVertexToBestNeighbour_Private(MeshVertex* v, int flags, TriangleSearchOctree* search, void*,
                                                       double maximumSquareDistance) {
    if (!v->TriUsing) UpdateTriUsing();  // without deleting: the caller still holds the vertex
    const Fan fan = GatherFan(v->TriUsing, v);
    if (fan.empty()) return CollapseBrokenFan;
    const bool isOnBorder = std::ranges::any_of(fan, &Wedge::StartsFree);
    if (isOnBorder && !(flags & CollapseAtBorders)) return CollapseOnBorder;
    if (flags & CollapseSparesContours && std::ranges::any_of(fan, &Wedge::HasMarkedEdge)) return CollapseRefused;

    const std::vector<GPointDouble> samples = SamplesOf(fan, v->Position);
    const bool hasSeams = std::ranges::any_of(fan, [](const Wedge& wedge) { return IsSeam(*wedge.Of, wedge.Corner); });
    const Wedge* best = nullptr;
    double least = std::numeric_limits<double>::infinity();
    const auto tryNeighbor = [&](const Wedge& wedge) {
        if (isOnBorder && !wedge.StartsFree()) return;  // a border vertex goes along its border
        if (hasSeams && !SlidesAlongSeams(*wedge.Of, wedge.Corner, NextCorner(wedge.Corner))) return;
        if (WouldSpoilATriangle(fan, wedge.Next(), flags & CollapseSparesNormals)) return;
        const std::optional<double> deviation = DeviationOf(fan, wedge.Next(), samples, maximumSquareDistance, least);
        if (!deviation || WouldDoubleAnEdge(fan, wedge)) return;
        best = &wedge;
        least = *deviation;
    };
    // Each trial looks at the whole fan. Of thousands of neighbours, some all around are as good as the best.
    constexpr std::size_t MostLooks = 250'000;
    const std::size_t step = fan.size() * fan.size() / MostLooks + 1;
    for (std::size_t i = 0; i < fan.size() && least > 0.0; i += step) tryNeighbor(fan[i]);
    if (step > 1 && !best) std::ranges::for_each(fan, tryNeighbor);
    if (!best) return CollapseSpoilsShape;
    return CollapseEdge_Private(best->Of, best->Corner, NextCorner(best->Corner), 0, search);
}

}  // namespace kyl::Data::Surface
