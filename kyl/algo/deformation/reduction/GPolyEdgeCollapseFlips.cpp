// Lawson's flipping, with the aspect ratio in place of the circle test.
// Every flip lowers the sum of the aspect ratios of all triangles, so flipping on from flip to flip comes to an end.
#include <algorithm>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/primitive/JoinedVertices_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;

namespace {

// The edge of t1 across which t2 lies, linked back and oriented alike; else -1.
int SharedEdge(const Triangle& t1, const Triangle& t2) {
    // Triangles oriented alike run along their common edge in opposite directions, so the edge
    // must start at different vertices in the two.
    for (int k = 0; k < 3; ++k)
        if (t1.Neighbor[k] == &t2 && EdgeBack(t1, k) >= 0 && t2.Vertex[EdgeBack(t1, k)] != t1.Vertex[k]) return k;
    return -1;
}

// Each flip of a chain may turn a triangle a little. So it is held to where it faced at first, as in collapses.
bool FacesAsAtFirst(const SimulatedTriangle& t, const GVector3& normal) {
    constexpr double LeastSquareCosine = 0.5;  // 45 degrees
    if (!t.SourceData) return true;
    const GVector3& first = t.SourceData->InitialNormal;
    const double along = Dot(first, normal);
    return along >= 0.0 && along * along >= LeastSquareCosine * first.SquareLength() * normal.SquareLength();
}

// With a frame, both new triangles just have to face up. Without one, each must agree with both
// old normals, as well as with its own first one.
bool KeepsOrientation(const Triangle& t1, const Triangle& t2, const SimulatedSurface& flipped, const Matrix3x3* frame) {
    return std::ranges::all_of(flipped.Triangles, [&](const SimulatedTriangle& t) {
        const GVector3 normal(t.Corner(0), t.Corner(1), t.Corner(2), false);
        if (frame) return (frame->m[0][0] == AlongZ ? normal.z : Dot(normal, frame->Row(2))) > 0.0;
        return Dot(normal, t1.GetNormal(0)) >= 0.0 && Dot(normal, t2.GetNormal(0)) >= 0.0 && FacesAsAtFirst(t, normal);
    });
}

}  // namespace

// The result tells about the first flip only; whether others followed makes no difference to it.
bool EdgeCollapseFlipEdgeForReduce(Triangle& ioTriangle1, Triangle& ioTriangle2, bool iCallRecursively,
                                   const Matrix3x3* iMat2D, const FlipCriterion& iFlipCriterion,
                                   double iFlipCriterionParam) {
    KYL_TRACE(ioTriangle1, ioTriangle2, iCallRecursively, iFlipCriterionParam);
    // Depth first, but not on the call stack: a fan of thousands of triangles unravels in one chain of flips.
    std::vector<std::pair<Triangle*, int>> edgesToTry;
    const auto flip = [&](Triangle& t1, Triangle& t2) {
        if (!IsFlipAcceptable(t1, t2, iMat2D, iFlipCriterion, iFlipCriterionParam) || !t1.Owner->FlipEdge(t1, t2))
            return false;
        // Pushed in reverse, so that edge 0 of t1 is tried first, then edge 0 of t2. The flipped
        // edge itself is among them, but is refused as flipping it back wouldn't lower the sum.
        for (int k = 2; k >= 0 && iCallRecursively; --k) edgesToTry.insert(edgesToTry.end(), {{&t2, k}, {&t1, k}});
        return true;
    };
    if (!flip(ioTriangle1, ioTriangle2)) return false;
    while (!edgesToTry.empty()) {
        const auto [t, edge] = edgesToTry.back();
        edgesToTry.pop_back();
        // The neighbour is looked up only now, because flips made since the entry was pushed may
        // have changed what lies across that edge.
        if (t->Neighbor[edge]) flip(*t, *t->Neighbor[edge]);
    }
    return true;
}

bool IsFlipAcceptable(Triangle& t1, Triangle& t2, const Matrix3x3* frame, const FlipCriterion& criterion,
                      double param) {
    const int e1 = SharedEdge(t1, t2);
    if (e1 < 0) return false;
    const int e2 = EdgeBack(t1, e1);
    if (t1.GetAttribEdge(e1) || t2.GetAttribEdge(e2)) return false;
    // If the same triangle lies across both outer edges at one end, the flip would lay a new
    // triangle onto it. Two free edges at an end compare equal too, as null, and also prevent the
    // flip.
    if (t1.Neighbor[NextCorner(e1)] == t2.Neighbor[PreviousCorner(e2)] ||
        t1.Neighbor[PreviousCorner(e1)] == t2.Neighbor[NextCorner(e2)])
        return false;

    const MeshVertex *const r = t1.Vertex[PreviousCorner(e1)], *const s = t2.Vertex[PreviousCorner(e2)];
    const double before = TriangleAspectRatio(t1, frame) + TriangleAspectRatio(t2, frame);
    // These are the triangles that SimulateFlip builds. In a rhombus with half diagonals 2 and 1,
    // the long diagonal gives 16 + 16 and the short one 1.5625 + 1.5625, so the long one is
    // flipped.
    const double after = TriangleAspectRatio(t1.Corner(e1), s->Position, r->Position, frame) +
                         TriangleAspectRatio(t2.Corner(e2), r->Position, s->Position, frame);
    // Equal sums must not pass: both diagonals of a square give 8, and flipping would go back and
    // forth without end. The new edge joins r and s, so they mustn't share one already.
    if (!(after < before) || !IsSound(t1) || !IsSound(t2) ||
        FindCommonEdge(t1, r, t2, s) != Data::Primitive::Joined::No)
        return false;
    if (Data::Surface::IsSeam(t1, e1)) return false;
    const SimulatedSurface flipped = SimulateFlip(t1, t2);
    // The criterion comes last because it may change data when it accepts, as
    // FlipDeviationCriterion does with the points.
    return KeepsOrientation(t1, t2, flipped, frame) && (!criterion || criterion(t1, t2, flipped, param));
}

// The first triangle keeps p and stands for t1, the second keeps q and stands for t2. Without a
// shared edge the surface is empty.
SimulatedSurface SimulateFlip(const Triangle& t1, const Triangle& t2) {
    SimulatedSurface flipped;
    const int e1 = SharedEdge(t1, t2);
    if (e1 < 0) return flipped;
    const MeshVertex *const p = t1.Vertex[e1], *const q = t1.Vertex[NextCorner(e1)];
    const MeshVertex *const r = t1.Vertex[PreviousCorner(e1)], *const s = t2.Vertex[PreviousCorner(EdgeBack(t1, e1))];
    flipped.Triangles = {{t1, {p, s, r}}, {t2, {q, r, s}}};
    return flipped;
}

// The points of both triangles are pooled, so one may change over to the other. A refusal leaves
// Points as it was.
bool FlipDeviationCriterion(Triangle& t1, Triangle& t2, const SimulatedSurface& flipped, double squareLimit) {
    ReduceTriangleED* const both[] = {ReduceDataOf(&t1), ReduceDataOf(&t2)};
    if (!both[0] || !both[1]) return false;
    for (ReduceTriangleED* const data : both) data->AssignedPoints.clear();
    for (const ReduceTriangleED* const data : both)
        for (const GPointDouble& p : data->Points)
            if (!FindAndCheckMinimalDeviationOfPoint(flipped, p, squareLimit)) return false;

    // The points only tell that the old surface is near the new one. The centres test the other
    // direction, which matters where there are few points or none.
    for (const SimulatedTriangle& t : flipped.Triangles) {
        const GPointDouble centre = (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0;
        signed char where = 0;
        GVector3 normal;
        if (t1.SquareDistPtTri(centre, where, normal, NoLimit) > squareLimit &&
            t2.SquareDistPtTri(centre, where, normal, NoLimit) > squareLimit)
            return false;
    }
    // From here on each triangle answers for the points that came nearest to it.
    for (ReduceTriangleED* const data : both) data->Points.swap(data->AssignedPoints);
    return true;
}

// All edges are measured, also the four outer ones that the flip doesn't change, so one that is
// already too long prevents it. With 0.2 and 1 at its ends and a maximum of 10, an edge may be 2
// long.
bool FlipCurvatureCriterion(Triangle&, Triangle&, const SimulatedSurface& flipped, double maxEdgeLength) {
    for (const SimulatedTriangle& t : flipped.Triangles) {
        for (std::size_t k = 0; k < 3; ++k) {
            const MeshVertex *const v = t.Vertex[k], *const w = t.Vertex[(k + 1) % 3];
            if ((v->Position - w->Position).Length() > std::min(FlatnessOf(v), FlatnessOf(w)) * maxEdgeLength)
                return false;
        }
    }
    return true;
}

}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse
