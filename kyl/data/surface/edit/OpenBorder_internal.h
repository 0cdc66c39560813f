// What is still open in a mesh that grows by loose triangles: the vertices that later triangles may share, and the
// edges that have no neighbour yet.
//
// A vertex whose edges are all closed is forgotten. So solids that only touch each other keep vertices of their own,
// and all that is searched is the border of what was read so far: mostly little, and in the processor's cache. Where
// two neighbours run through their edge in the same direction, better ones may still come: its ends are kept.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface {

class OpenBorder {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using MeshVertex = Primitive::MeshVertex;
    using Triangle = Primitive::Triangle;
    using Number = std::uint32_t;  // of a vertex while it is open
    static constexpr Number None = ~0u;

    // Places are equal when their coordinates are.
    Number Find(const GPointDouble& p) const {
        if (m_Table.empty()) return None;
        const std::uint32_t hash = Hash(p);
        for (std::size_t i = hash & Mask();; i = (i + 1) & Mask()) {
            const Number v = m_Table[i].vertex;
            if (v == None) return None;
            if (m_Table[i].hash != hash) continue;
            if (IsOpenAt(v, p)) return v;
        }
    }
    // For a number that was found there before, or None. Find would give the same.
    bool IsOpenAt(Number v, const GPointDouble& p) const {
        if (v >= m_Vertices.size() || !m_Vertices[v].vertex) return false;
        return AreEqual(p, m_Vertices[v].vertex->Position);
    }
    Number Add(MeshVertex* vertex) {
        if (2 * (m_Count + 1) > m_Table.size()) Grow();
        const Number v = Take(m_Vertices, m_FreeVertex);
        m_Vertices[v] = {vertex, 0, None};
        Enter({Hash(vertex->Position), v});
        ++m_Count;
        return v;
    }
    MeshVertex* GetVertex(Number v) const { return m_Vertices[v].vertex; }

    // Which triangle becomes the neighbour of t at its edge from a to b, and waits no more; or null. Never one with the
    // same three corners: the back of a sheet, or the next solid at a common face, has neighbours of its own. Triangles
    // that run through the edge the other way come first, then those that have waited longest.
    Triangle* TakeWaiting(Number a, Number b, const Triangle* t) {
        const MeshVertex *const start = m_Vertices[a].vertex, *const end = m_Vertices[b].vertex;
        const GPointDouble& third = t->Corner(Primitive::NextCorner(t->FindVertexIndex(end)));
        Number* best = nullptr;
        bool isBestOpposed = false;
        int looksLeft = 64;  // in a heap of equal triangles, all wait
        for (Number* link = &m_Vertices[std::max(a, b)].firstEdge; *link != None; link = &m_Edges[*link].next) {
            const Edge& edge = m_Edges[*link];
            if (edge.other != std::min(a, b) || edge.triangle == t) continue;
            if (looksLeft-- == 0) break;
            const Triangle& waiting = *edge.triangle;
            const int corner = waiting.FindVertexIndex(start);
            const bool isOpposed = waiting.Vertex[Primitive::PreviousCorner(corner)] == end;
            const int opposite = isOpposed ? Primitive::NextCorner(corner) : Primitive::PreviousCorner(corner);
            if (AreEqual(waiting.Corner(opposite), third)) continue;  // which may be a vertex for each side
            if (isBestOpposed && !isOpposed) continue;
            best = link;
            isBestOpposed = isOpposed;
        }
        if (!best) return nullptr;
        const Number e = std::exchange(*best, m_Edges[*best].next);
        m_Edges[e].next = std::exchange(m_FreeEdge, e);
        if (isBestOpposed) {
            --m_Vertices[a].openEdges;
            --m_Vertices[b].openEdges;
        }
        return m_Edges[e].triangle;
    }
    void Wait(Number a, Number b, Triangle* t) {
        const Number e = Take(m_Edges, m_FreeEdge);
        Vertex& end = m_Vertices[std::max(a, b)];  // the younger one: old vertices may have many edges
        m_Edges[e] = {t, std::min(a, b), end.firstEdge};
        end.firstEdge = e;
        ++m_Vertices[a].openEdges;
        ++m_Vertices[b].openEdges;
    }

    void ForgetIfClosed(Number v) {
        if (!m_Vertices[v].vertex || m_Vertices[v].openEdges != 0) return;
        Remove(v);
        m_Vertices[v] = {nullptr, 0, std::exchange(m_FreeVertex, v)};
        --m_Count;
    }

private:
    struct Vertex {
        MeshVertex* vertex;
        std::uint32_t openEdges;
        Number firstEdge;  // of those to vertices with lower numbers; of a free record, the next free one
    };
    struct Edge {
        Triangle* triangle;
        Number other, next;
    };

    struct Slot {
        std::uint32_t hash = 0;  // so that other vertices needn't be looked at
        Number vertex = None;
    };

    std::size_t Mask() const { return m_Table.size() - 1; }
    static bool AreEqual(const GPointDouble& p, const GPointDouble& q) {
        return p.x == q.x && p.y == q.y && p.z == q.z;
    }
    static std::uint32_t Hash(const GPointDouble& p) { return std::uint32_t(PlaceHash(p)); }
    static Number NextFree(const Vertex& v) { return v.firstEdge; }
    static Number NextFree(const Edge& e) { return e.next; }
    template <class Record>
    static Number Take(std::vector<Record>& records, Number& free) {
        if (free != None) return std::exchange(free, NextFree(records[free]));
        AppendLarge(records, Record());
        return Number(records.size() - 1);
    }

    // The table holds each vertex at its hash or, where that is taken, behind it without a gap.
    void Enter(Slot slot) {
        std::size_t i = slot.hash & Mask();
        while (m_Table[i].vertex != None) i = (i + 1) & Mask();
        m_Table[i] = slot;
    }
    void Remove(Number v) {
        std::size_t gap = Hash(m_Vertices[v].vertex->Position) & Mask();
        while (m_Table[gap].vertex != v) gap = (gap + 1) & Mask();
        for (std::size_t i = gap;;) {
            i = (i + 1) & Mask();
            if (m_Table[i].vertex == None) break;
            const std::size_t home = m_Table[i].hash & Mask();
            if (((i - home) & Mask()) >= ((i - gap) & Mask())) m_Table[std::exchange(gap, i)] = m_Table[i];
        }
        m_Table[gap] = Slot();
    }
    void Grow() {
        std::vector<Slot> old = MakeLarge<Slot>(std::max<std::size_t>(1024, 4 * m_Table.size()));
        old.swap(m_Table);
        for (const Slot slot : old)
            if (slot.vertex != None) Enter(slot);
    }

    std::vector<Vertex> m_Vertices;
    std::vector<Edge> m_Edges;
    Number m_FreeVertex = None, m_FreeEdge = None;
    std::vector<Slot> m_Table;
    std::size_t m_Count = 0;
};

}  // namespace kyl::Data::Surface
