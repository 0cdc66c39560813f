// The search for the cavity of a Bowyer-Watson insertion, depth first, in a projection along the frame's axis.
//
// A triangle must go when its far corner lies in the circle through the new vertex and an edge that the new vertex
// would be joined to. Behind a triangle that goes, its two other sides are such edges, each with its own circle. Behind
// one that stays, the same circle may still reach a triangle farther off.
//
// All images are taken relative to the new vertex: it is the origin, and large coordinates cost no precision. On which
// side of a line a point lies is decided exactly, so the region is star-shaped around the new vertex.
#include "kyl/data/surface/insertion/iS3_VoroAnalyser_internal.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Surface {

using Math::Algebra::Cross;
using Math::Algebra::Dot;
using Math::Algebra::Point2D;
using Math::Utility::s_AbsoluteAccuracySquare;
using Math::Utility::Predicates::Orient;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::VDoublet;
using Primitive::VSommet;

namespace {

constexpr Point2D Origin{};  // the new vertex
constexpr unsigned Stays = 0, Goes = 1;

// A far corner that lies on the circle is not in it, whichever way the last bits of its distance were rounded.
constexpr double WithinCircle = 1.0 - 1e-13;

// Steep triangles get no sphere when the new vertex lies this near to the edge, as a part of the squared radius.
constexpr double FlattestSphere = 1e-8;

bool IsSamePlace(const Point2D& a, const Point2D& b) { return a.x == b.x && a.y == b.y; }

// Whether the line from the new vertex to p cuts the segment between its ends.
bool SeesThrough(const Point2D& p, const Point2D& a, const Point2D& b) {
    const int sideA = Orient(Origin, p, a), sideB = Orient(Origin, p, b);
    return sideA * sideB < 0 && Orient(a, b, Origin) * Orient(a, b, p) < 0;
}

// Whether the circle of a triangle that stays reaches through the side from "corner" to its far corner p, to triangles
// farther off. A side that starts on the circle, at an end of its edge, enters it when it heads towards the centre. Any
// other side does when the foot of the perpendicular from the centre lies on it, nearer than the radius.
bool Reaches(const Point2D& centre, double squareRadius, const Point2D& p, const Point2D& corner, const Point2D& end) {
    const auto side = p - corner, toCentre = centre - corner;
    const double along = Dot(side, toCentre), length = side.SquareLength();
    if (IsSamePlace(corner, end)) return along > 0.0;
    if (!(along > 0.0 && along < length)) return false;
    const double across = Cross(side, toCentre);
    return across * across < squareRadius * length;
}

}  // namespace

iS3_VoroAnalyser::iS3_VoroAnalyser(const Collection::TableSimpleOf<MeshVertex>* keep, MeshVertex& newVertex,
                                   const Matrix3x3& frame, const GVector3* direction, double minimumCosine,
                                   int withSphere, const MeshCore& mesh, Triangle* start, ContourAttribMode mode)
    : m_Keep(keep),
      m_NewVertex(newVertex),
      m_NewPoint(newVertex.Position, &frame, false),
      m_Frame(frame),
      m_Direction(direction),
      m_MinimumCosine(minimumCosine),
      m_WithSphere(withSphere),
      m_Mesh(mesh),
      m_Start(start),
      m_Mode(mode) {}

// ---- Images ----

GPointDouble iS3_VoroAnalyser::Slide(const MeshVertex& v, const GPointDouble& onPlane, const GVector3& axis) {
    GVector3 scanning;
    GPointDouble slid;
    if (v.ScanningDirectionGet(scanning) != 0) return v.Position;
    return Math::Projection::ProjPtPlane(slid, onPlane, axis, v.Position, scanning) ? v.Position : slid;
}

GPointDouble* iS3_VoroAnalyser::Get2DFromVertex(GPointDouble* out, const MeshVertex* v) const {
    if (out && v) *out = GPointDouble(Slide(*v, m_NewVertex.Position, m_Frame.Row(2)), &m_Frame, false);
    return out;
}

Point2D iS3_VoroAnalyser::Image(const MeshVertex& v) const {
    const GVector3 fromNew = Slide(v, m_NewVertex.Position, m_Frame.Row(2)) - m_NewVertex.Position;
    return {Dot(m_Frame.Row(0), fromNew), Dot(m_Frame.Row(1), fromNew)};
}

Point2D iS3_VoroAnalyser::Image(const MeshVertex& v, const GPointDouble* known) const {
    return known ? Point2D{known->x - m_NewPoint.x, known->y - m_NewPoint.y} : Image(v);
}

// ---- The circle and the sphere ----

iS3_VoroAnalyser::Ball iS3_VoroAnalyser::SetUpBall(const Triangle& t, const Side& first, bool byOrientation) {
    Ball ball;
    if (byOrientation) return ball;
    GPointDouble centre;
    Math::Extraction::Circle3Points2D(centre, ball.squareRadius, {}, {first.pa.x, first.pa.y, 0.0},
                                      {first.pb.x, first.pb.y, 0.0});
    ball.centre = {centre.x, centre.y};
    if (!m_WithSphere) return ball;

    const double height = Math::Distance::SquareDistPtInfLine2D(
        {}, {first.pa.x, first.pa.y, 0.0},
        GVector3(first.pb.x - first.pa.x, first.pb.y - first.pa.y, 0.0).Normalized());
    const double flatness = ball.squareRadius == 0.0 ? 1.0 : height / ball.squareRadius;
    if (height <= s_AbsoluteAccuracySquare || flatness <= FlattestSphere) return ball;

    const GPointDouble &p = m_NewVertex.Position, &p0 = first.a->Position, &p1 = first.b->Position;
    Math::Extraction::Circle3Points3D(ball.sphereCenter, ball.sphereSquareRadius, p, p0, p1);
    // The steeper the fold at the edge, the larger the sphere: its radius grows from 1 to 2 times as the cosine between
    // the old triangle and the new one falls from 0.2 to 0. Beyond a right angle it is centred on the new vertex.
    const double cosine = Dot(t.GetNormal(1), Cross(p0 - p, p1 - p).Normalized());
    if (cosine <= 0.0) {
        ball.sphereSquareRadius *= 4.0;
        ball.sphereCenter = p;
        ball.aroundNewVertex = true;
    } else if (cosine <= 0.2) {
        const double growth = 2.0 - cosine / 0.2;
        ball.sphereSquareRadius *= growth * growth;
    }
    return ball;
}

// ---- Which triangles go ----

bool iS3_VoroAnalyser::IsKept(const MeshVertex* v) const { return m_Keep && m_Keep->IsPresent(v); }

bool iS3_VoroAnalyser::IsInConflict(const MeshVertex& c, const Point2D& pc, const Side& crossed, const Ball& ball,
                                    bool byOrientation) const {
    if (byOrientation) return Orient(Origin, pc, crossed.pb) > 0 && Orient(Origin, pc, crossed.pa) < 0;
    const bool inCircle = (pc - ball.centre).SquareLength() < WithinCircle * ball.squareRadius;
    if (ball.sphereSquareRadius == 0.0) return inCircle;
    const bool inSphere = (c.Position - ball.sphereCenter).SquareLength() < WithinCircle * ball.sphereSquareRadius;
    return inSphere && (inCircle || !ball.aroundNewVertex);
}

bool iS3_VoroAnalyser::MustStay(const MeshVertex& c, const Point2D& pc, const Side& first, const Ball& ball) const {
    if (ball.sphereSquareRadius != 0.0) {
        const GPointDouble far(pc.x, pc.y, 0.0);
        for (const Point2D& end : {first.pa, first.pb}) {
            if (Orient(Origin, pc, end) == 0) return true;
            if (Math::Distance::SquareDistPtLine2D({end.x, end.y, 0.0}, {}, far) < s_AbsoluteAccuracySquare)
                return true;
        }
    }
    GVector3 scanning;
    if (c.ScanningDirectionGet(scanning) != 0) return false;
    const GVector3 toC = c.Position - m_NewVertex.Position;
    return Dot(Cross(toC, first.b->Position - m_NewVertex.Position), scanning) <= 0.0 ||
           Dot(Cross(first.a->Position - m_NewVertex.Position, toC), scanning) <= 0.0;
}

// ---- The walk ----

// Takes back the records from "start" on when they make no region behind the crossed edge.
bool iS3_VoroAnalyser::IsUsable(Records& out, std::size_t start, const Side& crossed) {
    const auto begin = out.begin() + std::ptrdiff_t(start);
    const auto has = [&](unsigned kind) {
        return std::any_of(begin, out.end(), [kind](const VSommet& record) { return record.Kind == kind; });
    };
    // A triangle that stays is only part of the region when something behind it goes.
    bool isUsable = has(Goes);
    if (isUsable && has(Stays)) {
        VDoublet region;
        region.Records.assign(begin, out.end());
        isUsable = region.IsDuplicateEdge(crossed.a, crossed.b) == 0;
    }
    if (!isUsable) out.resize(start);
    return isUsable;
}

iS3_VoroAnalyser::Passage iS3_VoroAnalyser::PassageInto(Triangle& t, int edge) const {
    const bool isMarked = t.GetAttribEdge(edge) != 0, isInternal = (t.Flags & Triangle::InternalFlag) != 0;
    if (m_Mode == ContourAttribMode::MarkedEdges && (isMarked || isInternal)) return Passage::Closed;
    if (m_Mode == ContourAttribMode::InternalFlags && isInternal) return Passage::Closed;
    if (!m_Direction) return Passage::Open;
    if (m_Mode == ContourAttribMode::InternalFlags && isMarked) return Passage::OnlyByOrientation;
    const bool facesDirection = Dot(t.GetNormal(m_MinimumCosine != 0.0), *m_Direction) >= m_MinimumCosine;
    return facesDirection ? Passage::Open : Passage::OnlyByOrientation;
}

Triangle* iS3_VoroAnalyser::Walk(int depth, Triangle* t, const Side& first, const Side& crossed, const Ball* given,
                                 bool byOrientation, Records& out) {
    if (!t) return nullptr;
    // The triangle of the new vertex itself is never behind an edge.
    const int k = t->FindVertexIndex(crossed.b);
    if (k < 0 || t->Vertex[NextCorner(k)] != crossed.a || t == m_Start) return t;

    const Passage passage = PassageInto(*t, k);
    if (passage == Passage::Closed || (passage == Passage::OnlyByOrientation && !byOrientation)) return t;
    if (passage == Passage::OnlyByOrientation) depth = 0;

    MeshVertex* const c = t->Vertex[PreviousCorner(k)];
    if (c == &m_NewVertex) return t;
    const Entered at{t, c, Image(*c), t->Neighbor[NextCorner(k)], t->Neighbor[PreviousCorner(k)]};
    if (!byOrientation && !SeesThrough(at.pc, crossed.pa, crossed.pb)) return t;

    const Ball ball = given ? *given : SetUpBall(*t, first, byOrientation);
    const bool nextToStart = m_Start && (at.beyondA == m_Start || at.beyondB == m_Start);
    // No region reaches across one. Most triangles end the walk by themselves, and it costs more than all else here.
    const auto isBehindSeam = [&] { return !byOrientation && IsSeam(*t, k); };
    if (!IsKept(c) && IsInConflict(*c, at.pc, crossed, ball, byOrientation) && !nextToStart &&
        !MustStay(*c, at.pc, first, ball))
        return isBehindSeam() ? t : GoOnBehind(depth, at, first, crossed, out);

    if (depth < 1 || ball.squareRadius < 0.0) return t;
    const bool reachesA = Reaches(ball.centre, ball.squareRadius, at.pc, crossed.pa, first.pa);
    const bool reachesB = Reaches(ball.centre, ball.squareRadius, at.pc, crossed.pb, first.pb);
    if ((!reachesA && !reachesB) || isBehindSeam()) return t;
    return ReachPast(depth, at, first, crossed, ball, reachesA, reachesB, out);
}

// Its two far sides become edges that the new vertex would be joined to, each with its own circle.
Triangle* iS3_VoroAnalyser::GoOnBehind(int depth, const Entered& at, const Side& first, const Side& crossed,
                                       Records& out) {
    const auto& [t, c, pc, beyondA, beyondB] = at;
    if (depth < 1) {
        out.push_back({c, Goes, t, beyondB});
        return beyondA;
    }
    const std::size_t start = out.size();
    Triangle* const end =
        Walk(depth - 1, beyondA, {first.a, c, first.pa, pc}, {crossed.a, c, crossed.pa, pc}, nullptr, false, out);
    const std::size_t own = out.size();
    out.push_back({c, Goes, t, nullptr});
    Triangle* const outer =
        Walk(depth - 1, beyondB, {c, first.b, pc, first.pb}, {c, crossed.b, pc, crossed.pb}, nullptr, false, out);
    out[own].OuterTriangle = outer;
    return IsUsable(out, start, crossed) ? end : t;
}

Triangle* iS3_VoroAnalyser::ReachPast(int depth, const Entered& at, const Side& first, const Side& crossed,
                                      const Ball& ball, bool reachesA, bool reachesB, Records& out) {
    const auto& [t, c, pc, beyondA, beyondB] = at;
    const std::size_t start = out.size();
    Triangle* end = beyondA;
    if (reachesA) end = Walk(depth - 1, beyondA, first, {crossed.a, c, crossed.pa, pc}, &ball, false, out);
    const std::size_t own = out.size();
    out.push_back({c, Stays, t, beyondB});
    if (reachesB) {
        Triangle* const outer = Walk(depth - 1, beyondB, first, {c, crossed.b, pc, crossed.pb}, &ball, false, out);
        out[own].OuterTriangle = outer;
    }
    // The walks on both sides of c may have met behind it, and would enclose it.
    const bool haveMet = own > start && own + 1 < out.size() && out[own + 1].Kind == Goes &&
                         out[own - 1].Kind == Goes && out[own - 1].OuterTriangle == out[own].OuterTriangle;
    if (haveMet && !KeepNearerSide(out, start, own, beyondB)) end = beyondA;
    return IsUsable(out, start, crossed) ? end : t;
}

// Of the records before and behind c's own, keeps those with the vertex that is nearer to the new one. Tells whether
// these are the ones before it.
bool iS3_VoroAnalyser::KeepNearerSide(Records& out, std::size_t start, std::size_t own, Triangle* beyondB) const {
    assert(start < own && own + 1 < out.size());
    const auto nearest = [&](std::size_t from, std::size_t to) {
        double best = std::numeric_limits<double>::infinity();
        for (std::size_t i = from; i < to; ++i)
            if (out[i].Kind == Goes)
                best = std::min(best, (out[i].Vertex->Position - m_NewVertex.Position).SquareLength());
        return best;
    };
    if (nearest(start, own) < nearest(own + 1, out.size())) {
        out.resize(own + 1);
        out[own].OuterTriangle = beyondB;
        return true;
    }
    out.erase(out.begin() + std::ptrdiff_t(start), out.begin() + std::ptrdiff_t(own));
    return false;
}

VDoublet iS3_VoroAnalyser::AnaVoro(int depth, Triangle* t, MeshVertex* e0, MeshVertex* e1, const GPointDouble* p0,
                                   const GPointDouble* p1, MeshVertex* a, MeshVertex* b, const GPointDouble* pa,
                                   const GPointDouble* pb, const GPointDouble* circleCenter, double circleSquareRadius,
                                   const GPointDouble* sphereCenter, double sphereSquareRadius, int byOrientation) {
    VDoublet region;
    if (!t || !e0 || !e1) return region;
    const Side first{e0, e1, Image(*e0, p0), Image(*e1, p1)};
    const Side crossed{a ? a : e0, b ? b : e1, a ? Image(*a, pa) : first.pa, b ? Image(*b, pb) : first.pb};
    Ball ball;
    if (circleCenter) {
        ball.centre = {circleCenter->x - m_NewPoint.x, circleCenter->y - m_NewPoint.y};
        ball.squareRadius = circleSquareRadius;
        if (sphereCenter) {
            ball.sphereCenter = *sphereCenter;
            ball.sphereSquareRadius = sphereSquareRadius;
            ball.aroundNewVertex = (*sphereCenter - m_NewVertex.Position).SquareLength() == 0.0;
        }
    }
    Records records;
    region.OuterTriangle = Walk(depth, t, first, crossed, circleCenter ? &ball : nullptr, byOrientation != 0, records);
    region.Records.assign(records.begin(), records.end());
    return region;
}

VDoublet iS3_VoroAnalyser::AnaVoro(int depth, Triangle* t, MeshVertex* e0, MeshVertex* e1, int byOrientation) {
    const GPointDouble *const noImage = nullptr, *const noCenter = nullptr;
    MeshVertex* const sameEnd = nullptr;
    return AnaVoro(depth, t, e0, e1, noImage, noImage, sameEnd, sameEnd, noImage, noImage, noCenter, 0.0, noCenter, 0.0,
                   byOrientation);
}

}  // namespace kyl::Data::Surface
