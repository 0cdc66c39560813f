// The points are sorted and triangulated by divide and conquer (Guibas and Stolfi), which needs no enclosing triangle
// and so knows no scale. Then each constraint deletes the edges that it crosses, and the polygons on its two sides are
// filled with Delaunay triangles again (Anglada). All sides are decided by the exact predicates.
#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <numeric>

#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Algo::Reconstruction {

using Math::Algebra::Point2D;
using ExitCode = ConstrainedDelaunay2D::ExitCode;
using Output = ConstrainedDelaunay2D::Output;

namespace {

using Vertex = std::uint32_t;
using Edge = std::uint32_t;  // directed; the two directions of an edge are numbered side by side
constexpr std::uint32_t None = ~0u;

Edge Back(Edge e) { return e ^ 1; }

// Edges in the plane, each of which knows its neighbours in the ring around its start. Faces aren't stored.
class PlanarGraph {
public:
    explicit PlanarGraph(std::size_t vertexCount) : m_EdgeAt(vertexCount, None) { m_Edges.reserve(6 * vertexCount); }

    Edge EdgeLimit() const { return Edge(m_Edges.size()); }  // all edges lie below it, deleted ones among them
    bool Exists(Edge e) const { return From(e) != None; }
    Edge EdgeAt(Vertex v) const { return m_EdgeAt[v]; }
    Vertex From(Edge e) const { return m_Edges[e].From; }
    Vertex To(Edge e) const { return From(Back(e)); }
    Edge TurnLeft(Edge e) const { return m_Edges[e].Left; }  // around its start
    Edge TurnRight(Edge e) const { return m_Edges[e].Right; }
    Edge Next(Edge e) const { return TurnRight(Back(e)); }  // along the face on its left
    Edge Previous(Edge e) const { return Back(TurnLeft(e)); }
    bool IsFixed(Edge e) const { return m_Edges[e].IsFixed; }
    void Fix(Edge e) { m_Edges[e].IsFixed = m_Edges[Back(e)].IsFixed = true; }

    Edge Add(Vertex from, Vertex to) {  // in no ring yet
        if (m_Free.empty()) {
            m_Free.push_back(EdgeLimit());
            m_Edges.resize(m_Edges.size() + 2);
        }
        const Edge e = m_Free.back();
        m_Free.pop_back();
        for (const auto& [half, v] : {std::pair(e, from), {Back(e), to}}) {
            m_Edges[half] = {v, half, half};
            m_EdgeAt[v] = half;
        }
        return e;
    }

    // Joins the rings of two edges, or parts them when they are in one.
    void Splice(Edge a, Edge b) {
        std::swap(m_Edges[a].Left, m_Edges[b].Left);
        m_Edges[TurnLeft(a)].Right = a;
        m_Edges[TurnLeft(b)].Right = b;
    }

    // From the end of a to the start of b; the three then have one face on their left.
    Edge Connect(Edge a, Edge b) {
        const Edge e = Add(To(a), From(b));
        Splice(e, Next(a));
        Splice(Back(e), b);
        return e;
    }

    void Delete(Edge e) {
        assert(!IsFixed(e));
        for (const Edge half : {e, Back(e)}) {
            m_EdgeAt[From(half)] = TurnRight(half);
            Splice(half, TurnRight(half));
            m_Edges[half].From = None;
        }
        m_Free.push_back(e);
    }

private:
    struct Record {
        Vertex From = None;
        Edge Left = None, Right = None;
        bool IsFixed = false;
    };
    std::vector<Record> m_Edges;
    std::vector<Edge> m_EdgeAt, m_Free;
};

class Triangulation : private PlanarGraph {
public:
    // Two points or more, all different, sorted by x and then y.
    explicit Triangulation(const std::vector<Point2D>& points) : PlanarGraph(points.size()), m_Points(points) {
        assert(points.size() >= 2 &&
               std::ranges::adjacent_find(points, std::not_fn(std::less<Point2D>())) == points.end());
        m_Outside = Back(Triangulate(0, Vertex(points.size())).First);
    }

    // False when an earlier constraint is in the way.
    bool Constrain(Vertex a, Vertex b) {
        while (a != b) {
            const Edge e = EdgeTowards(a, b);
            if (e == None) return false;
            Fix(e);
            a = To(e);
        }
        return true;
    }

    // Takes away flat triangles from the outline, as long as no vertex and no constraint loses its last triangle.
    void PeelSlivers(double height) {
        std::vector<bool> isOnOutline(m_Points.size());
        std::vector<Edge> outline;  // with the inside on their left
        outline.reserve(m_Points.size());
        for (Edge e = m_Outside; outline.empty() || e != m_Outside; e = Next(e)) {
            outline.push_back(Back(e));
            isOnOutline[From(e)] = true;
        }
        while (!outline.empty()) {
            const Edge e = outline.back();
            outline.pop_back();
            const Vertex tip = To(Next(e));
            const Point2D &a = m_Points[From(e)], &b = m_Points[To(e)], &p = m_Points[tip];
            const bool isSliver = Dot(a - p, b - p) < 0.0 && Cross(b - a, p - a) <= height * (b - a).Length();
            if (!isSliver || IsFixed(e) || isOnOutline[tip]) continue;
            isOnOutline[tip] = true;
            outline.insert(outline.end(), {Back(Next(e)), Back(Previous(e))});
            Delete(e);
        }
    }

    template <class Visit>
    void ForEachTriangle(const Visit& visit) const {
        for (Edge e = 0; e < EdgeLimit(); ++e) {
            if (!Exists(e) || !HasTriangle(e) || Next(e) < e || Previous(e) < e) continue;
            const Vertex a = From(e), b = To(e), c = To(Next(e));
            if (Side(a, b, c) > 0) visit(a, b, c);  // the outside may have three edges, too
        }
    }

private:
    // Of a convex hull: the edge that leaves the first vertex anticlockwise, and the one that leaves the last
    // clockwise.
    struct Hull {
        Edge First, Last;
    };

    int Side(Vertex a, Vertex b, Vertex p) const {  // 1 on the left
        if (p == a || p == b) return 0;             // to find that out from the places takes long
        return Math::Utility::Predicates::Orient(m_Points[a], m_Points[b], m_Points[p]);
    }
    int Side(Edge e, Vertex p) const { return Side(From(e), To(e), p); }
    bool IsInCircle(Edge e, Vertex c, Vertex p) const {
        if (p == From(e) || p == To(e) || p == c) return false;
        using Math::Utility::Predicates::PointInTriangleCircumCircle;
        return PointInTriangleCircumCircle(m_Points[From(e)], m_Points[To(e)], m_Points[c], m_Points[p]) > 0;
    }
    bool HasTriangle(Edge e) const { return Next(Next(Next(e))) == e; }

    Hull Triangulate(Vertex begin, Vertex end) {
        if (end - begin > 3) {
            const Vertex middle = begin + (end - begin) / 2;
            const Hull left = Triangulate(begin, middle);
            return Merge(left, Triangulate(middle, end));
        }
        const Edge a = Add(begin, begin + 1);
        if (end - begin == 2) return {a, Back(a)};
        const Edge b = Add(begin + 1, begin + 2);
        Splice(Back(a), b);
        const int turn = Side(a, begin + 2);
        if (turn == 0) return {a, Back(b)};
        const Edge c = Connect(b, a);
        return turn > 0 ? Hull{a, Back(b)} : Hull{Back(c), c};
    }

    // Zips two triangulations together, from their lower common tangent upwards.
    Hull Merge(Hull left, Hull right) {
        for (;;) {
            if (Side(left.Last, From(right.First)) > 0)
                left.Last = Next(left.Last);
            else if (Side(right.First, From(left.Last)) < 0)
                right.First = TurnLeft(Back(right.First));
            else
                break;
        }
        Edge base = Connect(Back(right.First), left.Last);  // from right to left
        const Hull whole{From(left.Last) == From(left.First) ? Back(base) : left.First,
                         From(right.First) == From(right.Last) ? base : right.Last};
        for (;;) {
            const Edge l = Candidate(base, TurnLeft(Back(base)), &PlanarGraph::TurnLeft);
            const Edge r = Candidate(base, TurnRight(base), &PlanarGraph::TurnRight);
            if (l == None && r == None) return whole;
            const bool takesRight = l == None || (r != None && IsInCircle(base, To(l), To(r)));
            base = takesRight ? Connect(r, Back(base)) : Connect(Back(base), Back(l));
        }
    }

    // The first edge at one end of the base that can stay in a triangle above it; those before it are deleted.
    Edge Candidate(Edge base, Edge e, Edge (PlanarGraph::*turn)(Edge) const) {
        if (Side(base, To(e)) >= 0) return None;
        while (IsInCircle(base, To(e), To((this->*turn)(e)))) Delete(std::exchange(e, (this->*turn)(e)));
        return Side(base, To(e)) < 0 ? e : None;
    }

    // The edge from a to the first vertex on the way to b, which is made if need be. None when a constraint crosses it.
    Edge EdgeTowards(Vertex a, Vertex b) {
        Edge start = EdgeAt(a);
        for (;; start = TurnLeft(start)) {
            const int side = Side(a, b, To(start));
            if (side == 0 && (To(start) > a) == (b > a)) return start;  // along a line, vertices are in order
            if (side < 0 && Side(a, b, To(TurnLeft(start))) > 0) break;
        }
        std::vector<Edge> crossed;  // each from the right of the way to its left
        Edge arrival = Next(start);
        for (int side = 1; side != 0; side = Side(a, b, To(arrival))) {
            crossed.push_back(side > 0 ? arrival : Next(arrival));
            if (IsFixed(crossed.back())) return None;
            arrival = Next(Back(crossed.back()));
        }
        for (const Edge e : crossed) Delete(e);
        const Edge made = Back(Connect(arrival, start));
        Fill(made);
        Fill(Back(made));
        return made;
    }

    // Triangulates the face on the left of an edge from which all of its vertices can be seen.
    void Fill(Edge side) {
        for (std::vector<Edge> bases{side}; !bases.empty();) {
            const Edge base = bases.back(), first = Next(base), last = Previous(base);
            bases.pop_back();
            Edge toTip = first;
            for (Edge e = Next(first); e != last; e = Next(e))
                if (IsInCircle(base, To(toTip), To(e))) toTip = e;
            const Edge fromTip = Next(toTip);
            if (toTip != first) bases.push_back(Connect(toTip, first));
            if (fromTip != last) bases.push_back(Connect(last, fromTip));
        }
    }

    const std::vector<Point2D>& m_Points;
    Edge m_Outside;  // has the outside on its left, until slivers are peeled
};

// The different places of the points, in order.
struct Places {
    explicit Places(const std::vector<Point2D>& points) : OfPoint(points.size()) {
        const std::less<Point2D> isBefore;
        std::vector<std::uint32_t> order(points.size());
        std::iota(order.begin(), order.end(), 0u);
        std::ranges::sort(order, [&](std::uint32_t i, std::uint32_t j) {
            return isBefore(points[i], points[j]) || (i < j && !isBefore(points[j], points[i]));
        });
        Sorted.reserve(points.size());
        FirstPoint.reserve(points.size());
        for (const std::uint32_t i : order) {
            if (Sorted.empty() || isBefore(Sorted.back(), points[i])) {
                Sorted.push_back(points[i]);
                FirstPoint.push_back(i);
            }
            OfPoint[i] = Vertex(Sorted.size() - 1);
        }
    }
    double Size() const {
        const auto [low, high] = std::ranges::minmax(Sorted, {}, &Point2D::y);
        return std::max(Sorted.back().x - Sorted.front().x, high.y - low.y);
    }

    std::vector<Point2D> Sorted;
    std::vector<std::uint32_t> FirstPoint;
    std::vector<Vertex> OfPoint;
};

Result<Output, ExitCode> Run(const ConstrainedDelaunay2D::Input& iParam) {
    constexpr double Rounding = 1e-9;  // of the size: what is left of a double in a small figure in map coordinates
    if (iParam.Points.size() < 3) return {{}, ExitCode::NotEnoughPoints};
    for (const auto& [a, b] : iParam.Edges)
        if (std::max(a, b) >= iParam.Points.size()) return {{}, ExitCode::IndexOutOfRange};
    for (const Point2D& p : iParam.Points)
        if (!std::isfinite(p.x) || !std::isfinite(p.y)) return {{}, ExitCode::InvalidPoint};

    const Places places(iParam.Points);
    Output output;
    if (places.Sorted.size() >= 3) {
        Triangulation triangulation(places.Sorted);
        for (const auto& [a, b] : iParam.Edges)
            if (!triangulation.Constrain(places.OfPoint[a], places.OfPoint[b]))
                return {{}, ExitCode::ConstraintMissing};
        triangulation.PeelSlivers(Rounding * places.Size());
        triangulation.ForEachTriangle([&](Vertex a, Vertex b, Vertex c) {
            output.Triangles.push_back({places.FirstPoint[a], places.FirstPoint[b], places.FirstPoint[c]});
        });
    }
    if (output.Triangles.empty() && !iParam.Edges.empty()) return {{}, ExitCode::ConstraintMissing};
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ConstrainedDelaunay2D::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction
