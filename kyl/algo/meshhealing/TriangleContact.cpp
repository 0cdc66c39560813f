// Contact points are collected from the most particular to the most general: vertices at vertices, on edges, in faces,
// then edges across edges, and last edges through faces. Each collector notes the vertices and edges that it has
// explained, so that a later one doesn't find the same point again. Two triangles in crossing planes meet in a segment,
// so there the search ends with the second point.
#include "kyl/algo/meshhealing/TriangleContact.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <map>
#include <utility>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/SimpleGeometry.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/repair/PartedTriangles_internal.h"

namespace kyl::Algo::MeshHealing::Details {

bool AreConnectedAround(const MeshVertex& v, const Triangle& first, const Triangle& second) {
    // Both ways in turn, since the second triangle is often a few steps away, but the whole vertex may have thousands.
    // Broken links may lead into a loop anywhere: Brent's cycle detection.
    struct Walk {
        // Before tells a step forward from a step back, and Checkpoint is an earlier triangle of
        // the same walk: to meet it again means that the walk runs in a loop.
        const Triangle *At, *Before, *Checkpoint;
    };
    Walk walks[] = {{&first, nullptr, &first}, {&first, nullptr, &first}};
    // Both walks take one step per round and share the count. A walk ends with a null At, and the
    // search fails once both have ended.
    for (std::size_t steps = 1; walks[0].At || walks[1].At; ++steps)
        for (const int back : {0, 1}) {
            auto& [t, before, checkpoint] = walks[back];
            if (!t) continue;
            const int k = t->FindVertexIndex(&v);
            // The edges at corner k are k and the one before it, so the two walks leave the first
            // triangle through different edges. A triangle without the vertex, which only a wrong
            // link leads to, ends the walk as a border does.
            const Triangle* next = k < 0 ? nullptr : t->Neighbor[back ? Data::Primitive::PreviousCorner(k) : k];
            if (next && next == before)  // a triangle that is turned over
                next = t->Neighbor[back ? k : Data::Primitive::PreviousCorner(k)];
            before = std::exchange(t, next);
            if (t == &second) return true;
            if (t == checkpoint) t = nullptr;
            // The checkpoint moves on at steps 1, 2, 4, 8 and so on, so it gets into a loop even
            // if the start lies outside, and in time its interval exceeds the loop's length. In a
            // closed ring of six without the second triangle, the one reached at step 8 is met
            // again at step 14, which ends the walk.
            if ((steps & (steps - 1)) == 0) checkpoint = t;
        }
    return false;
}

namespace SelfIntersection {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Search = ComputeIntersectionTriTriType;

namespace {

// "t" is 0 for the first triangle of the pair and 1 for the second.
constexpr std::uint8_t InFaceOf(int t) { return t == 0 ? ContactLocation::OnFirst : ContactLocation::OnSecond; }
// The bit of the triangle stays set beside that of the vertex, so a location that equals
// InFaceOf(t) alone is inside the face, at none of its vertices or edges.
constexpr std::uint8_t AtVertex(int t, int i) { return std::uint8_t(InFaceOf(t) | ContactLocation::Vertex0 << i); }
constexpr std::uint8_t OnEdge(int t, int e) { return std::uint8_t(InFaceOf(t) | ContactLocation::Edge0 << e); }
std::uint8_t LocationOn(int t, const ContactPoint& p) { return t == 0 ? p.LocationOnFirst : p.LocationOnSecond; }

// Whether a location is on an edge, or at one of its ends.
bool BelongsToEdge(std::uint8_t location, int edge) {
    // Edge e runs from corner e to the next one, so vertex 0 belongs to the edges 0 and 2.
    const int vertex = ContactLocation::VertexOf(location);
    return ContactLocation::EdgeOf(location) == edge || vertex == edge || vertex == NextCorner(edge);
}

// Heights are compared as lengths, so the normal that they come from must have length one.
int SideOf(double height, double tol) { return std::abs(height) < tol ? 0 : height > 0.0 ? 1 : -1; }

// Appends the contact points of one pair to its record. Each Add... tells whether it added any.
class Collector {
public:
    // The record is held by reference and filled in place: callers see new points and a changed
    // type at once, and the record must outlive the collector.
    Collector(PotentialIntersection& record, double tol)
        : m_Record(record), m_Tol(tol), m_Triangle{record.First, record.Second} {}

    bool AddSharedVertices();
    bool AddVerticesOnEdges();
    bool AddVerticesInFace();
    bool AddEdgeCrossings();
    bool AddEdgesThroughFaces();  // true when that has made two points

    // Whether one of the triangles has just so many vertices on the other.
    bool HasVerticesOnOther(int count) const {
        // Counts vertices that match a vertex or an edge as well as those in the face. A shared
        // vertex counts for both triangles.
        const auto has = [&](int t) { return IsExplained(t, 0) + IsExplained(t, 1) + IsExplained(t, 2) == count; };
        return has(0) || has(1);
    }

private:
    // A match from 0 to 2 is a vertex, from 3 to 5 an edge: 4 stands for edge 1.
    static constexpr int Unmatched = 0xFF, FirstEdge = 3;

    const GPointDouble& Corner(int t, int i) const { return m_Triangle[t]->Corner(i); }
    const GVector3& Normal(int t) const { return t == 0 ? m_Record.NormalFirst : m_Record.NormalSecond; }
    bool IsMatched(int t, int i) const { return m_VertexMatch[t][i] != Unmatched; }
    bool IsExplained(int t, int i) const { return IsMatched(t, i) || m_InFace[t][i]; }
    bool AreEdgesUsedAround(int t, int i) const { return m_EdgeUsed[t][i] && m_EdgeUsed[t][PreviousCorner(i)]; }
    // The caller names the location on triangle t first, while a point stores that on the first
    // triangle first, so the two are swapped for t = 1.
    void Add(const GPointDouble& p, ContactKind kind, int t, std::uint8_t onIt, std::uint8_t onOther) {
        m_Record.Points.push_back({p, kind, t == 0 ? onIt : onOther, t == 0 ? onOther : onIt});
    }
    bool HaveCommonEnd(int i, int j) const;
    bool AddEdgeCrossing(int i, int j, bool (&isHandled)[3][3]);

    PotentialIntersection& m_Record;
    double m_Tol;
    const Triangle* m_Triangle[2];
    // The other triangle's vertex in the same place, or FirstEdge plus its edge on which the vertex lies.
    int m_VertexMatch[2][3] = {{Unmatched, Unmatched, Unmatched}, {Unmatched, Unmatched, Unmatched}};
    // By triangle and its own vertex: whether that vertex lies in the face of the other triangle.
    bool m_InFace[2][3] = {};
    bool m_EdgeUsed[2][3] = {};  // it carries a contact point
};

// Must run before the other collectors, which pass over the vertices that are matched here.
bool Collector::AddSharedVertices() {
    const std::size_t before = m_Record.Points.size();
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            // The same vertex object counts even with a tolerance of zero; different ones must be
            // nearer than the tolerance. The comparison is negated so that a distance that isn't a
            // number gives no match.
            const bool isSame = m_Triangle[0]->Vertex[i] == m_Triangle[1]->Vertex[j];
            if (!isSame && !((Corner(0, i) - Corner(1, j)).SquareLength() < m_Tol * m_Tol)) continue;
            m_VertexMatch[0][i] = j;
            m_VertexMatch[1][j] = i;
            Add(Corner(0, i), ContactKind::VertexAtVertex, 0, AtVertex(0, i), AtVertex(1, j));
            break;
        }
    return m_Record.Points.size() > before;
}

// The loop over the edges stops at the first match, so a vertex near two edges, close to their
// common corner, makes one point and not two.
bool Collector::AddVerticesOnEdges() {
    const std::size_t before = m_Record.Points.size();
    for (const int t : {0, 1})
        for (int i = 0; i < 3; ++i)
            for (int e = 0; e < 3 && !IsMatched(t, i); ++e) {
                const GPointDouble &p = Corner(t, i), &a = Corner(1 - t, e), &b = Corner(1 - t, NextCorner(e));
                // The product is positive where both ends lie on the same side of the vertex. On
                // an edge from 0 to 10, a vertex at 12 gives (-12)(-2) = 24 and is passed over,
                // one at 4 gives (-4)(6) = -24 and goes on to the test for distance.
                if (Dot(a - p, b - p) > 0.0 || !IsAligned({a, p, b}, m_Tol)) continue;
                Add(p, ContactKind::VertexOnEdge, t, AtVertex(t, i), OnEdge(1 - t, e));
                m_VertexMatch[t][i] = FirstEdge + e;
                // The edge belongs to the other triangle. The mark keeps AddEdgesThroughFaces from
                // finding this edge's contact again.
                m_EdgeUsed[1 - t][e] = true;
                // Provisional: callers replace the type once the number of points tells more.
                m_Record.Type = ContactType::PointOnEdge;
            }
    return m_Record.Points.size() > before;
}

bool Collector::AddVerticesInFace() {
    const std::size_t before = m_Record.Points.size();
    for (const int t : {0, 1})
        for (int i = 0; i < 3; ++i) {
            // The roles are the reverse of those in AddVerticesOnEdges: here t is the triangle
            // with the face, and the vertex belongs to the other one.
            const GPointDouble& p = Corner(1 - t, i);
            if (IsMatched(1 - t, i) || !IsPointInTriangle(*m_Triangle[t], Normal(t), p, m_Tol)) continue;
            Add(p, ContactKind::VertexInFace, t, InFaceOf(t), AtVertex(1 - t, i));
            m_InFace[1 - t][i] = true;
            m_Record.Type = ContactType::PointInFace;
        }
    return m_Record.Points.size() > before;
}

// Of edge i of the first triangle and edge j of the second.
bool Collector::HaveCommonEnd(int i, int j) const {
    // Edges with a common end meet in a point that is recorded already. Matches are asked for in
    // both directions, since an entry on one side can be overwritten later with the number of an
    // edge, which never equals a corner.
    for (const int a : {i, NextCorner(i)})
        for (const int b : {j, NextCorner(j)})
            if (m_Triangle[0]->Vertex[a] == m_Triangle[1]->Vertex[b] || m_VertexMatch[0][a] == b ||
                (IsMatched(0, a) && m_VertexMatch[1][b] == a))
                return true;
    return false;
}

bool Collector::AddEdgeCrossing(int i, int j, bool (&isHandled)[3][3]) {
    const GPointDouble &v0 = Corner(0, i), &v1 = Corner(0, NextCorner(i));
    const GPointDouble &w0 = Corner(1, j), &w1 = Corner(1, NextCorner(j));
    if (isHandled[i][j] || HaveCommonEnd(i, j)) return false;
    const auto meeting = SimpleSegment(v0, v1).Intersects(SimpleSegment(w0, w1), m_Tol);
    // The second edge is moved to the start of the first. If its end then lies in line with the
    // first edge, the two are parallel and have no single crossing point.
    if (meeting.ThisLocation == SegmentLocation::None || IsAligned({v0, v1, v0 + (w1 - w0)}, m_Tol)) return false;

    const auto endAt = [](SegmentLocation location, int edge) {
        return location == SegmentLocation::AtOrigin ? edge
               : location == SegmentLocation::AtEnd  ? NextCorner(edge)
                                                     : -1;
    };
    // The corner at which the meeting lies, or -1 if it is between the ends of the edge.
    const int a = endAt(meeting.ThisLocation, i), b = endAt(meeting.OtherLocation, j);
    if (a >= 0 && b >= 0 && IsMatched(0, i) && IsMatched(1, j)) return false;
    if (a >= 0 && b < 0 && AreEdgesUsedAround(0, i)) return false;
    if (a < 0 && b >= 0 && AreEdgesUsedAround(1, j)) return false;

    m_EdgeUsed[0][i] = m_EdgeUsed[1][j] = true;
    // A crossing at a corner also lies on the other edge that starts or ends there. Both are
    // marked as handled against j: for a = 1 these are the edges 1 and 0, so the next pairs don't
    // add the point again.
    if (a >= 0) {
        m_VertexMatch[0][a] = FirstEdge + j;
        isHandled[a][j] = isHandled[PreviousCorner(a)][j] = true;
    }
    if (b >= 0) {
        m_VertexMatch[1][b] = FirstEdge + i;
        isHandled[i][b] = isHandled[i][PreviousCorner(b)] = true;
    }
    // Chosen by how many of the two edges meet at an end: none, one or both.
    constexpr ContactKind ByVertexCount[] = {ContactKind::EdgeAcrossEdge, ContactKind::VertexOnEdge,
                                             ContactKind::VertexAtVertex};
    Add(meeting.ThisPoint, ByVertexCount[(a >= 0) + (b >= 0)], 0, a >= 0 ? AtVertex(0, a) : OnEdge(0, i),
        b >= 0 ? AtVertex(1, b) : OnEdge(1, j));
    return true;
}

bool Collector::AddEdgeCrossings() {
    bool isHandled[3][3] = {};
    // A vertex on an edge is also where the two edges at that vertex meet the other edge. Vertex 1
    // of the first triangle on edge 2 of the second rules out the pairs (0, 2) and (1, 2).
    for (const ContactPoint& p : m_Record.Points)
        for (int i = 0; i < 3 && p.Kind == ContactKind::VertexOnEdge; ++i)
            for (int j = 0; j < 3; ++j)
                isHandled[i][j] |= BelongsToEdge(p.LocationOnFirst, i) && BelongsToEdge(p.LocationOnSecond, j);
    // The sum below doesn't stop at the first success: all nine pairs are tried, so that an
    // overlap gets all its corners.
    bool isAdded = false;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) isAdded |= AddEdgeCrossing(i, j, isHandled);
    return isAdded;
}

bool Collector::AddEdgesThroughFaces() {
    const std::vector<ContactPoint>& points = m_Record.Points;
    for (const int t : {0, 1})
        for (int e = 0; e < 3; ++e) {
            // An edge that carries a point, or has an end on the other triangle, has its contact
            // already.
            if (m_EdgeUsed[t][e] || IsExplained(t, e) || IsExplained(t, NextCorner(e))) continue;
            const GPointDouble &a = Corner(t, e), &b = Corner(t, NextCorner(e)), &onPlane = Corner(1 - t, 0);
            const double heightOfA = Dot(a - onPlane, Normal(1 - t)), heightOfB = Dot(b - onPlane, Normal(1 - t));
            // Also passes over edges that lie in the plane within the tolerance, as both sides are
            // 0 then. Different sides imply different heights, so the division below is never by
            // zero.
            if (SideOf(heightOfA, m_Tol) == SideOf(heightOfB, m_Tol)) continue;
            const double share = heightOfA / (heightOfA - heightOfB), length = (b - a).Length();
            // With one end within the tolerance of the plane, both heights may have the same sign,
            // and the share leaves the range from 0 to 1. For a tolerance of 1, heights of 0.5 and
            // 3 give -0.2: that is 0.5 before the start of an edge of length 2.5, which is
            // accepted, but 2 before that of length 10, which isn't.
            if (!(share * length >= -m_Tol && share * length <= length + m_Tol)) continue;

            const GPointDouble p = a + share * (b - a);
            if (!IsPointInTriangle(*m_Triangle[1 - t], Normal(1 - t), p, m_Tol)) continue;
            // An edge of each triangle may pass through the same place; a second point there would
            // make a segment without length.
            if (points.size() == 1 && (p - points[0].Point).SquareLength() < m_Tol * m_Tol) continue;
            Add(p, ContactKind::EdgeThroughFace, t, OnEdge(t, e), InFaceOf(1 - t));
            if (points.size() == 2) return true;
        }
    return false;
}

// ---- Triangles in one plane

// By a pseudo-angle about their mean. Corners that span no area give way to that mean.
void OrderCorners(PotentialIntersection& record, double tol) {
    constexpr double LeastSine = 1e-6;  // whatever the unit: an overlap may be long and thin
    std::vector<ContactPoint>& points = record.Points;
    GVector3 sum;
    // Offsets from one of the points are summed up, not positions, so that a place far from the
    // origin costs no digits.
    for (const ContactPoint& p : points) sum += p.Point - points[0].Point;
    const GPointDouble centre = points[0].Point + sum / double(points.size());

    GVector3 u, v;  // axes of the plane, from which the points may differ by the tolerance
    for (const ContactPoint& p : points) {
        const GVector3 offset = p.Point - centre;
        if (!(offset.SquareLength() > tol * tol)) continue;
        // The first usable direction becomes u. The first one that isn't parallel to it gives v,
        // at right angles to u and on that direction's side. So the points decide which way round
        // the corners run, not the normal.
        const GVector3 w = (offset - Dot(offset, record.NormalFirst) * record.NormalFirst).Normalized();
        if (!u.IsValid())
            u = w;
        else if (!v.IsValid() && Cross(u, w).Length() > LeastSine)
            v = Cross(Cross(u, w), u).Normalized();
    }
    // All points are on one line or closer to the mean than the tolerance. The contact shrinks to
    // one point, but the caller still reports it.
    if (!v.IsValid()) {
        record.Type = ContactType::PointInFace;
        points = {{centre, ContactKind::Centre}};
        return;
    }
    std::map<std::pair<double, double>, ContactPoint> byAngle;
    for (const ContactPoint& p : points) {
        const GVector3 offset = p.Point - centre, w = offset.Normalized();
        // Rises once around without any arc function: just past -u it is near 0, at -v 1, at u 2,
        // at v 3 and at -u itself 4. Points in the same direction follow by their distance.
        byAngle.emplace(std::pair(Dot(w, v) < 0.0 ? 1.0 + Dot(w, u) : 3.0 - Dot(w, u), offset.SquareLength()), p);
    }
    // The map keeps only the first of two equal keys, so points that coincide would be lost here.
    assert(byAngle.size() == points.size());
    points.clear();
    for (const auto& entry : byAngle) points.push_back(entry.second);
}

// Collects in steps and ends early where three points settle the matter. The points are a
// reference into the record, so each size below is the present one.
bool ComputeCoplanarContact(PotentialIntersection& record, double tol) {
    const std::vector<ContactPoint>& points = record.Points;
    const auto foundAs = [&](std::uint32_t type) { return record.Type = type, true; };
    // Kept because the collectors overwrite the type, while the decision about a single point
    // needs the one that came in.
    const std::uint32_t entryType = record.Type;
    Collector collector(record, tol);
    if (collector.AddSharedVertices() && points.size() == 3) return foundAs(ContactType::SameVertices);
    const std::size_t sharedCount = points.size();
    if (collector.AddVerticesOnEdges() && points.size() == 3) return foundAs(ContactType::Contained);
    // Three points may come from both triangles. Only if all are vertices of one triangle does it
    // lie within the other.
    if (collector.AddVerticesInFace() && points.size() == 3 && collector.HasVerticesOnOther(3))
        return foundAs(ContactType::Contained);
    collector.AddEdgeCrossings();

    const std::size_t count = points.size();
    // Two triangles overlap in a polygon of at most six corners, so more points are no usable
    // result. A single point between triangles that share a vertex is just that vertex.
    if (count == 0 || count > 6 || (count == 1 && entryType == ContactType::CoplanarAtVertex)) return false;
    if (count == 1) return foundAs(sharedCount == 1 ? ContactType::SharedVertex : ContactType::PointOnEdge);
    constexpr std::uint32_t FromTwoPointsOn[] = {ContactType::SegmentAlongEdge, ContactType::Polygon3,
                                                 ContactType::Polygon4, ContactType::Polygon5, ContactType::Polygon6};
    record.Type = FromTwoPointsOn[count - 2];
    // Three corners form the same triangle in any order; from four on, a wrong order would make
    // the outline cross itself.
    if (count > 3) OrderCorners(record, tol);
    return true;
}

// ---- Triangles in crossing planes

std::uint32_t RefineTwoPointType(const PotentialIntersection& record, std::uint32_t entryType) {
    // Needs exactly two points in the record.
    const ContactPoint &p = record.Points[0], &q = record.Points[1];
    if (p.Kind != ContactKind::VertexOnEdge || q.Kind != ContactKind::VertexOnEdge) {
        if (entryType == ContactType::AlignedAtVertex) return ContactType::SegmentAlongEdge;
        // The location on the first triangle is its bare face just when the vertex is one of the
        // second. Equal answers therefore mean that both vertices belong to the same triangle and
        // lie in the face of the other.
        const bool isInOneFace = p.Kind == ContactKind::VertexInFace && q.Kind == ContactKind::VertexInFace &&
                                 (p.LocationOnFirst == InFaceOf(0)) == (q.LocationOnFirst == InFaceOf(0));
        return isInOneFace ? ContactType::SegmentAcrossFaces : ContactType::OtherSegment;
    }
    // Each point is a vertex of one triangle, on an edge of the other.
    int endsOfOwnEdge = 0;
    for (const int t : {0, 1}) {
        const std::uint8_t a = LocationOn(t, p), b = LocationOn(t, q);
        const int edgeOfA = ContactLocation::EdgeOf(a), edgeOfB = ContactLocation::EdgeOf(b);
        if (edgeOfA >= 0 && edgeOfB >= 0)
            return edgeOfA == edgeOfB ? ContactType::SegmentAlongEdge : ContactType::SegmentAcrossFaces;
        // Here one point is a vertex of this triangle and the other is on one of its edges. If the
        // vertex ends that edge, the segment runs along it. That must hold for both triangles, as
        // for two edges that overlap in part: each has one end on the other.
        endsOfOwnEdge += (edgeOfA >= 0 && BelongsToEdge(b, edgeOfA)) || (edgeOfB >= 0 && BelongsToEdge(a, edgeOfB));
    }
    return endsOfOwnEdge == 2 ? ContactType::SegmentAlongEdge : ContactType::OtherSegment;
}

// Around the vertex that is their only contact.
bool AreConnectedAroundVertex(const PotentialIntersection& record) {
    // The location is turned back into a vertex of the first triangle; without one there is
    // nothing to walk around.
    const int corner = ContactLocation::VertexOf(record.Points[0].LocationOnFirst);
    return corner >= 0 && AreConnectedAround(*record.First->Vertex[corner], *record.First, *record.Second);
}

bool ComputeCrossingContact(PotentialIntersection& record, double tol) {
    int sides = 0;
    for (int i = 0; i < 3; ++i)
        sides += SideOf(Dot(record.First->Corner(i) - record.PlanePointSecond, record.NormalSecond), tol);
    // A sum of 3 or -3 means that all corners of the first triangle are on one side of the
    // second's plane, beyond the tolerance. A corner in the plane adds 0, so a mere touch goes on.
    if (std::abs(sides) == 3) return false;

    const std::vector<ContactPoint>& points = record.Points;
    const std::uint32_t entryType = record.Type;
    const auto foundAs = [&](std::uint32_t type) { return record.Type = type, true; };
    const auto foundSegment = [&] { return foundAs(RefineTwoPointType(record, entryType)); };
    Collector collector(record, tol);
    if (collector.AddSharedVertices()) {
        if (points.size() == 2) return foundAs(ContactType::SegmentAlongEdge);
        if (points.size() == 3) return foundAs(ContactType::SameVertices);
        record.Type = ContactType::SharedVertex;
    }
    if (collector.AddVerticesOnEdges() && points.size() == 2) return foundSegment();
    // With one vertex of each triangle in the other's face, the search goes on to the edges.
    if (collector.AddVerticesInFace() && points.size() == 2 && collector.HasVerticesOnOther(2)) return foundSegment();
    if (collector.AddEdgeCrossings()) {
        if (points.size() == 2) return foundSegment();
        record.Type = ContactType::SegmentAcrossFaces;
    }
    if (collector.AddEdgesThroughFaces()) return foundSegment();

    if (points.size() != 1) return !points.empty();
    // Triangles of the same fan meet at their vertex as a matter of course. Only if no chain of
    // neighbours around it joins them is the touch a contact.
    if (entryType == ContactType::AngledAtVertex && AreConnectedAroundVertex(record)) return false;
    // The type is still the one from the start only if an edge through a face made the single
    // point, since the other finds change it.
    if (record.Type == entryType) record.Type = ContactType::PointInFace;
    return true;
}

// ---- Which of the two routines a pair gets

bool Asks(Search type, Search what) { return (std::uint8_t(type) & std::uint8_t(what)) != 0; }

// Normals at a right angle or less count as the same orientation.
bool IsOrientationAsked(Search type, const PotentialIntersection& record) {
    const bool isSame = Dot(record.NormalFirst, record.NormalSecond) >= 0.0;
    return Asks(type, isSame ? Search::CoplanarSameOrientation : Search::CoplanarOppositeOrientation);
}

GBBox BoxOf(const Triangle& t, double margin) {
    const GVector3 aside(margin, margin, margin);
    GBBox box;
    for (int i = 0; i < 3; ++i) box.Update(GBBox(t.Corner(i) - aside, t.Corner(i) + aside));
    return box;
}

// Whether corners of the triangle lie on both sides of a plane.
bool IsParted(const Triangle& t, const GPointDouble& onPlane, const GVector3& normal, double tol) {
    // For a list, std::minmax returns copies, so the results don't refer to the temporary values.
    const auto sideOf = [&](int i) { return SideOf(Dot(t.Corner(i) - onPlane, normal), tol); };
    const auto [low, high] = std::minmax({sideOf(0), sideOf(1), sideOf(2)});
    return low < 0 && high > 0;
}

bool TestPairWithoutSharedEdge(Search type, PotentialIntersection& record, double tol) {
    // The margin on one box is enough to let pairs within the tolerance through; on both it would
    // count twice.
    if (!BoxOf(*record.First, tol).Intersects(BoxOf(*record.Second, 0.0), false)) return false;
    // At a tilt of a hundredth of a degree, a triangle 1000 long still rises by about 0.17. So
    // parallel ones also count as crossing if each has corners on both sides of the other's plane.
    const bool isCrossing = !record.Parallel ||  // large triangles cross deeply though they are hardly tilted
                            (IsParted(*record.First, record.PlanePointSecond, record.NormalSecond, tol) &&
                             IsParted(*record.Second, record.PlanePointFirst, record.NormalFirst, tol));
    if (isCrossing) return Asks(type, Search::Crossing) && ComputeCrossingContact(record, tol);
    if (!IsOrientationAsked(type, record)) return false;
    const GVector3 offset = record.Second->Corner(0) - record.First->Corner(0);
    // One corner near the other triangle's plane is enough; the pair is given up only if both
    // distances exceed the tolerance.
    if (std::abs(Dot(offset, record.NormalFirst)) > tol && std::abs(Dot(offset, record.NormalSecond)) > tol)
        return false;
    return ComputeCoplanarContact(record, tol);
}

bool TestPairWithSharedVertices(PotentialIntersection& record, SharedVertices shared, const std::array<int, 2>& onFirst,
                                const std::array<int, 2>& onSecond, double tol) {
    // Neighbours at an angle meet in what they share, which is no contact.
    if (!record.Parallel) return false;
    if (shared == SharedVertices::Edge) {
        const GPointDouble& a = record.First->Corner(onFirst[0]);
        const GVector3 edge = record.First->Corner(onFirst[1]) - a;
        // The corner numbers add up to 3, so the third is what the other two leave: 3 - 0 - 2 = 1.
        const GVector3 toFirstApex = record.First->Corner(3 - onFirst[0] - onFirst[1]) - a;
        const GVector3 toSecondApex = record.Second->Corner(3 - onSecond[0] - onSecond[1]) - a;
        // The cross products point opposite ways if the apexes are on different sides of the edge,
        // as in a flat surface. On the same side, one triangle is folded onto the other.
        if (Dot(Cross(edge, toFirstApex), Cross(edge, toSecondApex)) < 0.0) return false;  // side by side
    }
    // Tells ComputeCoplanarContact that a single point is only the shared vertex and doesn't
    // count.
    if (shared == SharedVertices::One) record.Type = ContactType::CoplanarAtVertex;
    return ComputeCoplanarContact(record, tol);
}

}  // namespace

bool AreParallel(const GVector3& firstNormal, const GVector3& secondNormal) {
    constexpr double LeastCosine = 0.9999999847;  // of a hundredth of a degree
    return GVector3::IsCollinear(firstNormal, secondNormal, LeastCosine);
}

// Needs a unit normal about which the corners run counterclockwise; with the opposite one, points
// inside are refused. The tolerance applies to the height only: sideways, a point on an edge is
// still in, and one just beyond it is out.
bool IsPointInTriangle(const Triangle& triangle, const GVector3& unitNormal, const GPointDouble& point, double tol) {
    if (!(std::abs(Dot(point - triangle.Corner(0), unitNormal)) <= tol)) return false;
    for (int k = 0; k < 3; ++k) {
        const GPointDouble& corner = triangle.Corner(k);
        if (Dot(Cross(triangle.Corner(NextCorner(k)) - corner, point - corner), unitNormal) < 0.0) return false;
    }
    return true;
}

// Vertices are shared only if they are the same object; the tolerance serves just to compare
// directions. The corners are written in pairs, so that entry n of both arrays means the same
// vertex or aligned edge, and -1 means none.
SharedVertices ClassifySharedVertices(const Triangle& first, const Triangle& second, std::array<int, 2>& outFirst,
                                      std::array<int, 2>& outSecond, double tol) {
    outFirst = outSecond = {-1, -1};
    for (int i = 0; i < 3; ++i) {
        const int j = second.FindVertexIndex(first.Vertex[i]);
        if (j < 0) continue;
        outFirst[0] = i, outSecond[0] = j;
        // The second triangle may run through the common edge either way, so both neighbours of j
        // are tried. Asking only for the next corner of the first triangle is enough: an edge
        // between corners 2 and 0 is found at i = 2.
        for (const int k : {NextCorner(j), PreviousCorner(j)}) {
            if (first.Vertex[NextCorner(i)] != second.Vertex[k]) continue;
            outFirst[1] = NextCorner(i), outSecond[1] = k;
            return first.Vertex[PreviousCorner(i)] == second.Vertex[3 - j - k] ? SharedVertices::All
                                                                               : SharedVertices::Edge;
        }
    }
    if (outFirst[0] < 0) return SharedVertices::None;

    const GPointDouble& shared = first.Corner(outFirst[0]);
    for (const int a : {NextCorner(outFirst[0]), PreviousCorner(outFirst[0])})
        for (const int b : {NextCorner(outSecond[0]), PreviousCorner(outSecond[0])}) {
            if (!IsAligned({shared, first.Corner(a), second.Corner(b)}, tol)) continue;
            outFirst[1] = a, outSecond[1] = b;
            // Edges on one line that leave the vertex in the same direction overlap. Those that
            // leave in opposite directions only continue each other, so the pair counts as one
            // with a plain common vertex.
            const bool isSameWay = Dot(first.Corner(a) - shared, second.Corner(b) - shared) >= 0.0;
            return isSameWay ? SharedVertices::OneWithAlignedEdges : SharedVertices::One;
        }
    return SharedVertices::One;
}

PotentialIntersection MakeCandidate(const Triangle& a, const Triangle& b, double tol) {
    // Ordered by table index, so that a pair gives the same record whichever triangle is named
    // first.
    const Triangle &first = a.TableIndex <= b.TableIndex ? a : b, &second = &first == &a ? b : a;
    PotentialIntersection record;
    record.First = &first;
    record.Second = &second;
    record.PlanePointFirst = first.Corner(0);
    record.PlanePointSecond = second.Corner(0);
    record.NormalFirst = first.GetNormal(0).Normalized();
    record.NormalSecond = second.GetNormal(0).Normalized();
    record.Parallel = AreParallel(record.NormalFirst, record.NormalSecond);

    std::array<int, 2> onFirst, onSecond;
    const SharedVertices shared = ClassifySharedVertices(first, second, onFirst, onSecond, tol);
    // The order matters: aligned edges go before parallel planes, and what remains with one shared
    // vertex is at an angle. Neighbours over an edge that aren't parallel keep the type that a new
    // record has.
    if (shared == SharedVertices::All)
        record.Type = ContactType::SameVertices;
    else if (shared == SharedVertices::OneWithAlignedEdges)
        record.Type = ContactType::AlignedAtVertex;
    else if (shared != SharedVertices::None && record.Parallel)
        record.Type = ContactType::ParallelNeighbours;
    else if (shared == SharedVertices::One)
        record.Type = ContactType::AngledAtVertex;
    return record;
}

bool TestCandidate(ComputeIntersectionTriTriType type, PotentialIntersection& record, double tol) {
    if (!record.First || !record.Second) return false;
    // Such pairs share a vertex but may also meet elsewhere, so they get the full test.
    if (record.Type == ContactType::AngledAtVertex || record.Type == ContactType::AlignedAtVertex)
        return TestPairWithoutSharedEdge(type, record, tol);
    // As two slivers of a flat fan do, of which there may be millions.
    constexpr double Safety = 10.0;  // for all that is computed on the way to a contact
    if (record.Type == ContactType::ParallelNeighbours &&
        Data::Surface::Details::ArePartedInTheMiddle(*record.First, *record.Second, Safety * tol))
        return false;
    // The record doesn't hold the shared corners, so they are found anew.
    std::array<int, 2> onFirst, onSecond;
    const SharedVertices shared = ClassifySharedVertices(*record.First, *record.Second, onFirst, onSecond, tol);
    if (shared == SharedVertices::None) return TestPairWithoutSharedEdge(type, record, tol);
    // What shares vertices here can only be a coplanar contact, so the orientation decides whether
    // it was asked for before any geometry is computed.
    return IsOrientationAsked(type, record) && TestPairWithSharedVertices(record, shared, onFirst, onSecond, tol);
}

}  // namespace SelfIntersection
}  // namespace kyl::Algo::MeshHealing::Details
