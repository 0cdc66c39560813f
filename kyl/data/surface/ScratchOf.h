// Working records for the triangles or the vertices of a mesh whose elements come and go. (While they stay, a vector by
// TableIndex is simpler.)
//
//     ScratchOf<MeshVertex, Quadric> quadrics(mesh);
//     quadrics[*v] += plane;                              // made at its first use
//     if (const Quadric* q = quadrics.Find(other)) ...    // null: it has none
//
// An element reaches its record by its Scratch pointer. This class clears these pointers in the whole mesh at its start
// and at its end, and asserts that it is the only one for that kind of element of that mesh. An element that moves to
// another mesh meanwhile is detached first; one that is deleted needs nothing.
//
// Records stay at their address until the end. Threads may find and change records together, but only one makes them.
#pragma once

#include <deque>
#include <type_traits>
#include <utility>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

// What doesn't depend on the type of the records. Element is Triangle or MeshVertex.
template <class Element>
class ScratchClaim {
public:
    explicit ScratchClaim(GPolyhedron& mesh);
    ~ScratchClaim();
    ScratchClaim(const ScratchClaim&) = delete;
    ScratchClaim& operator=(const ScratchClaim&) = delete;

    static void Detach(Element& e) { e.Scratch = nullptr; }  // it has no record from now on
    void DetachAll();

private:
    GPolyhedron& m_Mesh;
};

template <class Element, class Record>
class ScratchOf : public ScratchClaim<Element> {
    static_assert(std::is_same_v<Element, Triangle> || std::is_same_v<Element, MeshVertex>);

public:
    explicit ScratchOf(GPolyhedron& mesh) : ScratchClaim<Element>(mesh) {}

    // Null for an element without a record, and for null. Static, for helpers that are called while a ScratchOf lives.
    static Record* Find(const Element* e) { return e ? static_cast<Record*>(e->Scratch) : nullptr; }
    Record& operator[](Element& e) { return e.Scratch ? *Find(&e) : Emplace(e); }

    // A new record, in place of the one that the element may have.
    template <class... Arguments>
    Record& Emplace(Element& e, Arguments&&... arguments) {
        return Attach(e, m_Records.emplace_back(std::forward<Arguments>(arguments)...));
    }
    // Borrows a record that lives elsewhere, or that several elements share.
    static Record& Attach(Element& e, Record& record) {
        e.Scratch = &record;
        return record;
    }

private:
    std::deque<Record> m_Records;
};

}  // namespace kyl::Data::Surface
