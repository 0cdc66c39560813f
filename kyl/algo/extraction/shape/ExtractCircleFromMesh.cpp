// Any three vertices have a circle, so one only counts when it goes on through a further vertex on each side:
//
//     C - A - V - B - D     V is nearest to the seed; each pair A, B of its neighbours is tried.
#include "kyl/algo/extraction/shape/ExtractCircleFromMesh.h"

#include <algorithm>

#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {
namespace {

using ExitCode = ExtractCircleFromMesh::ExitCode;
using Ring = std::vector<const MeshVertex*>;

// Shares of the radius. D has more room, as its error adds to that of C.
constexpr double RadialShareOfC = 1.0 / 3000.0, RadialShareOfD = 1.0 / 1000.0;
constexpr double LargestSineOffPlane = 0.001;  // of the way from the centre to a vertex

double Distance(const MeshVertex& a, const MeshVertex& b) { return (a.Position - b.Position).Length(); }
// Neither may be more than ten times the other: 1 and 8 are alike, 1 and 12 aren't.
bool AreAlike(double a, double b) { return a <= 10.0 * b && b <= 10.0 * a; }  // as steps along one circle are
bool Contains(const Ring& ring, const MeshVertex* v) { return std::ranges::find(ring, v) != ring.end(); }

// Distance from the rim and tilt off the plane are limited apart. On a radius of 30, C may be off
// by 0.01 and D by 0.03. The normal must have unit length for the dot product to be a sine.
bool LiesOn(const Circle& circle, const MeshVertex& v, double radialShare) {
    return circle.OffRadius(v.Position) <= radialShare * circle.Radius &&
           std::abs(Dot(circle.Normal, (v.Position - circle.Centre).Normalized())) <= LargestSineOffPlane;
}

Ring RingOf(const MeshVertex& v) {
    Ring ring;
    // A vertex that knows no triangle gets an empty ring, so no circle can go on through it.
    if (v.TriUsing) v.TriUsing->VerticesAroundVertex(&v, ring, true);
    return ring;
}

const MeshVertex& NearestCorner(const Triangle& triangle, const GPointDouble& p) {
    const auto square = [&](int i) { return (triangle.Corner(i) - p).SquareLength(); };
    for (const int i : {0, 1}) {
        if (square(i) < square(1 - i) && square(i) < square(2)) return *triangle.Vertex[i];
    }
    return *triangle.Vertex[2];
}

// Takes the circle through V, A and B, then looks for a C around A and a D around B that lie on it
// too. Only a full set of five is offered, with the circle that the first three gave.
void OfferCirclesThrough(const MeshVertex& v, const MeshVertex& a, const MeshVertex& b, BestFivePointCircle& best) {
    const double toA = Distance(v, a), toB = Distance(v, b);
    if (!AreAlike(toA, toB)) return;
    std::optional<Circle> circle = Circle::Through(v.Position, a.Position, b.Position);
    if (!circle) return;

    const Ring aroundA = RingOf(a), aroundB = RingOf(b);
    for (const MeshVertex* const c : aroundA) {
        // C must be a neighbour of A but not of B. As D is sought among the neighbours of B, the
        // two can never be the same vertex.
        if (c == &b || c == &v || Contains(aroundB, c) || !LiesOn(*circle, *c, RadialShareOfC)) continue;
        // C must not be nearer to V than A is, or the path would turn back. With steps of 30
        // degrees on a radius of 1, A is 0.52 from V and C is 1.0.
        if (!AreAlike(Distance(a, *c), toA) || toA > Distance(*c, v)) continue;
        const auto d = std::ranges::find_if(aroundB, [&](const MeshVertex* next) {
            return next != &a && next != &v && LiesOn(*circle, *next, RadialShareOfD) && !Contains(aroundA, next) &&
                   AreAlike(Distance(b, *next), Distance(*next, v)) && toB <= Distance(*next, v);
        });
        // Each C is paired with the first D that fits, not with every one.
        if (d != aroundB.end()) best.Offer({v.Position, a.Position, b.Position, c->Position, (*d)->Position}, *circle);
    }
}

Result<ExtractCircleFromMesh::Output, ExitCode> Run(const ExtractCircleFromMesh::Input& iParam) {
    DebugTool::Dump().Mesh("ExtractCircleFromMesh_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.SeedPoint.IsValid()) return {{}, ExitCode::InvalidSeedPoint};
    const auto foot = Projection::ProjectPointOnMesh::Compute({iParam.Mesh, iParam.SeedPoint}).Output;
    if (!foot.ProjectionTriangle) return {{}, ExitCode::ProjectionFailed};

    // Nearness is measured from the foot on the mesh, not from the seed, which may be well off the
    // surface.
    const MeshVertex& v = NearestCorner(*foot.ProjectionTriangle, foot.ProjectedPoint);
    const Ring ring = RingOf(v);
    // This must come before the search, which starts from the rings of these neighbours.
    if (ring.empty() || !std::ranges::all_of(ring, &MeshVertex::TriUsing)) return {{}, ExitCode::InvalidTopology};

    BestFivePointCircle best;
    for (std::size_t a = 0; a < ring.size(); ++a) {
        // Starting at a + 1 tries each pair once and never a vertex with itself: six neighbours
        // make 15 pairs. All of them share one best, so the result is chosen across the whole
        // ring.
        for (std::size_t b = a + 1; b < ring.size(); ++b) OfferCirclesThrough(v, *ring[a], *ring[b], best);
    }
    return {{best.Get()}, best.Get().IsInitialized() ? ExitCode::Success : ExitCode::CircleNotFound};
}

}  // namespace

Result<ExtractCircleFromMesh::Output, ExitCode> ExtractCircleFromMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.SeedPoint);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
