// From a triangle or vertex near the wanted place, the walk goes to whichever neighbour is closer, until none is.
// Neighbours are those across the edges, those around a corner and, on request, those along a border. It ends in a
// local minimum, so the start should be near.
#include "kyl/data/surface/query/ClosestTriangleWalk_internal.h"

#include <limits>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr int MostMoves = 100'000, LongestBorder = 1'000'000;  // end walks over broken links that go in circles
constexpr int FirstCorner = Triangle::Location::FirstCorner;

using EdgeTest = std::function<bool(const Triangle&, int)>;

class Walk {
public:
    Walk(const GPointDouble& p, double goodEnough) : m_Point(p), m_GoodEnough(goodEnough) {}
    Walk(const GPointDouble& p, double goodEnough, const EdgeTest* isClosed)
        : m_Point(p), m_GoodEnough(goodEnough), m_IsClosed(isClosed), m_IsThorough(true) {}

    // These tell whether they came closer.
    bool Try(Triangle* t) {
        if (!t || t == m_Best || t == m_Former) return false;
        signed char where = Triangle::Location::Inside;
        GVector3 normal;
        const double square = t->SquareDistPtTri(m_Point, where, normal, m_Square);
        if (!(square < m_Square)) return false;
        m_Former = m_Best;
        m_Best = t;
        m_Where = where;
        m_Square = square;
        return true;
    }
    bool TryFan(const Triangle* start, const MeshVertex* v) {
        const Triangle* const before = m_Best;
        if (m_IsClosed) {
            TryOpenPartOfFan(start, v);
            return m_Best != before;
        }
        Primitive::WalkFan(
            start, v, [this](Triangle& t, int) { return Try(&t) && IsDone(); }, true);
        return m_Best != before;
    }

    Triangle* Finish(bool alongBorders, int& where, double& squareDistance) {
        for (int moves = 0; m_Best && !IsDone() && Move(alongBorders);)
            if (++moves == MostMoves) m_Best = nullptr;
        where = m_Best ? m_Where : -1;
        squareDistance = m_Square;
        return m_Best;
    }

private:
    bool IsDone() const { return m_Square <= m_GoodEnough; }
    bool IsOpen(const Triangle& t, int edge) const { return !m_IsClosed || !(*m_IsClosed)(t, edge); }
    void TryOpenPartOfFan(const Triangle* start, const MeshVertex* v) {
        for (const bool isForward : {true, false}) {
            Primitive::TriangleFanCursor at(start, v);
            do {
                const int edge = isForward ? at.GetCorner() : PreviousCorner(at.GetCorner());
                if (!IsOpen(*at.GetTriangle(), edge)) break;
                at.Step(edge);
            } while (at.IsInside() && at.GetTriangle() != start && !(Try(at.GetTriangle()) && IsDone()));
        }
    }
    bool IsAtCorner() const { return m_Where >= FirstCorner && m_Where < FirstCorner + 3; }

    int FreeEdge() const {  // on which the nearest point lies, or -1
        if (!IsAtCorner())
            return m_Where >= 0 && m_Where < Triangle::Location::FirstCorner && !m_Best->Neighbor[m_Where] ? m_Where
                                                                                                           : -1;
        for (const int edge : {m_Where - FirstCorner, PreviousCorner(m_Where - FirstCorner)})
            if (!m_Best->Neighbor[edge]) return edge;
        return -1;
    }

    // Across the edge where the nearest point lies: mostly the way, as long as there is one.
    bool MoveOn() {
        const Triangle* const from = m_Best;
        if (m_Where < 0) return false;
        if (!IsAtCorner()) return IsOpen(*from, m_Where) && Try(from->Neighbor[m_Where]);
        const int corner = m_Where - FirstCorner;
        return (IsOpen(*from, corner) && Try(from->Neighbor[corner])) ||
               (IsOpen(*from, PreviousCorner(corner)) && Try(from->Neighbor[PreviousCorner(corner)]));
    }

    bool Move(bool alongBorders) {
        if (m_IsThorough && MoveOn()) return true;
        const Triangle* const from = m_Best;
        for (int k = 0; k < 3; ++k)
            if (IsOpen(*from, k)) Try(from->Neighbor[k]);
        if (m_Best != from || (IsAtCorner() && TryFan(from, from->Vertex[m_Where - FirstCorner]))) return true;
        if (m_IsThorough && m_Where >= 0 && m_Where < FirstCorner)  // a triangle without area may lie behind the edge
            for (const int corner : {int(m_Where), NextCorner(m_Where)})
                if (TryFan(from, from->Vertex[corner])) return true;
        return alongBorders && m_Square > Math::Utility::s_AbsoluteAccuracySquare && FreeEdge() >= 0 && TryBorder();
    }

    bool TryBorder() {
        Triangle *const start = m_Best, *t = start;
        const int first = FreeEdge();
        const auto squareTo = [&](int corner) { return (start->Corner(corner) - m_Point).SquareLength(); };
        const bool forwards = squareTo(NextCorner(first)) < squareTo(first);
        auto edge = static_cast<signed char>(first);
        for (int steps = 0; steps < LongestBorder; ++steps) {
            const auto pivot = short(forwards ? NextCorner(edge) : edge);
            signed char corner = 0;
            if (GPolyhedron2::NextFacetOnContour(t, edge, pivot, t, edge, corner, nullptr,
                                                 GPolyhedron2::BorderWalkMode::AcceptNoDamage) !=
                GPolyhedron2::BorderWalkResult::Found)
                break;
            if ((t == start && edge == first) || (Try(t) && (IsDone() || FreeEdge() < 0))) break;
        }
        return m_Best != start;
    }

    const GPointDouble& m_Point;
    const double m_GoodEnough;
    const EdgeTest* const m_IsClosed = nullptr;  // null: all edges are open
    const bool m_IsThorough = false;
    Triangle *m_Best = nullptr, *m_Former = nullptr;  // the one that was the best before is farther
    int m_Where = Triangle::Location::Inside;
    double m_Square = std::numeric_limits<double>::max();
};

}  // namespace

Triangle* ClosestTriangleWalkFromVertex(const GPointDouble& p, const MeshVertex& start, double goodEnough, int& where,
                                        double& squareDistance) {
    Walk walk(p, goodEnough);
    walk.TryFan(start.TriUsing, &start);
    return walk.Finish(false, where, squareDistance);
}

Triangle* ClosestTriangleWalkFromTriangle(const GPointDouble& p, Triangle* start, double goodEnough, bool alongBorders,
                                          int& where, double& squareDistance) {
    Walk walk(p, goodEnough);
    walk.Try(start);
    return walk.Finish(alongBorders, where, squareDistance);
}

Triangle* ClosestTriangleWalkInRegion(const GPointDouble& p, Triangle* start, double goodEnough,
                                      const EdgeTest& isClosed, double& squareDistance) {
    int where = 0;
    Walk walk(p, goodEnough, isClosed ? &isClosed : nullptr);
    walk.Try(start);
    return walk.Finish(false, where, squareDistance);
}

}  // namespace kyl::Data::Surface
