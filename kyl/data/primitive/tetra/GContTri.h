// The surface that grows out of a tetrahedrization, triangle by triangle: contour triangles, their edges, and the holes
// that are still open.
//
// Every edge has a twin that runs the other way: an edge of the next triangle, or an element of a hole. Holes are
// closed rings, so they run against the triangles around them. The extraction block of a vertex knows one edge that
// starts there, and all others are reached by turning around the vertex:
//
//     e->TurnAround([&](GEdge& edge) { ... });  // every edge that starts where e starts, e first
//
// Where several fans of triangles meet at a vertex, the order of the holes' elements strings them into one round.
//
// Triangles are made by new: the links to them are short.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "kyl/data/primitive/tetra/TetraVertex.h"
#include "kyl/platform/LinkedObject.h"
#include "kyl/platform/Pool.h"
#include "kyl/platform/ShortPointer.h"

namespace kyl::Data::Surface {
class GPolyCont;
}

namespace kyl::Data::Primitive {

class GContElmChn;
class GContTri;
struct GTetFace;

class GEdge {
public:
    GEdge* Twin = nullptr;
    ShortPointer<TetraVertex> Vertex;  // where the edge starts; held

    GEdge() = default;
    GEdge(TetraVertex* v, GContTri* parent);
    explicit GEdge(GContTri* parent);  // starts nowhere yet
    GEdge(const GEdge&) = delete;
    GEdge& operator=(const GEdge& other);
    ~GEdge() {
        if (Vertex) Vertex->LetGo();
    }

    GContTri* GetParentTriangle() const;
    bool IsHoleEdge() const { return !m_Parent; }  // then it is a GContElmChn
    bool IsTriangleEdge() const { return !IsHoleEdge(); }

    GEdge* Next() const;  // in the triangle, or in the hole
    GEdge* Prev() const;
    void Link(GEdge* other) {
        if (!other) return;
        Twin = other;
        other->Twin = this;
    }

    // Calls visit(GEdge&) for this edge and the others that start at its vertex, until the round is closed or a twin is
    // missing. visit may return true to end the walk: then the result is that edge, else null.
    template <class Visit>
    GEdge* TurnAround(Visit&& visit) const {
        GEdge* e = const_cast<GEdge*>(this);
        do {
            if constexpr (std::is_void_v<decltype(visit(*e))>) {
                visit(*e);
            } else {
                if (visit(*e)) return e;
            }
            e = e->Prev()->Twin;
        } while (e && e != this);
        return nullptr;
    }
    GEdge* TurnNextTri() const;         // the next edge of a triangle, or null; this one doesn't count
    GContElmChn* TurnNextHole() const;  // the next element of a hole

    double GetAverageLength() const;  // mean squared length of the edges that start here
    // Mean squared radius of the circles around the triangles here. 0 when TurnNextTri finds none.
    double GetAverageRadius() const;

private:
    ShortPointer<GContTri> m_Parent;
};

// An element of a hole.
class GContElmChn : public GEdge, public PooledObject {
public:
    // A hole of its own, or the element that follows "after".
    explicit GContElmChn(TetraVertex* v, GContElmChn* after = nullptr);
    GContElmChn& operator=(const GContElmChn&) = default;  // also the place in the hole, which then has it twice
    ~GContElmChn();                                        // leaves the hole, not its twin

    GContElmChn* Next() const { return m_Next; }
    GContElmChn* Prev() const { return m_Prev; }
    unsigned GetSize(unsigned max) const;  // number of elements of the hole, counted up to max
    // For a hole of two elements, this and the next, that run along one edge: makes their twins each other's, and has
    // the vertices forget them. Then they can be deleted.
    void UnlinkHole();
    void PutBefore(GContElmChn& next) {  // whatever stood there; for whole rings
        m_Next = &next;
        next.m_Prev = this;
    }

private:
    friend class GContHole;
    friend struct AdjacentEdges;

    GContElmChn* m_Next = this;
    GContElmChn* m_Prev = this;
};

// How to make room for a triangle at a vertex where several fans meet: the elements between A, which ends there, and B,
// which starts there, move behind C. All null when there is nothing to move.
struct AdjacentEdges {
    GContElmChn *A = nullptr, *AfterA = nullptr, *BeforeB = nullptr, *B = nullptr, *C = nullptr, *AfterC = nullptr;

    void MakeAdjacent();  // B follows A then
};

class GContTri : public LinkedObject {
public:
    std::uint32_t TableIndex = NoTableIndex;
    int Face = 0;               // of the tetrahedron
    GTetrah* Tetrah = nullptr;  // or null, for a triangle made from vertices

    // Puts a triangle on the surface. Null when it doesn't fit: a fan would close although others meet at its vertex.
    static GContTri* New(const GTetFace& f, Surface::GPolyCont& container);
    static GContTri* New(Surface::GPolyCont& container, TetraVertex* a, TetraVertex* b, TetraVertex* c);

    GContTri(TetraVertex* a, TetraVertex* b, TetraVertex* c);  // linked to nothing
    // The same on a face, for many triangles at once: several threads may make them on the same vertices.
    explicit GContTri(const GTetFace& f);
    GContTri(const GContTri&) = delete;
    GContTri& operator=(const GContTri&) = delete;
    ~GContTri();  // for whole surfaces: leaves gaps without twins. GContHole::RemoveTriangle takes one triangle out

    // Edge i goes from corner i to corner (i + 1) % 3.
    GEdge* GetElm(unsigned i) { return &m_Edges[i]; }
    const GEdge* GetElm(unsigned i) const { return &m_Edges[i]; }
    GEdge* GetFirst() { return &m_Edges[0]; }
    static int GetNumber() { return 3; }
    GEdge* Next(const GEdge* e) { return &m_Edges[(e - m_Edges + 1) % 3]; }
    GEdge* Prev(const GEdge* e) { return &m_Edges[(e - m_Edges + 2) % 3]; }
    TetraVertex* GetVertex(unsigned i) const { return m_Edges[i].Vertex; }
    GTetFace GetFace() const;

    // ---- The steps of New and RemoveTriangle ----

    // Without C, although A and B exist, the triangle doesn't fit.
    AdjacentEdges FindAdjacentEdges(unsigned corner) const;
    // At each corner the hole element that starts there and lies beside the triangle, else any, else null.
    std::array<GContElmChn*, 3> GetEdges() const;
    void AttachHole();                                               // a hole of three elements around the triangle
    void LinkTriangle(const std::array<GContElmChn*, 3>& elements);  // joins that hole with those around it
    void DereferenceEdges();             // the vertices point to edges that stay when the triangle goes
    void RestoreStateBeforeInsertion();  // the vertices' means, and the marks of the tetrahedra

    static void SaveToFile(const std::vector<GContTri*>& triangles, const std::string& path);  // for debugging

private:
    GEdge m_Edges[3];
};
static_assert(sizeof(GContTri) == 64);  // there are two for every vertex

inline GEdge::GEdge(GContTri* parent) { m_Parent = parent; }
inline GEdge::GEdge(TetraVertex* v, GContTri* parent) : GEdge(parent) {
    Vertex = v;
    Vertex->Hold();
}
inline GContTri* GEdge::GetParentTriangle() const { return m_Parent; }

inline GEdge* GEdge::Next() const {
    return IsTriangleEdge() ? m_Parent->Next(this) : static_cast<const GContElmChn*>(this)->Next();
}
inline GEdge* GEdge::Prev() const {
    return IsTriangleEdge() ? m_Parent->Prev(this) : static_cast<const GContElmChn*>(this)->Prev();
}

}  // namespace kyl::Data::Primitive
