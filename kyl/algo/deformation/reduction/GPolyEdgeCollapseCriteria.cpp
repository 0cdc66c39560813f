// Whether a collapse is allowed: by the border, edge lengths, turned normals, the link condition, and last, since it
// costs the most, the deviation.
//
// Deviations don't add up over many collapses, because they are measured from the first surface: each triangle answers
// for some points of that, and a collapse must find a triangle near enough for each of them. Borders do the same with
// the points that a free edge has absorbed, which are kept at the vertex where it starts.
#include <algorithm>
#include <bit>
#include <cmath>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/scanner/sensor/ScanningScore.h"

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Scanner::ScanningScoreVertexExtraData;

namespace {

constexpr double LeastSquareCosineOfTurn = 0.5;  // a normal may turn 45 degrees from where it was at first
constexpr double SmallestSquareSine = 1e-20;     // below it a triangle has a normal by rounding only
constexpr std::size_t UsualMostTriangles = 32;   // around an edge

// In four steps to the next power of two. So lists that grow are seldom made anew, and waste little.
std::size_t RoundedUp(std::size_t count) {
    // A count of 37 has 32 as its power of two below, so the step is 8 and the result 40; 100
    // becomes 112. Below 8 the step is 1, and the count stays as it is, even 0.
    const std::size_t step = std::max(std::bit_floor(count) / 4, std::size_t{1});
    return (count + step - 1) / step * step;
}

const ScanningScoreVertexExtraData* ScoresOf(const MeshVertex* v) {
    return static_cast<const ScanningScoreVertexExtraData*>(
        v->ExtraData.GetExtraData(General::GetFactoryTypeId<ScanningScoreVertexExtraData>()));
}

// The corner of a or b in a triangle that has just one of them; else -1.
int MovingCorner(const Triangle& t, const MeshVertex* a, const MeshVertex* b) {
    const int i = t.FindVertexIndex(a), j = t.FindVertexIndex(b);
    // With neither vertex in the triangle j is below zero as well, so a negative result means that
    // the triangle either vanishes with the edge or doesn't change.
    return i < 0 ? j : j < 0 ? i : -1;
}

// Whether no other vertex of the triangles is farther from the position than limitOf(vertex).
template <class Limit>
bool AreWithin(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, const GPointDouble& position,
               Limit limitOf) {
    // Both ends are left out since they end up at the position itself. A vertex shared by two
    // triangles is measured twice, to the same result, and an empty list passes.
    for (const Triangle* const t : around)
        for (const MeshVertex* const v : t->Vertex)
            if (v != a && v != b && (v->Position - position).Length() > limitOf(v)) return false;
    return true;
}

// The cosines of the angles at p0, p1 and p2, in that order. As e3 runs from p2 to p1, only the
// last needs its sign turned. For (0,0), (1,0) and (0,1) they are 0, 0.707 and 0.707.
std::array<double, 3> Cosines(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2) {
    const GVector3 e1 = (p1 - p0).Normalized(), e2 = (p2 - p0).Normalized(), e3 = (p1 - p2).Normalized();
    return {Dot(e1, e2), Dot(e1, e3), -Dot(e2, e3)};
}

// A triangle, one corner of which moves.
struct MovedTriangle {
    const Triangle& Source;
    // P1 and P2 follow the moving corner in the triangle's own order, so that the cross products
    // below keep its orientation.
    const GPointDouble &From, &To, &P1, &P2;

    GVector3 NewNormal() const { return Cross(P1 - To, P2 - To); }

    // A flat triangle has at least one angle near zero, with a cosine near 1, so the largest
    // cosine finds needles as well as triangles with an angle near 180 degrees. One that was flat
    // before is refused only if such an angle shrinks further: with a limit of 0.99, going from
    // 0.995 to 0.996 counts, staying at 0.995 doesn't.
    bool GetsFlat(double maxCosine) const {
        const auto after = Cosines(To, P1, P2);
        if (std::ranges::max(after) <= maxCosine) return false;
        constexpr double SmallestChange = 1e-5;  // less is rounding
        const auto before = Cosines(From, P1, P2);
        for (std::size_t k = 0; k < 3; ++k)
            if (after[k] > maxCosine && after[k] - before[k] > SmallestChange) return true;
        return false;
    }

    // Only the side counts here, not how far the triangle has turned. The frame's third row is the
    // direction that is up; with AlongZ in the first element that is z, and the rows aren't read.
    bool FacesUp(const Matrix3x3& frame) const {
        return frame.m[0][0] == AlongZ ? NewNormal().z >= 0.0 : Dot(NewNormal(), frame.Row(2)) > 0.0;
    }

    // The current normal stops a triangle from turning over in one step, the initial one stops
    // small turns from adding up: after three of 20 degrees the same way the squared cosine is
    // 0.25, below the 0.5 asked for.
    bool KeepsItsNormal() const {
        const ReduceTriangleED* const data = ReduceDataOf(&Source);
        const GVector3 current = data ? data->Normal : Cross(P1 - From, P2 - From);
        GVector3 initial;
        if (data) {
            initial = data->InitialNormal;
        } else {
            Source.GetCompressedNormal(initial, 0);
            if (!initial.IsValid()) initial = current;  // none was ever stored
        }
        const GVector3 normal = NewNormal();
        // The squared length of a cross product is both squared sides times the squared sine, so
        // the first test asks for a sine above 1e-10 whatever the triangle's size. Squaring loses
        // the sign of along, which is why that is tested by itself.
        const double along = Dot(initial, normal), square = normal.SquareLength();
        return square > SmallestSquareSine * (P1 - To).SquareLength() * (P2 - To).SquareLength() &&
               Dot(current, normal) >= 0.0 && along > 0.0 &&
               along * along >= LeastSquareCosineOfTurn * square * initial.SquareLength();
    }
};

}  // namespace

// With a deviation given, success leaves the points that were checked in the AssignedPoints of the
// triangles that took them, while Points stays as it was. Without one, nothing is assigned.
bool CheckCriteriaDeviation(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                            const GPointDouble& iFinalVertexPosition, const Triangle& iTriangleToSuppress,
                            const TriangleList& iConcernedTriangles, bool iAvoidFlatTriangle,
                            bool iAllowToReverseNormal, std::optional<double> iDeviation,
                            std::optional<double> iDeviationOnFreeEdges, std::optional<double> iDeviationOnSharpEdges,
                            std::optional<Unit::Radian> iSharpEdgeAngleValue, std::optional<double> iMaxEdgeLength,
                            const Matrix3x3* iMat2D, double iMaxCosVal) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, iFinalVertexPosition, iTriangleToSuppress, iConcernedTriangles,
              iDeviation, iAvoidFlatTriangle, iAllowToReverseNormal, iDeviationOnFreeEdges, iDeviationOnSharpEdges,
              iSharpEdgeAngleValue, iMaxEdgeLength, iMat2D, iMaxCosVal);
    const MeshVertex *const a = iVertexToSuppress, *const b = iVertexDestination;
    const GPointDouble& position = iFinalVertexPosition;
    const TriangleList& around = iConcernedTriangles;
    // This does more than ask: DetectSharpEdge marks the vertices, and the marks stay even if a
    // check below refuses the collapse.
    const bool isSharp = iDeviation && iDeviationOnSharpEdges && iSharpEdgeAngleValue &&
                         DetectSharpEdge(a, b, around, *iSharpEdgeAngleValue);

    if (!CheckFreeEdgeCompatibility(a, b, iTriangleToSuppress)) return false;
    if (iMaxEdgeLength && !KeepsLengths(a, b, around, position, *iMaxEdgeLength)) return false;
    // A cosine can't be below -1, so a caller passes such a value, say -2, to get the usual limit.
    const double maxCosine = iMaxCosVal >= -1.0 ? iMaxCosVal : UsualMaxCosine;
    if (!CheckNormalCriterion(a, b, position, around, maxCosine, iMat2D, iAvoidFlatTriangle, iAllowToReverseNormal) ||
        !CheckTopologicalErrorCriterion(a, b, around))
        return false;
    if (!iDeviation) return true;
    // The limit is a squared distance. The deviation on sharp edges comes as a length and is
    // squared here, 0.1 giving 0.01; the other two are used as they come.
    const double limit = isSharp ? *iDeviationOnSharpEdges * *iDeviationOnSharpEdges : *iDeviation;
    return CheckDeviationCriterion(a, b, around, iTriangleToSuppress, position, limit,
                                   iDeviationOnFreeEdges.value_or(limit));
}

// Here the edge lengths, scaled by the scores if there are any, take the place of the deviation;
// only borders are still measured. The compatibility check has to come before the one of the
// border, which takes the edge from a to b for a free one.
bool CheckCriteriaCurvature(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                            const GPointDouble& iFinalVertexPosition, const Triangle& iTriangleToSuppress,
                            const TriangleList& iConcernedTriangles, double iMaxEdgeLength,
                            std::optional<double> iDeviationOnFreeEdges, bool iAvoidFlatTriangle) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, iFinalVertexPosition, iTriangleToSuppress, iConcernedTriangles,
              iMaxEdgeLength, iAvoidFlatTriangle);
    const MeshVertex *const a = iVertexToSuppress, *const b = iVertexDestination;
    const GPointDouble& position = iFinalVertexPosition;
    const TriangleList& around = iConcernedTriangles;
    // Without a value the border may only leave its course by the accuracy of the geometry, so
    // just the collapses along a straight stretch pass.
    const double limit = iDeviationOnFreeEdges.value_or(Math::Utility::s_AbsoluteAccuracySquare);
    return CheckFreeEdgeCompatibility(a, b, iTriangleToSuppress) &&
           KeepsLengths(a, b, around, position, iMaxEdgeLength) &&
           CheckNormalCriterion(a, b, position, around, UsualMaxCosine, nullptr, iAvoidFlatTriangle, false) &&
           CheckTopologicalErrorCriterion(a, b, around) &&
           (!a->GetAttribFreeEdge() ||
            CheckDeviationOnFreeEdgeCriterion(a, b, position, around, iTriangleToSuppress, limit));
}

// A vertex on the border may only slide along it: the edge to b must itself be free. Two border
// vertices joined by an inner edge are refused, since merging them would pinch the surface. A
// vertex inside may go anywhere, also onto the border.
bool CheckFreeEdgeCompatibility(const MeshVertex* a, const MeshVertex* b, const Triangle& t) {
    if (!a->GetAttribFreeEdge()) return true;
    const int edge = t.GetEdge(a, b);
    return b->GetAttribFreeEdge() && edge >= 0 && !t.Neighbor[edge];
}

// Each point must find a triangle of the simulated surface within the limit, and is assigned to it
// at once. After a refusal some points are already assigned; the clearing at the start of the next
// check removes them. Both limits are squared distances.
bool CheckDeviationCriterion(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                             const TriangleList& ioConcernedTriangles, const Triangle& iTriangleToSuppress,
                             const GPointDouble& iFinalVertexPosition, double iSquaredDistMax,
                             double iSquaredDistMaxOnFreeEdges) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, ioConcernedTriangles, iFinalVertexPosition, iSquaredDistMax);
    const MeshVertex *const a = iVertexToSuppress, *const b = iVertexDestination;
    const TriangleList& around = ioConcernedTriangles;
    for (const Triangle* const t : around) {
        ReduceTriangleED* const data = ReduceDataOf(t);
        if (!data) continue;
        data->AssignedPoints.clear();
        data->AssignedPoints.reserve(RoundedUp(data->Points.size() + 2));
    }

    // The simulated triangles point to this vertex and live in the memory below, so both are
    // declared before the surface and outlast it.
    const MeshVertex moved(iFinalVertexPosition);
    // With more triangles than this has room for, the resource goes on with blocks from the heap,
    // so the number limits nothing.
    std::byte room[UsualMostTriangles * sizeof(SimulatedTriangle)];  // the allocator is slow at blocks of this size
    std::pmr::monotonic_buffer_resource memory(room, sizeof room);
    const SimulatedSurface surface = SimulateSurfaceAfterCollapse(a, b, around, &moved, &memory);
    const auto isNear = [&](const GPointDouble& p) {
        return FindAndCheckMinimalDeviationOfPoint(surface, p, iSquaredDistMax);
    };
    // If a moves onto b, the place of b stays a corner of the surface and needs no test. If both
    // move, for instance to the middle, both old places must be near.
    if (!isNear(a->Position) || (moved.Position != b->Position && !isNear(b->Position))) return false;
    // A triangle that hangs by a corner takes the one across the edge along.
    for (const Triangle* const t : around) {
        const int edge = t->GetEdge(a, b);
        const MeshVertex* const across = edge < 0 ? nullptr : t->Vertex[PreviousCorner(edge)];
        const ReduceVertexED* const data = across ? ReduceDataOf(across) : nullptr;
        if (data && data->Triangles.size() == 1 && !isNear(across->Position)) return false;
    }
    if (a->GetAttribFreeEdge() && !CheckDeviationOnFreeEdgeCriterion(a, b, moved.Position, around, iTriangleToSuppress,
                                                                     iSquaredDistMaxOnFreeEdges))
        return false;
    // The triangles that vanish are asked too: they aren't in the simulated surface, so their
    // points must go to those that remain.
    return std::ranges::all_of(around, [&](const Triangle* t) {
        const ReduceTriangleED* const data = ReduceDataOf(t);
        return !data || std::ranges::all_of(data->Points, isNear);
    });
}

// The collapse replaces the border's two edges at a by one, from the position to the other
// neighbour. The old corner and all points absorbed by those two edges must be near it.
bool CheckDeviationOnFreeEdgeCriterion(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position,
                                       const TriangleList& around, const Triangle& t, double squareLimit) {
    const MeshVertex* const other = FindOtherFreeEdgeNeighbor(a, b, around);
    if (!other) return true;
    const auto isNear = [&](const GPointDouble& p) {
        return Math::Distance::SquareDistPtLine3D(p, position, other->Position) <= squareLimit;
    };
    const auto areAbsorbedNear = [&](const MeshVertex* v) {
        const ReduceVertexED* const data = ReduceDataOf(v);
        return !data || std::ranges::all_of(data->AbsorbedPoints, isNear);
    };
    // Points are kept where a free edge starts. If the border runs from a to b, the edges in
    // question start at the other neighbour and at a; if it runs from b to a, they start at b and
    // at a.
    const MeshVertex* const before = HasDirectedEdge(t, a, b) ? other : b;
    return isNear(a->Position) && areAbsorbedNear(a) && before->GetAttribSelect() && areAbsorbedNear(before);
}

// A score of 51 gives 0.2 and one of 255 gives 1. A vertex without scores gets 1 as well, so it
// shortens no edge limit.
double FlatnessOf(const MeshVertex* v) {
    const ScanningScoreVertexExtraData* const scores = ScoresOf(v);
    return scores ? scores->GetScore(3) / 255.0 : 1.0;
}

// Each edge is limited by the less flat of its ends: with 0.2 at b, 1 at the far vertex and a
// maximum of 10, it may be 2 long. A vertex less flat than b isn't merged into it, or detail would
// go first.
bool CheckCurvatureCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                             const GPointDouble& position, double maxEdgeLength) {
    if (!ScoresOf(a)) return true;
    const double atB = FlatnessOf(b);
    const auto limitOf = [&](const MeshVertex* v) { return std::min(atB, FlatnessOf(v)) * maxEdgeLength; };
    return FlatnessOf(a) >= atB && AreWithin(a, b, around, position, limitOf);
}

bool CheckEdgesSizeCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                             const GPointDouble& position, double maxEdgeLength) {
    return AreWithin(a, b, around, position, [=](const MeshVertex*) { return maxEdgeLength; });
}

// With a frame only the facing is tested, and allowReversedNormals has no effect. The test for
// flat triangles applies either way.
bool CheckNormalCriterion(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position,
                          const TriangleList& around, double maxCosine, const Matrix3x3* frame, bool avoidFlat,
                          bool allowReversedNormals) {
    return std::ranges::all_of(around, [&](const Triangle* t) {
        const int k = MovingCorner(*t, a, b);
        if (k < 0) return true;
        const MovedTriangle moved{*t, t->Corner(k), position, t->Corner(NextCorner(k)), t->Corner(PreviousCorner(k))};
        if (avoidFlat && moved.GetsFlat(maxCosine)) return false;
        return frame ? moved.FacesUp(*frame) : allowReversedNormals || moved.KeepsItsNormal();
    });
}

// The link condition: no edge may get more than two triangles. The far end of each edge at the kept vertex is listed
// once for each triangle that the edge would have, so none may appear three times.
bool CheckTopologicalErrorCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around) {
    std::vector<const MeshVertex*> ends;
    ends.reserve(2 * around.size() + 2);
    for (const Triangle* const t : around) {
        const int k = MovingCorner(*t, a, b);
        if (k < 0) continue;
        ends.push_back(t->Vertex[NextCorner(k)]);
        ends.push_back(t->Vertex[PreviousCorner(k)]);
    }
    std::ranges::sort(ends);
    // Sorting by address puts equal vertices side by side, so a third one shows as equal to the
    // entry two places before. A vertex joined to both ends without a triangle between them
    // appears up to four times.
    for (std::size_t i = 2; i < ends.size(); ++i)
        if (ends[i] == ends[i - 2]) return false;
    return true;
}

bool KeepsLengths(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, const GPointDouble& position,
                  double maxEdgeLength) {
    // The scores of a alone decide which check is used; b and the others may lack theirs.
    const auto check = ScoresOf(a) ? CheckCurvatureCriterion : CheckEdgesSizeCriterion;
    return check(a, b, around, position, maxEdgeLength);
}

bool DetectSharpEdge(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, Unit::Radian angle) {
    const auto leavesSharply = [angle](const Triangle* t, const MeshVertex* v) {
        const int k = t->FindVertexIndex(v);
        // The edge k starts at v, so an inner edge is seen from the triangle in which it leaves v.
        // Free edges have no second normal to compare and are passed over.
        return k >= 0 && t->Neighbor[k] && IsSharpEdge(t, t->Neighbor[k], angle);
    };
    if (std::ranges::none_of(around, [&](const Triangle* t) { return leavesSharply(t, a) || leavesSharply(t, b); }))
        return false;
    // Both ends are marked, even if the sharp edge touches only one of them.
    for (const MeshVertex* const v : {a, b})
        if (ReduceVertexED* const data = ReduceDataOf(v); data && v->GetAttribSelect()) data->OnSharpEdge = true;
    return true;
}

bool IsSharpEdge(const Triangle* t1, const Triangle* t2, Unit::Radian angle) {
    const auto normalOf = [](const Triangle* t) {
        const ReduceTriangleED* const data = ReduceDataOf(t);
        return (data ? data->Normal : t->GetNormal(0)).Normalized();
    };
    // The angle is 0 between coplanar triangles and a right angle at a cube's edge. Rounding can
    // take the product slightly beyond 1, where acos gives NaN and the comparison would fail
    // silently, hence the clamp.
    return std::acos(std::clamp(Dot(normalOf(t1), normalOf(t2)), -1.0, 1.0)) > angle.Value;
}

}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse
