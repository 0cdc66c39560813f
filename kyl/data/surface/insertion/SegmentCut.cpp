// Segment insertion as in a constrained Delaunay triangulation: a straight walk finds the triangles that the segment
// crosses, and the two half-holes that they leave are triangulated anew. All of it happens in a view, in which each
// vertex has one pair of coordinates; sides and circles are decided exactly on these.
//
// Each corner of a half-hole sees the segment along an edge that was crossed. Such a polygon is triangulated by one
// Graham scan (Toussaint and Avis, edge-visible polygons), even if it runs out to a vertex and back along one edge.
// Lawson's flips then make the triangles Delaunay. The mesh is touched only when both halves are known to be good.
#include "kyl/data/surface/insertion/SegmentCut_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Data::Surface::Details {

using Math::Algebra::Point2D;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Math::Utility::Predicates::Orient;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Ending = Strip::Ending;

std::optional<SegmentView> SegmentView::Along(const GVector3& normal, const GPointDouble& from,
                                              const GPointDouble& to) {
    GVector3 left;
    if (left.VectProdParal(normal, to - from)) return std::nullopt;
    SegmentView view{from, {}, left.Normalized(), normal.Normalized()};
    view.Forward = Cross(view.Left, view.Up);
    view.Length = view(to).x;
    if (!(view.Length > 0.0)) return std::nullopt;
    return view;
}

bool SegmentView::IsOnTheWay(const GPointDouble& p) const {
    const Point2D at = (*this)(p);
    return at.x > 0.0 && at.x < Length + s_AbsoluteAccuracy && std::abs(at.y) < s_AbsoluteAccuracy;
}

double ContourSegment::SquareDistanceFromLine(const GPointDouble& p) const {
    return Cross(p - P, Q - P).SquareLength() / (Q - P).SquareLength();
}

double ContourSegment::SquareReach(const SegmentView& view) const {
    return Cross(Q - P, view.Up).SquareLength() / 10000.0;
}

bool EndsSurface(const Triangle& t, int edge) {
    return !t.Neighbor[edge] || t.Neighbor[edge]->Flags & Triangle::InternalFlag;
}

bool IsAtEndOfSurface(const MeshVertex* v) {
    bool isAtEnd = false;
    Primitive::WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) {
        return isAtEnd = corner < 0 || EndsSurface(t, corner) || EndsSurface(t, PreviousCorner(corner));
    });
    return isAtEnd;
}

Triangle* FindTriangleWithEdge(const MeshVertex* a, const MeshVertex* b) {
    Triangle* found = nullptr;
    for (const MeshVertex* const end : {a, b}) {
        Primitive::WalkFan(end->TriUsing, end, [&](Triangle& t, int) {
            const int corner = t.FindVertexIndex(a);
            if (corner >= 0 && t.Vertex[NextCorner(corner)] == b) found = &t;
            return found != nullptr;
        });
        if (found) break;
    }
    return found;
}

// ---- The walk

namespace {

// Where the segment's line crosses an edge whose ends lie on both sides of it.
GPointDouble Crossing(const SegmentView& view, const GPointDouble& a, const GPointDouble& b) {
    const double ya = view(a).y, yb = view(b).y;
    return a + (b - a) * (ya / (ya - yb));
}

int TurnOf(const Triangle& t, const SegmentView& view) {
    return Orient(view(t.Corner(0)), view(t.Corner(1)), view(t.Corner(2)));
}

// Such a triangle turns whichever way rounding has it, and is no fold.
bool HasNoHeight(const Triangle& t) { return 2.0 * t.GetArea() < s_AbsoluteAccuracy * t.LongestEdge(); }

// The triangle through which the segment leaves its start; of several layers, the one that lies most in its direction.
Triangle* FirstTriangle(const MeshVertex& start, const std::vector<Triangle*>& star, const SegmentView& view,
                        const ContourSegment& segment) {
    Triangle* best = nullptr;
    double bestAlignment = 0.0;
    for (Triangle* const t : star) {
        const int corner = t->FindVertexIndex(&start);
        if (corner < 0) continue;
        const GPointDouble &a = t->Corner(NextCorner(corner)), &b = t->Corner(PreviousCorner(corner));
        const int turn = TurnOf(*t, view);
        if (!(turn * view(a).y < 0.0 && turn * view(b).y > 0.0)) continue;
        const double alignment = Dot((Crossing(view, a, b) - start.Position).Normalized(), segment.Q - segment.P);
        if (best && alignment <= bestAlignment) continue;
        best = t;
        bestAlignment = alignment;
    }
    return best;
}

bool MayPass(const MeshVertex& v, const ContourSegment& segment) {
    return segment.VertexPassMode == GPolyhedron::VertexPass::Any ||
           (segment.VertexPassMode == GPolyhedron::VertexPass::Close &&
            segment.SquareDistanceFromLine(v.Position) < s_AbsoluteAccuracySquare);
}

// The new vertex is seen at the crossing. It lies on the segment, or halfway to it when the edge is another contour's.
std::optional<GPointDouble> SplitPoint(const GPointDouble& crossing, bool isMarked, const SegmentView& view,
                                       const ContourSegment& segment) {
    if (segment.EdgeSplitMode == GPolyhedron::EdgeSplit::Never) return std::nullopt;
    // On a curved mesh, the chain may see the segment's start ahead of it.
    const double startX = view(segment.P).x;
    const double share = std::clamp((view(crossing).x - startX) / (view.Length - startX), 0.0, 1.0);
    const double height = Dot((segment.P - crossing) + (segment.Q - segment.P) * share, view.Up);
    if (segment.EdgeSplitMode == GPolyhedron::EdgeSplit::Close && height * height > segment.SquareReach(view))
        return std::nullopt;
    const GPointDouble point = crossing + view.Up * (isMarked ? height / 2.0 : height);
    if (!point.IsValid() || (point - view.Origin).SquareLength() < s_AbsoluteAccuracySquare) return std::nullopt;
    return point;
}

// Goes on from the first triangle, across the edge between the last vertices of both sides.
Ending Walk(Strip& strip, const ContourSegment& segment) {
    const SegmentView& view = strip.View;
    for (std::uint32_t steps = strip.Triangles[0]->Owner->Triangles.size(); steps > 0; --steps) {
        const Triangle& t = *strip.Triangles.back();
        const int edge = t.FindVertexIndex(strip.Right.back());
        assert(edge >= 0);
        const GPointDouble crossing = Crossing(view, strip.Right.back()->Position, strip.Left.back()->Position);
        if (view(crossing).x > view.Length + s_AbsoluteAccuracy) return Ending::InTriangle;

        Triangle* const next = t.Neighbor[edge];
        const int back = next ? EdgeBack(t, edge) : -1;
        if (next && (back < 0 || next->Vertex[back] != strip.Left.back())) return Ending::Blocked;
        if (EndsSurface(t, edge) || t.GetAttribEdge(edge)) {
            const std::optional<GPointDouble> point = SplitPoint(crossing, t.GetAttribEdge(edge), view, segment);
            if (!point) return Ending::Blocked;
            strip.SplitPoint = *point;
            return Ending::AtEdge;
        }
        if (next == strip.Triangles[0]) return Ending::Blocked;
        strip.Triangles.push_back(next);  // also a fold: its normal tells how to get a better view
        if (TurnOf(*next, view) <= 0 && !HasNoHeight(*next)) return Ending::Blocked;

        MeshVertex* const v = next->Vertex[PreviousCorner(back)];
        const bool isAtQ = (v->Position - segment.Q).SquareLength() <= s_AbsoluteAccuracySquare;
        if (isAtQ || view.IsOnTheWay(v->Position)) {
            strip.EndVertex = v;
            return isAtQ || MayPass(*v, segment) ? Ending::AtVertex : Ending::Blocked;
        }
        const Point2D at = view(v->Position);
        if (!(std::abs(at.y) > 0.0)) return at.x > 0.0 ? Ending::InTriangle : Ending::Blocked;
        (at.y > 0.0 ? strip.Left : strip.Right).push_back(v);
    }
    return Ending::Blocked;
}

}  // namespace

Strip FindStrip(MeshVertex& start, const std::vector<Triangle*>& star, const SegmentView& view,
                const ContourSegment& segment) {
    Strip strip;
    strip.View = view;
    Triangle* const first = FirstTriangle(start, star, view, segment);
    if (!first || first->Flags & Triangle::InternalFlag) return strip;
    if (TurnOf(*first, view) < 0) strip.View.Left = -view.Left;
    const int corner = first->FindVertexIndex(&start);
    assert(corner >= 0);
    strip.Triangles = {first};
    strip.Right = {&start, first->Vertex[NextCorner(corner)]};
    strip.Left = {&start, first->Vertex[PreviousCorner(corner)]};
    strip.End = Walk(strip, segment);
    return strip;
}

// ---- The new triangles

namespace {

using Corners = std::array<MeshVertex*, 3>;
using Edge = std::pair<const MeshVertex*, const MeshVertex*>;

// A polygon that turns anticlockwise, and whose corners all see the side from the last one to the first.
class HalfHole {
public:
    HalfHole(std::vector<MeshVertex*> corners, const SegmentView& view) : m_Corners(std::move(corners)) {
        for (const MeshVertex* const v : m_Corners) m_Places.push_back(view(v->Position));
    }

    // Appends the triangles. False when the polygon is not as it should be.
    bool Triangulate(std::vector<Corners>& triangles) {
        const auto count = Index(m_Corners.size());
        std::vector<Index> open;
        for (Index c = 0; c < count; open.push_back(c++)) {
            while (open.size() >= 2 && IsAnticlockwise(open[open.size() - 2], open.back(), c)) {
                const Index a = open[open.size() - 2], b = open.back();
                open.pop_back();
                Set(a, b, c);
                MakeDelaunay({{a, b}, {b, c}});
            }
        }
        if (open.size() != 2) return false;

        for (std::vector<Side> sides{{count - 1, 0}}; !sides.empty();) {
            const auto [high, low] = sides.back();
            sides.pop_back();
            if (high == low + 1) continue;
            const Index middle = m_Apex.at(Key(high, low));
            triangles.push_back({m_Corners[low], m_Corners[middle], m_Corners[high]});
            sides.insert(sides.end(), {{high, middle}, {middle, low}});
        }
        return true;
    }

private:
    using Index = std::uint32_t;
    using Side = std::pair<Index, Index>;

    static std::uint64_t Key(Index from, Index to) { return std::uint64_t{from} << 32 | to; }
    bool IsAnticlockwise(Index a, Index b, Index c) const { return Orient(m_Places[a], m_Places[b], m_Places[c]) > 0; }
    void Set(Index a, Index b, Index c) { m_Apex[Key(a, b)] = c, m_Apex[Key(b, c)] = a, m_Apex[Key(c, a)] = b; }

    void MakeDelaunay(std::vector<Side> doubtful) {
        using Math::Utility::Predicates::PointInTriangleCircumCircle;
        while (!doubtful.empty()) {
            const auto [a, b] = doubtful.back();
            doubtful.pop_back();
            const auto near = m_Apex.find(Key(a, b)), far = m_Apex.find(Key(b, a));
            if (near == m_Apex.end() || far == m_Apex.end()) continue;
            const Index c = near->second, d = far->second;
            if (!IsAnticlockwise(c, a, d) || !IsAnticlockwise(d, b, c) ||
                PointInTriangleCircumCircle(m_Places[a], m_Places[b], m_Places[c], m_Places[d]) <= 0)
                continue;
            m_Apex.erase(near);
            m_Apex.erase(far);
            Set(c, a, d);
            Set(d, b, c);
            doubtful.insert(doubtful.end(), {{c, a}, {a, d}, {d, b}, {b, c}});
        }
    }

    std::vector<MeshVertex*> m_Corners;
    std::vector<Point2D> m_Places;
    std::unordered_map<std::uint64_t, Index> m_Apex;  // the third corner of the triangle in which a side runs
};

// On a curved mesh, two corners of a half-hole may be joined behind it already.
bool DoublesAnEdge(const std::vector<Corners>& planned, const std::vector<Triangle*>& replaced) {
    std::set<Edge> old, met;
    for (const Triangle* const t : replaced)
        for (int k = 0; k < 3; ++k) old.emplace(t->Vertex[k], t->Vertex[NextCorner(k)]);
    for (const Corners& corners : planned) {
        for (int k = 0; k < 3; ++k) {
            const Edge edge(corners[k], corners[NextCorner(k)]);
            if (!met.insert(edge).second) return true;
            if (!old.contains(edge) && FindTriangleWithEdge(edge.first, edge.second)) return true;
        }
    }
    return false;
}

// Both sets of triangles have the same border.
void Replace(TrackedMesh& tracked, const std::vector<Triangle*>& old, const std::vector<Corners>& planned) {
    std::map<Edge, std::pair<Triangle*, int>> edges;
    std::vector<Triangle*> made;
    for (const Corners& corners : planned) {
        Triangle* const t = made.emplace_back(new Triangle(corners[0], corners[1], corners[2]));
        t->Flags |= old.front()->Flags & Triangle::ZoneFlag;
        for (int k = 0; k < 3; ++k) edges[{corners[k], corners[NextCorner(k)]}] = {t, k};
    }
    const RegionHeritage heritage(old);
    for (Triangle* const t : made) heritage.GiveTo(*t);
    const std::unordered_set<const Triangle*> isOld(old.begin(), old.end());
    for (const Triangle* const t : old) {
        for (int k = 0; k < 3; ++k) {
            const auto kept = edges.find({t->Vertex[k], t->Vertex[NextCorner(k)]});
            if (kept == edges.end()) continue;
            const auto [heir, edge] = kept->second;
            heir->SetAttribEdge(edge, t->GetAttribEdge(k));
            if (isOld.contains(t->Neighbor[k])) continue;  // the edge sticks into the strip
            Inherit(*heir, edge, *t, k);
            edges.erase(kept);
        }
    }
    for (const auto& [edge, side] : edges) {
        const auto other = edges.find({edge.second, edge.first});
        assert(other != edges.end());
        if (other != edges.end()) Link(side.first, side.second, other->second.first, other->second.second);
    }
    for (Triangle* const t : made) {
        for (MeshVertex* const v : t->Vertex) v->TriUsing = t;
        tracked.Add(t);
    }
    for (Triangle* const t : old) tracked.Delete(t);
}

}  // namespace

MeshVertex* CutStrip(TrackedMesh& tracked, const Strip& strip) {
    assert(strip.IsComplete());
    auto splitVertex = strip.End == Ending::AtEdge ? std::make_unique<MeshVertex>(strip.SplitPoint) : nullptr;
    MeshVertex* const end = splitVertex ? splitVertex.get() : strip.EndVertex;

    std::vector<MeshVertex*> right = strip.Right, left{end};
    right.push_back(end);
    left.insert(left.end(), strip.Left.rbegin(), strip.Left.rend());
    std::vector<Corners> planned;
    if (!HalfHole(std::move(right), strip.View).Triangulate(planned) ||
        !HalfHole(std::move(left), strip.View).Triangulate(planned) || DoublesAnEdge(planned, strip.Triangles))
        return nullptr;

    std::vector<Triangle*> old = strip.Triangles;
    if (splitVertex) {
        Triangle* const last = old.back();
        const int edge = last->FindVertexIndex(strip.Right.back());
        assert(edge >= 0);
        const Triangle* const beyond = last->Neighbor[edge];
        if (std::ranges::find(old, beyond) != old.end()) return nullptr;
        tracked.mesh.Vertices.RecordNewElm(splitVertex.release());
        old.push_back(SplitEdge(tracked, last, edge, *end).first);
    }
    Replace(tracked, old, planned);
    return end;
}

}  // namespace kyl::Data::Surface::Details
