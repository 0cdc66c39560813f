// The walk around a vertex, from triangle to triangle across the edges that meet there.
//
//     WalkFan(v->TriUsing, v, [&](Triangle& t, int corner) { area += t.GetArea(); });
#pragma once

#include <type_traits>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Primitive {

// Stands on a triangle and turns around one of its corners. A step is only taken to a neighbour that has the vertex,
// runs through the common edge the other way and links back. So a walk in one direction always ends: at a free edge,
// at a broken link, or where it began.
class TriangleFanCursor {
public:
    enum class State : std::uint8_t {
        Inside,  // on a triangle of the fan
        Border,  // stopped at a free edge: still on the last triangle, and GetCorner() is that edge
        Broken,  // the links contradict each other: no triangle, corner -1
    };

    // With byPosition, a triangle that doesn't have the vertex itself may have another one in its place. A triangle
    // without the vertex: the first step finds the fan broken.
    TriangleFanCursor(const Triangle* triangle, const MeshVertex* v, bool byPosition = false)
        : m_Triangle(const_cast<Triangle*>(triangle)), m_Vertex(v), m_ByPosition(byPosition) {
        if (triangle) m_Corner = static_cast<signed char>(CornerIn(*triangle));
    }

    // Where it stands. Links lead to triangles that may be changed, so that is what the walk gives out.
    Triangle* GetTriangle() const { return m_Triangle; }
    int GetCorner() const { return m_Corner; }  // the vertex in that triangle
    State GetState() const { return m_State; }
    bool IsInside() const { return m_State == State::Inside; }

    void Forward() { Step(m_Corner); }  // across the edge that starts at the vertex
    void Backward() { Step(m_Corner < 0 ? -1 : PreviousCorner(m_Corner)); }  // across the one that ends there
    void Step(int edge) {                                                    // one of these two
        if (!m_Triangle || edge < 0 || (edge != m_Corner && NextCorner(edge) != m_Corner)) return Break();
        Triangle* const next = m_Triangle->Neighbor[edge];
        if (!next) {
            m_Corner = static_cast<signed char>(edge);
            m_State = State::Border;
            return;
        }
        const int corner = CornerAcross(edge, *next);
        if (corner < 0 || next->Neighbor[edge == m_Corner ? PreviousCorner(corner) : corner] != m_Triangle)
            return Break();
        m_Triangle = next;
        m_Corner = static_cast<signed char>(corner);
    }

    // The corner of the vertex in a triangle that runs through this edge the other way, linked or not; else -1.
    int CornerAcross(int edge, const Triangle& next) const {
        const int corner = CornerIn(next);
        if (corner < 0) return -1;
        const bool forward = edge == m_Corner;
        const MeshVertex* const otherEnd = m_Triangle->Vertex[forward ? NextCorner(edge) : edge];
        return next.Vertex[forward ? PreviousCorner(corner) : NextCorner(corner)] == otherEnd ? corner : -1;
    }

private:
    int CornerIn(const Triangle& t) const {
        const int corner = t.FindVertexIndex(m_Vertex);
        return corner < 0 && m_ByPosition ? t.FindVertexIndexAt(m_Vertex->Position) : corner;
    }
    void Break() {
        m_Triangle = nullptr;
        m_Corner = -1;
        m_State = State::Broken;
    }

    Triangle* m_Triangle;
    const MeshVertex* m_Vertex;
    signed char m_Corner = -1;
    State m_State = State::Inside;
    bool m_ByPosition;
};

// Visits the triangles around v: the start, the others forward from it and, when a free edge ends that way, the rest
// backward from the start. visit(triangle, corner of v) may return true to end the walk.
// Inside: the fan is closed, or the walk was ended; Border: it has free edges; Broken: some triangles weren't reached.
// A start without v is visited, with corner -1; no start: nothing is, and the result is Border.
template <class Visit>
TriangleFanCursor::State WalkFan(const Triangle* start, const MeshVertex* v, Visit&& visit, bool byPosition = false) {
    const auto isEnd = [&visit](const TriangleFanCursor& at) {
        if constexpr (std::is_void_v<decltype(visit(*at.GetTriangle(), 0))>)
            return visit(*at.GetTriangle(), at.GetCorner()), false;
        else
            return bool(visit(*at.GetTriangle(), at.GetCorner()));
    };
    if (!start) return TriangleFanCursor::State::Border;

    const TriangleFanCursor first(start, v, byPosition);
    TriangleFanCursor at = first;
    do {
        if (isEnd(at)) return TriangleFanCursor::State::Inside;
        at.Forward();
    } while (at.IsInside() && at.GetTriangle() != start);
    if (at.GetState() != TriangleFanCursor::State::Border) return at.GetState();

    at = first;
    for (at.Backward(); at.IsInside(); at.Backward())
        if (isEnd(at)) return TriangleFanCursor::State::Inside;
    return at.GetState();
}

}  // namespace kyl::Data::Primitive
