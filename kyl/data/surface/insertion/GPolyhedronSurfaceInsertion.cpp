// A point near a curved mesh is put into it like a point into a plane (GPolyhedronInsertion.cpp), in a frame in which
// the surroundings look flat: mostly along the axis of the narrowest cone around their normals.
// What has to be found out first is the frame, and then whether the point lies in a triangle or on an edge of it.
//
// Beyond a free edge the mesh grows instead, as an advancing front: the point is joined to the edge, then to the
// border on both sides as long as that makes good triangles, and where the border comes back close to the point, also
// to that side.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/EdgeRemeshing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/iS3_VoroAnalyser_internal.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/VertexFreeEdges_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/KylGeom.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Trigo.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Math::Algebra::GSolidAngle;
using Math::Algebra::Point2D;
using Math::Utility::s_AbsoluteAccuracySquare;
using Math::Utility::Predicates::Orient;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::TriangleFanCursor;
using Primitive::WalkFan;

namespace {

using Location = Triangle::Location;

constexpr double WidestFold = double(-0.996f);  // between normals in one cone: 175 degrees
constexpr double EdgeCosine = double(0.001f);   // between normals that make one frame at an edge: just under 90 degrees
constexpr double SharpestCorner = 170.0 * Degree;  // of a new triangle at the border, folds included
// Times the border distance: a border that passes over a new triangle within this height is the other side of a gap.
constexpr double ComesBack = 3.5;
constexpr int LongestWalk = 1000;  // from the nearest triangle to the one under a point
constexpr int FoldSteps = 6;       // triangles around a fold that are reorganised
constexpr int NearInFan = 32;      // triangles on either side that are looked at around the end of an edge

using Code = GPolyhedron::Voro3D;
using FrameMode = GPolyhedron::FrameMode;
using BorderMode = GPolyhedron::BorderMode;

struct Request {
    int depth;
    const MeshVertex& vertex;
    double minimumSquare, maximumSquare, borderDistance;
    short borderMode;
    bool reorganise;
    const GVector3* direction;
    int frameMode;
    double angleLimit;  // a cosine; 0: none
};

struct EdgeOf {
    Triangle* t;
    int edge;
    MeshVertex* From() const { return t->Vertex[edge]; }
    MeshVertex* To() const { return t->Vertex[NextCorner(edge)]; }
};

struct Surroundings {
    std::vector<Triangle*> Triangles;
    GSolidAngle Cone;  // around their normals
};

class Voro3DInserter {
public:
    Voro3DInserter(TrackedMesh& tracked, Primitive::TriangleSearch& search, const Request& request)
        : m_Tracked(tracked), m_Search(search), m_Request(request), m_Point(request.vertex.Position) {}

    int Run();
    Triangle* GetLocated() const { return m_T; }  // only good when the point wasn't inserted

private:
    // Where the point goes
    int LeaveVertex();
    int AtFreeEdge();
    int FindFrame();
    int FindFrameAround();
    int MoveTo(Triangle& t);
    std::optional<EdgeOf> FindBorderBefore(const std::vector<Triangle*>& triangles) const;
    int ToOwnFrame();
    int WalkUnderneath();
    bool FindUnderneathAround(const MeshVertex* v);
    void SetFrame(const GVector3& normal);
    Point2D Image(const MeshVertex* v) const;
    unsigned EdgesAtPoint(bool onlyNearest, bool snap = false) const;
    bool IsUnderneath(const Triangle& t) const;

    // Putting it there
    int InsertInside();
    int InsertAt(int edge);
    Matrix3x3 FrameOf(const Triangle& t, int edge) const;
    bool IsInArc(EdgeOf border, const GPointDouble& p) const;
    MeshVertex& NewVertex();

    // Growing the mesh beyond its border
    int GrowBorder(EdgeOf border);
    void CloseBetween(MeshVertex& v, EdgeOf leaving, EdgeOf arriving);
    bool CloseGap(MeshVertex& v, Triangle& first);

    TrackedMesh& m_Tracked;
    Primitive::TriangleSearch& m_Search;
    const Request& m_Request;
    const GPointDouble m_Point;
    Triangle* m_T = nullptr;
    int m_Where = Location::Inside;  // on the triangle, see Triangle.h
    double m_Square = 0.0;
    Matrix3x3 m_Frame;
    bool m_IsOwnFrame = false;
    unsigned m_Edges = 0;  // bits of the edges of m_T on which the point lies
};

GVector3 NormalOf(const Triangle& t) { return t.GetNormal(0); }

double Cosine(const GVector3& a, const GVector3& b) { return Dot(a.Normalized(), b.Normalized()); }

// Whether two vertices are ends of one edge.
bool AreJoined(const MeshVertex* a, const MeshVertex* b) {
    bool isJoined = false;
    WalkFan(a->TriUsing, a, [&](const Triangle& t, int) { return isJoined = t.FindVertexIndex(b) >= 0; });
    return isJoined;
}

// The next free edge of the same border, or the one before; its triangle is null when links are broken.
EdgeOf NextOnBorder(EdgeOf at, bool onwards) {
    EdgeOf next{nullptr, 0};
    signed char edge = -1, end = -1;
    const int pivot = onwards ? NextCorner(at.edge) : at.edge;
    if (GPolyhedron2::NextFacetOnContour(at.t, short(at.edge), short(pivot), next.t, edge, end, nullptr,
                                         GPolyhedron2::BorderWalkMode::AcceptNoDamage) !=
        GPolyhedron2::BorderWalkResult::Found)
        return {nullptr, 0};
    next.edge = edge;
    return next;
}

// Whether the triangle (corner, a, b) fits between two border edges that meet at the corner: neither the corner nor the
// folds along the edges may be too large.
bool FanTriangleFoldTest(const GPointDouble& a, const GPointDouble& corner, const GPointDouble& b,
                         const Triangle& behindA, const Triangle& behindB) {
    using Math::Trigo::ACos;
    const GVector3 toA = a - corner, toB = b - corner, normal = Cross(toA, toB);
    if (normal.SquareLength() < Math::Utility::ZERO_DBLE) return false;
    const double sum =
        ACos(Cosine(toA, toB)) + ACos(Cosine(normal, NormalOf(behindA))) + ACos(Cosine(normal, NormalOf(behindB)));
    return sum < SharpestCorner;
}

// ---- Where the point goes ----

int Voro3DInserter::Run() {
    m_T = m_Search.GetTriangle(m_Point, m_Request.minimumSquare, m_Where, m_Square, std::sqrt(m_Request.maximumSquare),
                               nullptr, 0.0);
    if (!m_T) return Code::NotFound;
    if (m_T->Flags & Triangle::ZoneFlag) return Code::InZone;
    if (m_Square < s_AbsoluteAccuracySquare && m_T->FindVertexIndexAt(m_Point) >= 0) return Code::AtVertex;
    if (m_Square < m_Request.minimumSquare) return Code::WrongDistance;
    if (m_Where >= 0 && m_Where < Location::FirstCorner && m_T->GetAttribEdge(m_Where)) return Code::OnMarkedEdge;
    if (m_Where >= Location::FirstCorner)
        if (const int refusal = LeaveVertex()) return refusal;
    if (m_Where >= 0 && m_Where < Location::FirstCorner && !m_T->Neighbor[m_Where]) return AtFreeEdge();

    if (m_Request.borderMode == BorderMode::OnlyGrow) return Code::NotAtBorder;
    if (m_Square > m_Request.maximumSquare) return Code::WrongDistance;
    if (const int result = FindFrame(); result != Code::Done) return result;
    if (m_T->Flags & Triangle::ZoneFlag) return Code::InZone;  // perhaps another triangle now
    if (m_Where >= 0 && m_Where < Location::FirstCorner && !m_T->Neighbor[m_Where] && m_Edges == 0) return AtFreeEdge();
    if (m_Edges == 0) return InsertInside();
    if (m_Edges & (m_Edges - 1)) return Code::OnTwoEdges;
    return InsertAt(m_Edges == 1 ? 0 : m_Edges == 2 ? 1 : 2);
}

// When the nearest place is a vertex of the border, the point goes to that one of its two free edges with which it
// makes the better shaped triangle.
int Voro3DInserter::LeaveVertex() {
    const MeshVertex* const v = m_T->Vertex[m_Where - Location::FirstCorner];
    VertexFreeEdges free{.Vertex = v, .AreAllowed = m_Request.borderMode != BorderMode::Never};
    CollectVertexFreeEdges({m_T, v}, free);
    if (free.IsRefused) return Code::AtBorder;
    if (free.Count < 2) return 0;

    double best = std::numeric_limits<double>::infinity();
    for (int i = 0; i < 2; ++i) {
        const EdgeOf border{free.Triangles[i], free.Edges[i]};
        const GPointDouble &from = border.From()->Position, &to = border.To()->Position;
        const GVector3 normal = Cross(from - to, m_Point - from);
        const double score = Dot(normal, NormalOf(*border.t)) > 0.0 ? KylGeom::AspectRatioSq(to, from, m_Point) : 0.0;
        if (score <= 0.0 || score > best) continue;
        best = score;
        m_T = border.t;
        m_Where = border.edge;
    }
    return best == std::numeric_limits<double>::infinity() ? Code::BorderNotGrown : 0;
}

int Voro3DInserter::AtFreeEdge() {
    if (m_Request.borderMode == BorderMode::Never) return Code::AtBorder;
    if (m_T->GetAttribEdge(m_Where)) return Code::OnMarkedEdge;
    const int edge = m_Where;
    const double square = Math::Distance::SquareDistPtLine3D(m_Point, m_T->Corner(edge), m_T->Corner(NextCorner(edge)));
    if (square <= s_AbsoluteAccuracySquare) {  // on the edge itself
        SetFrame(NormalOf(*m_T));
        return InsertAt(edge);
    }
    if (m_Request.borderMode == BorderMode::SplitEdges) return Code::OffBorder;

    const bool isAlong = m_Request.direction && m_Request.frameMode == FrameMode::AlongDirection;
    SetFrame(isAlong ? *m_Request.direction : m_T->MeanNormal(WidestFold));
    const Point2D corners[] = {Image(m_T->Vertex[0]), Image(m_T->Vertex[1]), Image(m_T->Vertex[2])};
    const auto side = [&](int k) { return Orient(corners[k], corners[NextCorner(k)], {}); };
    const bool isBeyond = side(edge) < 0 && (side(NextCorner(edge)) >= 0 || side(PreviousCorner(edge)) >= 0);
    return isBeyond ? GrowBorder({m_T, edge}) : Code::NotBeyondBorder;
}

void Voro3DInserter::SetFrame(const GVector3& normal) {
    if (m_Frame.InitLandmarkZ(normal) != 0) m_Frame.InitIdentity();
}

// As the analysis of regions sees it; the point itself is the origin.
Point2D Voro3DInserter::Image(const MeshVertex* v) const {
    const GVector3 at = iS3_VoroAnalyser::Slide(*v, m_Point, m_Frame.Row(2)) - m_Point;
    return {Dot(m_Frame.Row(0), at), Dot(m_Frame.Row(1), at)};
}

bool Voro3DInserter::IsUnderneath(const Triangle& t) const {
    const Point2D a = Image(t.Vertex[0]), b = Image(t.Vertex[1]), c = Image(t.Vertex[2]);
    return Orient(a, b, c) > 0 && Orient(a, b, {}) >= 0 && Orient(b, c, {}) >= 0 && Orient(c, a, {}) >= 0;
}

// The edges on which the point lies, seen in the frame.
unsigned Voro3DInserter::EdgesAtPoint(bool onlyNearest, bool snap) const {
    unsigned edges = 0;
    double best = std::numeric_limits<double>::infinity();
    for (int k = 0; k < 3; ++k) {
        const Point2D pa = Image(m_T->Vertex[k]), pb = Image(m_T->Vertex[NextCorner(k)]);
        const GPointDouble a(pa.x, pa.y, 0.0), b(pb.x, pb.y, 0.0);
        double along = 0.0;
        const double square = Math::Distance::SquareDistPtLine2D({}, a, b, &along);
        if (!(along > 0.0 && along < 1.0)) continue;
        const bool isNear = (snap || onlyNearest) && square < s_AbsoluteAccuracySquare;
        if (!isNear && !Math::Utility::Aligned2D({}, a, b)) continue;
        if (onlyNearest && square >= best) continue;
        best = square;
        edges = (onlyNearest ? 0u : edges) | 1u << k;
    }
    return edges;
}

int Voro3DInserter::FindFrame() {
    const GVector3* const direction = m_Request.direction;
    switch (m_Request.frameMode) {
        case FrameMode::AlongZ:
            break;
        case FrameMode::AlongDirection:
        case FrameMode::AlongDirectionSnapping:
            if (!direction) return FindFrameAround();
            SetFrame(*direction);
            break;
        case FrameMode::Surroundings:
            return FindFrameAround();
        default:
            return ToOwnFrame();
    }
    if (const int refusal = WalkUnderneath()) return refusal;
    if (m_Where < 0) m_Edges = EdgesAtPoint(false, m_Request.frameMode == FrameMode::AlongDirectionSnapping);
    return Code::Done;
}

// Along a direction, the nearest triangle needn't be the one under the point. A visibility walk finds that: it crosses
// the edge beyond which the point lies farthest. It also stops at a free edge. The mesh may be seen from behind.
int Voro3DInserter::WalkUnderneath() {
    m_Where = Location::Inside;
    int facing = 0;
    for (int steps = 0; steps < LongestWalk; ++steps) {
        const Point2D corners[] = {Image(m_T->Vertex[0]), Image(m_T->Vertex[1]), Image(m_T->Vertex[2])};
        const int turn = Orient(corners[0], corners[1], corners[2]);
        if (steps == 0) facing = turn;
        if (turn == 0 || turn != facing) return Code::NotUnderneath;  // an overhang
        int beyond = -1;
        double farthest = 0.0;
        for (int k = 0; k < 3; ++k) {
            const Point2D &a = corners[k], &b = corners[NextCorner(k)];
            if (facing * Orient(a, b, {}) >= 0) continue;
            const double square = Math::Distance::SquareDistPtInfLine2D(GPointDouble(), GPointDouble(a.x, a.y, 0.0),
                                                                        GPointDouble(b.x, b.y, 0.0));
            if (beyond >= 0 && square <= farthest) continue;
            farthest = square;
            beyond = k;
        }
        if (beyond < 0) return Code::Done;
        if (!m_T->Neighbor[beyond]) {
            m_Where = beyond;
            return Code::Done;
        }
        m_T = m_T->Neighbor[beyond];
    }
    return Code::NotUnderneath;
}

// Looks for the triangle under the point among those around a vertex, as all of them see it together.
bool Voro3DInserter::FindUnderneathAround(const MeshVertex* v) {
    GSolidAngle cone(WidestFold);
    WalkFan(m_T, v, [&cone](const Triangle& t, int) { cone.Insert(NormalOf(t)); });
    SetFrame(cone.GetNormal());
    Triangle* found = nullptr;
    WalkFan(m_T, v, [&](Triangle& t, int) { return (found = IsUnderneath(t) ? &t : nullptr) != nullptr; });
    if (found) m_T = found;
    return found != nullptr;
}

int Voro3DInserter::ToOwnFrame() {
    m_IsOwnFrame = true;
    if (m_Where >= Location::FirstCorner && !FindUnderneathAround(m_T->Vertex[m_Where - Location::FirstCorner]))
        return Code::NotUnderneath;
    const GVector3 normal = NormalOf(*m_T);
    SetFrame(normal);
    m_Edges = EdgesAtPoint(false);
    if (m_Where >= Location::FirstCorner) m_Where = Location::Inside;
    // Above a convex edge there is a wedge that lies over neither triangle. A point in it splits the edge.
    if (m_Where >= 0 && m_Edges == 0 &&
        Orient(Image(m_T->Vertex[m_Where]), Image(m_T->Vertex[NextCorner(m_Where)]), {}) < 0)
        m_Edges = 1u << m_Where;
    if (m_Edges != 0 || m_Request.angleLimit <= 0.0) return Code::Done;

    // A point high above the triangle would make a steep face with an edge. It splits that edge instead, if the corner
    // behind the edge fails the Delaunay test.
    for (int k = 0; k < 3; ++k) {
        const Triangle* const n = m_T->Neighbor[k];
        if (!n) continue;
        const GPointDouble &a = m_T->Corner(k), &b = m_T->Corner(NextCorner(k));
        if (Cosine(normal, Cross(b - a, m_Point - b)) >= m_Request.angleLimit) continue;
        const int back = n->GetEdge(m_T->Vertex[k], m_T->Vertex[NextCorner(k)]);
        if (back < 0) continue;
        const Point2D far = Image(n->Vertex[PreviousCorner(back)]);
        if (Math::Utility::Predicates::PointInTriangleCircumCircle(Image(m_T->Vertex[k]),
                                                                   Image(m_T->Vertex[NextCorner(k)]), {}, far) > 0)
            m_Edges |= 1u << k;
    }
    return Code::Done;
}

// The triangles from t on around one of its corners, in the order of WalkFan; of thousands only those next to it.
void AddNearInFan(Triangle& t, const MeshVertex* v, std::vector<Triangle*>& triangles) {
    const std::size_t before = triangles.size();
    WalkFan(&t, v, [&](Triangle& n, int) {
        triangles.push_back(&n);
        return triangles.size() - before > 2 * NearInFan + 1;
    });
    if (triangles.size() - before <= 2 * NearInFan + 1) return;
    triangles.resize(before + NearInFan + 1);
    TriangleFanCursor at(&t, v);
    for (int i = 0; i < NearInFan && (at.Backward(), at.IsInside()); ++i) triangles.push_back(at.GetTriangle());
}

// The triangles around the place on t that is nearest to the point, as long as their normals fit into one cone. Those
// across an edge must fit first, then those that meet its ends.
Surroundings LookAround(Triangle& t, int where, double widest) {
    Surroundings around{{&t}, GSolidAngle(NormalOf(t), widest)};
    const std::uint32_t search = t.SearchNumber = Triangle::SearchNumInit();
    const auto extend = [&around, search](const std::vector<Triangle*>& more) {
        GSolidAngle wider = around.Cone;
        for (const Triangle* const n : more)
            if (wider.Insert(NormalOf(*n)) == GSolidAngle::Fit::No) return false;
        around.Cone = std::move(wider);
        for (Triangle* const n : more)
            if (std::exchange(n->SearchNumber, search) != search) around.Triangles.push_back(n);
        return true;
    };
    std::vector<Triangle*> more;
    if (where < 0) {
        std::copy_if(t.Neighbor, t.Neighbor + 3, std::back_inserter(more), [](auto* n) { return n; });
    } else if (where >= Location::FirstCorner) {
        WalkFan(&t, t.Vertex[where - Location::FirstCorner], [&](Triangle& n, int) { more.push_back(&n); });
    } else {
        if (t.Neighbor[where] && !extend({t.Neighbor[where]})) return around;
        AddNearInFan(t, t.Vertex[where], more);
        AddNearInFan(t, t.Vertex[NextCorner(where)], more);
    }
    extend(more);
    return around;
}

int Voro3DInserter::FindFrameAround() {
    const double limit = m_Request.angleLimit;
    const bool isOnTriangle = m_Square <= s_AbsoluteAccuracySquare;
    if (isOnTriangle && m_Where < 0) {  // perhaps as good as on an edge
        SetFrame(NormalOf(*m_T));
        const unsigned edges = EdgesAtPoint(true);
        m_Where = edges == 0 ? -1 : edges == 1 ? 0 : edges == 2 ? 1 : 2;
    }
    const int edge = m_Where < Location::FirstCorner ? m_Where : -1;
    const Triangle* const across = edge < 0 ? nullptr : m_T->Neighbor[edge];

    const Surroundings around =
        LookAround(*m_T, m_Where, limit > 0.0 ? std::cos(2.0 * Math::Trigo::ACos(limit)) : WidestFold);
    SetFrame(around.Cone.GetNormal());
    if (edge >= 0 && isOnTriangle && limit > 0.0) {
        const GVector3 axis = m_Frame.Row(2);
        if (Cosine(NormalOf(*m_T), axis) < limit || (across && Cosine(NormalOf(*across), axis) < limit))
            return ToOwnFrame();
    }

    const auto underneath = std::ranges::find_if(around.Triangles, [this](auto* t) { return IsUnderneath(*t); });
    if (underneath != around.Triangles.end()) return MoveTo(**underneath);
    if (m_Request.borderMode != BorderMode::Never) {
        // On a free edge, and only by rounding seen beyond it.
        if (isOnTriangle && edge >= 0 && !across) return Code::Done;
        if (const std::optional<EdgeOf> border = FindBorderBefore(around.Triangles)) {
            m_T = border->t;
            m_Where = border->edge;
            return Code::Done;
        }
    }

    if (m_Where >= Location::FirstCorner) return Code::NotUnderneath;
    if (edge >= 0) {
        const GVector3 side = m_T->Corner(NextCorner(edge)) - m_T->Corner(edge);
        const double along = Dot(m_Point - m_T->Corner(edge), side);
        return along > 0.0 && along < side.SquareLength() ? ToOwnFrame() : int(Code::NotUnderneath);
    }
    SetFrame(NormalOf(*m_T));
    m_Edges = EdgesAtPoint(isOnTriangle);
    return Code::Done;
}

// Takes the triangle that was found under the point, unless the point is as good as on one of its corners.
int Voro3DInserter::MoveTo(Triangle& t) {
    const bool wasAtCorner = m_Where >= Location::FirstCorner;
    m_T = &t;
    for (const MeshVertex* const v : t.Vertex)
        if ((Image(v) - Point2D()).SquareLength() <= s_AbsoluteAccuracySquare) return Code::NotUnderneath;
    m_Edges = EdgesAtPoint(m_Square <= s_AbsoluteAccuracySquare || wasAtCorner);
    m_Where = Location::Inside;
    return Code::Done;
}

// The free edge beyond which the point is seen, and not too far away: the nearest one in the frame.
std::optional<EdgeOf> Voro3DInserter::FindBorderBefore(const std::vector<Triangle*>& triangles) const {
    std::optional<EdgeOf> border;
    double best = std::numeric_limits<double>::infinity();
    for (Triangle* const t : triangles) {
        for (int k = 0; k < 3; ++k) {
            if (t->Neighbor[k]) continue;
            const Point2D a = Image(t->Vertex[k]), b = Image(t->Vertex[NextCorner(k)]);
            const double inSpace = Math::Distance::SquareDistPtLine3D(m_Point, t->Corner(k), t->Corner(NextCorner(k)));
            if (Orient(a, b, {}) >= 0 || inSpace <= m_Request.minimumSquare || inSpace > m_Request.maximumSquare)
                continue;
            const double square = Math::Distance::SquareDistPtLine2D({}, {a.x, a.y, 0.0}, {b.x, b.y, 0.0});
            if (square >= best) continue;
            best = square;
            border = {t, k};
        }
    }
    return border;
}

// ---- Putting it there ----

MeshVertex& Voro3DInserter::NewVertex() {
    auto* const v = new MeshVertex;
    v->CopyFrom(m_Request.vertex, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
    v->Scratch = nullptr;
    m_Tracked.mesh.Vertices.RecordNewElm(v);
    return *v;
}

Matrix3x3 Voro3DInserter::FrameOf(const Triangle& t, int edge) const {
    if (!m_IsOwnFrame) return m_Frame;
    Matrix3x3 frame = m_Frame;
    t.NormaleOnEdge(edge, 1, &frame, nullptr, m_Request.angleLimit > 0.0 ? m_Request.angleLimit : EdgeCosine);
    return frame;
}

int Voro3DInserter::InsertAt(int edge) {
    if (m_T->GetAttribEdge(edge)) return Code::OnMarkedEdge;
    const int attrib = m_Request.frameMode == FrameMode::AlongDirectionSnapping;
    const double limit = m_Request.angleLimit;
    Matrix3x3 frames[3];
    for (int k = 0; k < 3; ++k) frames[k] = FrameOf(*m_T, k);

    MeshVertex& v = NewVertex();
    std::vector<Triangle*> parts;
    if (m_T->Neighbor[edge]) {
        parts = InsertOnEdge(m_Tracked, m_T, edge, v, &frames[edge], m_Request.depth, limit, attrib);
        if (parts.empty()) {
            m_Tracked.mesh.DeleteVertex(&v);
            return Code::NoRegion;
        }
    } else {
        parts = FanFromCorners(m_Tracked, m_T, v, edge);
    }
    for (std::size_t i = 0; i < parts.size(); ++i)
        RemeshBehind(
            parts[i], 0, &frames[(edge + 1 + int(i)) % 3],
            {.Depth = m_Request.depth, .LeastCosine = limit, .Search = m_Tracked.GetSearch(), .Attrib = attrib});
    return Code::Done;
}

bool Voro3DInserter::IsInArc(EdgeOf border, const GPointDouble& p) const {
    const EdgeOf before = NextOnBorder(border, false), after = NextOnBorder(border, true);
    if (!before.t || !after.t) return false;
    const Line::GMultiLine line{before.From()->Position, border.From()->Position, border.To()->Position,
                                after.To()->Position};
    return line.IsPointInSegmentArc(p, 1) != 0;
}

int Voro3DInserter::InsertInside() {
    const int attrib = m_Request.frameMode == FrameMode::AlongDirectionSnapping;
    const bool mayOpenBorder = m_Request.borderMode == BorderMode::Grow || m_Request.borderMode == BorderMode::OnlyGrow;
    Matrix3x3 frames[3];
    bool isBeyondBorder[3] = {};
    for (int k = 0; k < 3; ++k) {
        frames[k] = m_T->Neighbor[k] ? FrameOf(*m_T, k) : m_Frame;
        isBeyondBorder[k] = mayOpenBorder && !m_T->Neighbor[k] && IsInArc({m_T, k}, m_Point);
    }
    MeshVertex& v = NewVertex();
    const std::vector<Triangle*> parts = FanFromCorners(m_Tracked, m_T, v);

    Triangle* fold = nullptr;
    for (int k = 0; k < 3; ++k) {
        Triangle* const part = parts[std::size_t(k)];
        const Triangle* const across = part->Neighbor[0];
        if (!across) {
            if (isBeyondBorder[k] && part->Neighbor[1] && part->Neighbor[2]) m_Tracked.Delete(part);
            continue;
        }
        const bool turnsAway = Dot(frames[k].Row(2), NormalOf(*across)) < 0.0;
        const bool isDone = RemeshBehind(part, 0, &frames[k],
                                         {.Depth = m_Request.depth,
                                          .LeastCosine = m_Request.angleLimit,
                                          .Search = m_Tracked.GetSearch(),
                                          .Attrib = attrib});
        if (!isDone && turnsAway) fold = part;
    }
    if (fold && m_Request.reorganise) {
        const std::vector<Triangle*> around = CollectTriangleNeighborhood(fold, FoldSteps);
        auto* const search = m_Tracked.GetSearch();
        if (search)
            for (Triangle* const t : around) search->RemoveTriangle(t);
        Algo::Polish::Reorganise2(m_Tracked.mesh, {around.data(), around.size()}, 4, 4, 0.01);
        if (search)
            for (Triangle* const t : around) search->InsertTriangle(t);
    }
    return Code::Done;
}

// ---- Growing the mesh beyond its border ----

int Voro3DInserter::GrowBorder(EdgeOf border) {
    assert(!border.t->Neighbor[border.edge]);
    const double distance = m_Request.borderDistance;
    Triangle& t = *border.t;
    MeshVertex *const a = border.From(), *const b = border.To();
    signed char where = Location::Inside;
    GVector3 normal;
    const double square = t.SquareDistPtTri(m_Point, where, normal, NoLimit);
    const double cosine = Cosine(normal, Cross(a->Position - b->Position, m_Point - a->Position));
    // The square of the distance over the cosine of the fold: a point off the border's plane counts as farther away.
    const double stretch = cosine == 0.0 ? std::numeric_limits<double>::max() : square / (cosine * cosine);
    if (stretch > distance * distance && !IsInArc(border, m_Point)) return Code::BorderNotGrown;

    MeshVertex& v = NewVertex();
    CompleteNewVertex(v, m_Tracked.mesh, t, border.edge);
    GPolyhedron& mesh = m_Tracked.mesh;
    auto* const grown = new Triangle(b, a, &v, &mesh);
    ContinueTexture(t, *grown);
    Link(grown, 0, &t, border.edge);
    m_Tracked.Add(grown);
    if (GPolyhedron2::ContourComesBackOverTriangle(*grown, 2, ComesBack * distance)) {
        if (CloseGap(v, *grown)) return Code::Done;
        m_Tracked.Delete(grown);
        m_Tracked.mesh.DeleteVertex(&v);
        return Code::BorderNotGrown;
    }
    Triangle *first = grown, *last = grown;
    GPolyhedron2::RemeshEdgeWithMeanNormal(m_Tracked.mesh, grown, &t, m_Tracked.GetSearch(), 5, b, a, v, &first, &last);
    CloseBetween(v, {first, 2}, {last, 1});
    return Code::Done;
}

// Joins v to more of the border: from the free edge that leaves it onwards, and from the one that arrives backwards.
void Voro3DInserter::CloseBetween(MeshVertex& v, EdgeOf leaving, EdgeOf arriving) {
    assert(leaving.From() == &v && arriving.To() == &v);
    assert(!leaving.t->Neighbor[leaving.edge] && !arriving.t->Neighbor[arriving.edge]);
    const double distance = m_Request.borderDistance;
    for (const bool onwards : {true, false}) {
        EdgeOf &own = onwards ? leaving : arriving, &other = onwards ? arriving : leaving;
        while (true) {
            const EdgeOf next = NextOnBorder(own, onwards);
            if (!next.t) break;
            MeshVertex *const pivot = onwards ? own.To() : own.From(), *const w = onwards ? next.To() : next.From();
            MeshVertex* const end = onwards ? other.From() : other.To();
            if (w == &v) {  // only these two edges are left
                Link(own.t, own.edge, next.t, next.edge);
                return;
            }
            const bool closes = w == end;
            if (!closes) {
                if (AreJoined(&v, w) || (w->Position - v.Position).Length() > distance) break;
                const EdgeOf after = NextOnBorder(next, onwards);
                if (!after.t) break;
                const MeshVertex* const behind = onwards ? after.To() : after.From();
                const Line::GMultiLine line{end->Position, v.Position, w->Position, behind->Position};
                if (line.IsPointInSegmentArc(pivot->Position, 1)) break;
            } else if (NextOnBorder(next, onwards).t != other.t) {
                break;  // the border touches itself there
            }
            if (!(onwards ? FanTriangleFoldTest(v.Position, pivot->Position, w->Position, *own.t, *next.t)
                          : FanTriangleFoldTest(w->Position, pivot->Position, v.Position, *next.t, *own.t)))
                break;

            // Its edges: along v's free edge, the new one between v and w, along the border. Backwards they run from
            // the border to v's edge.
            GPolyhedron& mesh = m_Tracked.mesh;
            auto* const t = onwards ? new Triangle(pivot, &v, w, &mesh) : new Triangle(pivot, w, &v, &mesh);
            ContinueTexture(*next.t, *t);
            Link(t, onwards ? 0 : 2, own.t, own.edge);
            Link(t, onwards ? 2 : 0, next.t, next.edge);
            if (closes) {
                Link(t, 1, other.t, other.edge);
                m_Tracked.Add(t);
                return;
            }
            if (GPolyhedron2::ContourComesBackOverTriangle(*t, 1, ComesBack * distance)) {
                delete t;
                break;
            }
            m_Tracked.Add(t);
            own = {t, 1};
            Triangle *first = nullptr, *last = nullptr;
            if (GPolyhedron2::RemeshEdgeWithMeanNormal(m_Tracked.mesh, t, next.t, m_Tracked.GetSearch(), 0,
                                                       onwards ? w : pivot, onwards ? pivot : w, v, &first, &last))
                own = onwards ? EdgeOf{first, 2} : EdgeOf{last, 1};
        }
    }
}

// The border comes back near v: joins v to its nearest edge there as well, and bridges the gap on one side. "first"
// hangs on the border edge from which v was reached.
bool Voro3DInserter::CloseGap(MeshVertex& v, Triangle& first) {
    const double distance = m_Request.borderDistance;
    MeshVertex *const b = first.Vertex[0], *const a = first.Vertex[1];

    EdgeOf nearest{nullptr, 0};
    double best = std::numeric_limits<double>::infinity();
    const EdgeOf start{&first, 2};
    EdgeOf at = NextOnBorder(start, true);
    for (std::uint64_t steps = 3 * std::uint64_t{m_Tracked.mesh.Triangles.size()}; at.t && steps > 0; --steps) {
        if (at.t == &first) break;
        const double toFrom = (at.From()->Position - v.Position).Length(),
                     toTo = (at.To()->Position - v.Position).Length();
        if (std::max(toFrom, toTo) <= distance && toFrom + toTo < best) {
            best = toFrom + toTo;
            nearest = at;
        }
        at = NextOnBorder(at, true);
    }
    if (!nearest.t) return false;
    MeshVertex *const x = nearest.From(), *const y = nearest.To();
    const GVector3 normal = Cross(x->Position - y->Position, v.Position - x->Position), behind = NormalOf(*nearest.t);
    if (Dot(normal, behind) <= 0.0 || Dot(normal, NormalOf(first)) <= 0.0) return false;

    // The bridge lies between the border's part from b to x, or that from y to a.
    const auto fits = [&](const MeshVertex* from, const MeshVertex* to) {
        return from == to || (!AreJoined(from, to) &&
                              Dot(Cross(v.Position - from->Position, to->Position - v.Position), normal) > 0.0);
    };
    const bool afterFirst = fits(b, x), beforeFirst = fits(y, a);
    if (!afterFirst && !beforeFirst) return false;
    const bool takeAfter = afterFirst && (!beforeFirst || (b->Position - x->Position).SquareLength() <=
                                                              (y->Position - a->Position).SquareLength());

    auto* const second =
        new Triangle(y, x, &v, &static_cast<GPolyhedron&>(m_Tracked.mesh));  // edges: border, x to v, v to y
    Link(second, 0, nearest.t, nearest.edge);
    m_Tracked.Add(second);
    const auto join = [&](Triangle& from, Triangle& to) {  // v's free edge that leaves "from" with the one into "to"
        MeshVertex *const start = from.Vertex[0], *const end = to.Vertex[1];
        if (start == end) return Link(&from, 2, &to, 1);
        auto* const bridge = new Triangle(start, &v, end, &static_cast<GPolyhedron&>(m_Tracked.mesh));
        Link(bridge, 0, &from, 2);
        Link(bridge, 1, &to, 1);
        m_Tracked.Add(bridge);
    };
    if (takeAfter) {
        join(first, *second);
        if (y == a) Link(second, 2, &first, 1);
    } else {
        join(*second, first);
        if (b == x) Link(&first, 2, second, 1);
    }
    return true;
}

// Passes on to a search only what is left at the end: an insertion makes many triangles that it soon replaces.
class LateSearch : public Primitive::TriangleSearch {
public:
    explicit LateSearch(TriangleSearch& search) : m_Search(search) {}
    ~LateSearch() override {  // after an exception
        try {
            PassOn();
        } catch (...) {
            HandleException();
        }
    }
    void PassOn() {
        for (Triangle* const t : std::exchange(m_New, {})) m_Search.InsertTriangle(t);
    }

    Triangle* GetTriangle(const GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                          double maximumDistance, const GVector3* direction, double minimumCosine) override {
        return m_Search.GetTriangle(p, goodEnough, where, squareDistance, maximumDistance, direction, minimumCosine);
    }
    void InsertTriangle(Triangle* t) override { m_New.push_back(t); }
    void RemoveTriangle(Triangle* t) override {
        const auto isNew = std::find(m_New.begin(), m_New.end(), t);
        if (isNew == m_New.end()) return m_Search.RemoveTriangle(t);
        m_New.erase(isNew);
    }

private:
    TriangleSearch& m_Search;
    std::vector<Triangle*> m_New;
};

}  // namespace

int GPolyhedron::AddPointVoro3D(int depth, MeshVertex& v, double minimumSquareDistance, double maximumSquareDistance,
                                double borderDistance, TriangleSearch* search, short borderMode, int reorganise,
                                GVector3* direction, int frameMode, double angleLimit, Triangle** located) {
    if (located) *located = nullptr;
    try {
        if (!search) search = OptimStruct(Operation::Create, WaitMode::Wait);
        if (!search) return Code::NotFound;
        const bool isOwnOctree = search == OptimStruct(Operation::Get, WaitMode::Wait);
        std::optional<MeshEdit> edit;
        // The tables must not tell the octree at once what the late search tells it in the end.
        if (isOwnOctree) edit.emplace(*this, Collection::Span<Triangle* const>()).BorrowOctree();
        LateSearch late(*search);
        const Request request{depth,
                              v,
                              minimumSquareDistance,
                              double(float(maximumSquareDistance)),
                              borderDistance,
                              borderMode,
                              reorganise != 0,
                              direction,
                              frameMode,
                              double(float(angleLimit))};
        TrackedMesh tracked(*this, &late);
        Voro3DInserter inserter(tracked, late, request);
        const int result = inserter.Run();
        late.PassOn();
        if (result != Code::Done && located) *located = inserter.GetLocated();
        return result;
    } catch (...) {
        HandleException();
        return Code::Threw;
    }
}

}  // namespace kyl::Data::Surface
