/*
 * Counts, checks and draws the ring of elements around a gap in the surface, and takes single
 * triangles off again. RemoveTriangle puts three new elements in the triangle's place and cancels
 * each that faces an old element, with SwapContours doing the relinking. A GContHole keeps the
 * count from its construction and doesn't own the elements, so BadIntegrity also notices a ring
 * that has grown or shrunk since.
 */
#include "kyl/data/primitive/tetra/GContHole.h"

#include <limits>
#include <utility>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/surface/volume/GPolyCont.h"

namespace kyl::Data::Primitive {

GContHole::GContHole(GContElmChn* first)
    : m_First(first), m_Number(first ? first->GetSize(std::numeric_limits<unsigned>::max()) : 0) {}

int GContHole::BadIntegrity() const {
    if (!m_First) return 0;
    std::uint32_t count = 0;
    const GContElmChn* e = m_First;
    do {
        if (!e->Twin || e->Twin->Next()->Vertex != e->Vertex) return 1;
        const BlocInfoExtrSfr1* const block = e->Vertex->ExtractionBlock();
        if (block && block->Edge && block->Edge->Vertex != e->Vertex) return 1;
        // The bound on count ends the walk when the links lead into a ring without m_First.
        if (e->m_Next->m_Prev != e || e->IsTriangleEdge() || ++count > m_Number) return 1;
        e = e->m_Next;
    } while (e != m_First);
    return count != m_Number;
}

void GContHole::Dump(DebugTool::DumpEmpty& tool, const std::string& name, const PathMaker&) const {
    Line::Multiline ring;
    const GContElmChn* e = m_First;
    for (std::uint32_t i = 0; i < m_Number; ++i, e = e->m_Next) ring.InsertBack(e->Vertex->Position, 0.0);
    tool.Multiline(name, ring);
}

GEdge* GContHole::FindEdgeConnectingVertices(const TetraVertex* a, const TetraVertex* b) {
    int count;
    const GEdge* const start = TetraVertex::GetEdge(a, count);
    GEdge* found = nullptr;
    if (start)
        start->TurnAround([&](GEdge& e) {
            if (e.Twin && e.Twin->Vertex == b) found = &e;
        });
    return found;
}

void GContHole::SwapContours(GContElmChn* a, GContElmChn* b) {
    // With the ring a, x, b, y, the swap puts x before a and y before b, which leaves the rings a,
    // x and b, y. A second swap joins them again.
    std::swap(a->m_Prev, b->m_Prev);
    a->m_Prev->m_Next = a;
    b->m_Prev->m_Next = b;
}

// The triangle gives way to a hole of three elements that run as its edges did. Where it lay on a hole already, an
// element of that hole now faces a new one, with nothing left between them: both vanish, and the holes are one.
int GContHole::RemoveTriangle(GContTri* t, Surface::GPolyCont& container) {
    constexpr int results[] = {EdgesOnHoles::None, EdgesOnHoles::One, EdgesOnHoles::Two, EdgesOnHoles::All};

    // Turns around the vertices along the old twins, so it has to come before they are relinked.
    t->DereferenceEdges();
    GContElmChn* elements[3] = {};
    for (unsigned i = 0; i < 3; ++i) {
        elements[i] = new GContElmChn(t->GetVertex(i), i > 0 ? elements[i - 1] : nullptr);
        elements[i]->Link(t->GetElm(i)->Twin);
        // The triangle's destructor deletes a hole element that it still has as a twin; null makes
        // it pass.
        t->GetElm(i)->Twin = nullptr;
    }
    int onHoles = 0;
    for (GContElmChn* element : elements) {
        GEdge* const twin = element->Twin;
        if (!twin || twin->IsTriangleEdge()) {
            TetraVertex::SetEdge(element->Vertex, element, 1);
            continue;
        }
        ++onHoles;
        auto* const old = static_cast<GContElmChn*>(twin);
        int count;
        TetraVertex::SetEdge(old->Vertex, TetraVertex::GetEdge(old->Vertex, count), -1);
        // Both start at one vertex. Afterwards old comes right before element, and deleting the
        // two closes the ring over them.
        SwapContours(element, old->Next());
        delete old;
        delete element;
    }

    if (container.Observer) container.Observer->Removing(*t);
    container.Triangles.RemoveElm(t, 0);
    // Expects t to be still in TriangleCount, which the destructor lowers.
    t->RestoreStateBeforeInsertion();
    delete t;
    return results[onHoles];
}

}  // namespace kyl::Data::Primitive
