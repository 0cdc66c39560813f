// A cost only orders the collapses; whether one is done is up to the criteria. The usual one is the change of volume,
// as in Lindstrom and Turk's memoryless simplification: the signed tetrahedra between the new position and the
// triangles around. Collapses along a border cost more than all others, the straightest least.
#include <algorithm>
#include <cmath>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Util1.h"

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Distance::SquareDistPtLine3D;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

constexpr double CostOfBorders = 4294967295.0;  // they wait until the inside is done

ReduceVertexED* DataIfSelected(const MeshVertex* v) { return v->GetAttribSelect() ? ReduceDataOf(v) : nullptr; }

double BorderCost(const MeshVertex* a, const MeshVertex* b, const TriangleList& around) {
    const MeshVertex* const other = FindOtherFreeEdgeNeighbor(a, b, around);
    if (!other) return Refused;
    return CostOfBorders - Dot((a->Position - other->Position).Normalized(), (b->Position - a->Position).Normalized());
}

double MeanAspectRatio(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                       const GPointDouble& position, const Matrix3x3* frame) {
    double sum = 0.0;
    for (const Triangle* const t : around) {
        const auto corner = [&](int k) { return t->Vertex[k] == a || t->Vertex[k] == b ? position : t->Corner(k); };
        if (!Holds(t, a) || !Holds(t, b)) sum += TriangleAspectRatio(corner(0), corner(1), corner(2), frame);
    }
    return around.empty() ? Refused : sum / double(around.size());
}

// Between a position and the triangles that haven't got a vertex, which may be null.
double VolumeTo(const GPointDouble& position, const TriangleList& triangles, const MeshVertex* without) {
    double sum = 0.0;
    for (const Triangle* const t : triangles)
        if (!Holds(t, without)) sum += General::Util1::VolumeTetra(t->Corner(0), t->Corner(1), t->Corner(2), position);
    return sum;
}

// The same for the triangles around a vertex. All have it as a corner, so the sum of their normals tells; and those
// that reach to the position have no volume. That counts where thousands of triangles would be asked for each of their
// edges.
double VolumeTo(const GPointDouble& position, const MeshVertex& centre, const ReduceVertexED& data) {
    return Dot(data.NormalSum, centre.Position - position) / 6.0;
}

GPointDouble InPlane(const GPointDouble& p, const Matrix3x3& frame) {
    if (frame.m[0][0] == AlongZ) return {p.x, p.y, 0.0};
    return {Dot(frame.Row(0), GVector3(p)), Dot(frame.Row(1), GVector3(p)), 0.0};
}

double AspectRatio(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2, bool isReversed) {
    const double length = std::max({(p1 - p0).SquareLength(), (p2 - p1).SquareLength(), (p0 - p2).SquareLength()});
    if (isReversed) return length / (s_AbsoluteAccuracySquare / 1000.0);
    const double height =
        std::min({SquareDistPtLine3D(p0, p1, p2), SquareDistPtLine3D(p1, p2, p0), SquareDistPtLine3D(p2, p0, p1)});
    return length / std::max(height, s_AbsoluteAccuracySquare);
}

}  // namespace

double EdgeCollapseEstimation(MeshVertex* ioVertexToSuppress, MeshVertex* ioVertexDestination,
                              const TriangleList& iConcernedTriangles, bool isAllowedToMoveVertex,
                              int iCriteriaEvaluation, int isFromReduce, const Matrix3x3* iMat2D) {
    KYL_TRACE(ioVertexToSuppress, ioVertexDestination, iConcernedTriangles, isAllowedToMoveVertex, iCriteriaEvaluation,
              isFromReduce, iMat2D);
    const MeshVertex *const a = ioVertexToSuppress, *const b = ioVertexDestination;
    ReduceVertexED* const ofA = isFromReduce ? DataIfSelected(a) : nullptr;
    if (isFromReduce && !ofA) return Refused;
    const TriangleList& around = ofA ? ofA->Triangles : iConcernedTriangles;
    if (a != b && a->GetAttribFreeEdge() && b->GetAttribFreeEdge()) return BorderCost(a, b, around);

    const GPointDouble position = isAllowedToMoveVertex ? (a->Position + b->Position) * 0.5 : b->Position;
    if (iCriteriaEvaluation == MeanShape) return MeanAspectRatio(a, b, around, position, iMat2D);
    if (iCriteriaEvaluation == SweptVolume && !isAllowedToMoveVertex) {
        const bool isSumEnough = ofA && around.size() > LargeFan;
        return std::abs(isSumEnough ? VolumeTo(position, *a, *ofA) : VolumeTo(position, around, b));
    }

    ReduceVertexED* const ofB = isFromReduce ? DataIfSelected(b) : nullptr;
    if (iCriteriaEvaluation == SweptVolume)
        return std::abs(VolumeTo(position, around, nullptr) + (ofB ? VolumeTo(position, ofB->Triangles, a) : 0.0));
    if (iCriteriaEvaluation != NormalChange || !ofB) return Refused;
    ofA->NormalSum.Normalize();
    ofB->NormalSum.Normalize();
    return std::max(1.0 - Dot(ofA->NormalSum, ofB->NormalSum), 0.0);
}

double TriangleAspectRatio(const Triangle& iTriangle, const Matrix3x3* iMat2D) {
    KYL_TRACE(iTriangle, iMat2D);
    return TriangleAspectRatio(iTriangle.Corner(0), iTriangle.Corner(1), iTriangle.Corner(2), iMat2D);
}

double TriangleAspectRatio(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2,
                           const Matrix3x3* frame) {
    if (!frame) return AspectRatio(p0, p1, p2, false);
    const GPointDouble q0 = InPlane(p0, *frame), q1 = InPlane(p1, *frame), q2 = InPlane(p2, *frame);
    return AspectRatio(q0, q1, q2, Cross(q1 - q0, q2 - q0).z <= 0.0);
}

// (a + b) / 2 + ((e . nb) nb - (e . na) na) / 4, with e = b - a and the normals na and nb at its ends. That is twice as
// far from the edge as the middle of a PN triangle's cubic edge: the triangles around then cut through the curved
// surface, instead of all lying inside it.
GPointDouble EdgeCollapseNewPosition(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                                     const TriangleList& iConcernedTriangles) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, iConcernedTriangles);
    GVector3 atA, atB;
    for (const Triangle* const t : iConcernedTriangles) {
        const GVector3 normal = t->GetNormal(0);
        if (Holds(t, iVertexToSuppress)) atA += normal;
        if (Holds(t, iVertexDestination)) atB += normal;
    }
    return EdgeCollapseNewPosition(iVertexToSuppress->Position, iVertexDestination->Position, atA, atB);
}

GPointDouble EdgeCollapseNewPosition(const GPointDouble& a, const GPointDouble& b, GVector3 atA, GVector3 atB) {
    constexpr double SmallestArea = 1e-5;  // to the square of the edge: below it, what is around has no direction
    const GVector3 edge = b - a;
    const double least = SmallestArea * edge.SquareLength();
    if (atA.Normalize() < least || atB.Normalize() < least) return b;
    return (a + b) * 0.5 + (Dot(edge, atB) * atB - Dot(edge, atA) * atA) * 0.25;
}

SimulatedSurface SimulateSurfaceAfterCollapse(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                                              const MeshVertex* newVertex, std::pmr::memory_resource* memory) {
    SimulatedSurface surface(memory);
    surface.Triangles.reserve(around.size());
    bool isFan = true;
    for (const Triangle* const t : around) {
        const int i = t->FindVertexIndex(a), j = t->FindVertexIndex(b), k = std::max({i, j, 0});
        if (i >= 0 && j >= 0) continue;
        const bool moves = i >= 0 || j >= 0;
        isFan &= moves;
        surface.Triangles.emplace_back(
            *t, SimulatedTriangle::Corners{moves ? newVertex : t->Vertex[k], t->Vertex[NextCorner(k)],
                                           t->Vertex[PreviousCorner(k)]});
    }
    if (isFan) surface.SortIntoSectors();
    return surface;
}

bool FindAndCheckMinimalDeviationOfPoint(const SimulatedSurface& surface, const GPointDouble& p, double squareLimit) {
    const SimulatedTriangle* const nearest = surface.FindNearest(p, squareLimit);
    if (!nearest) return false;
    if (nearest->SourceData) nearest->SourceData->AssignedPoints.push_back(p);
    return true;
}

}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse
