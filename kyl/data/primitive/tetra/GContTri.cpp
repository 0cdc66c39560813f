// A half-edge structure in which the borders of holes are half-edges too, so that every edge has a twin.
//
// A new triangle is attached in three steps:
//
//   1. Where several fans meet at one of its corners, they are reordered so that the two which the triangle joins
//   follow
//      each other (FindAdjacentEdges, MakeAdjacent).
//   2. It gets a ring of three hole elements around it, as if it lay alone (AttachHole).
//   3. At each corner that is on the surface already, this ring is spliced into the hole there (LinkTriangle). Along a
//      shared edge that leaves a ring of two elements, there and back: they are deleted, and their twins become twins.
#include "kyl/data/primitive/tetra/GContTri.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cmath>
#include <memory>

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/tetra/GContHole.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/platform/File.h"

namespace kyl::Data::Primitive {
namespace {

double SquareRadius(const GContTri& t) {
    return Math::Extraction::Circle3Points3D(t.GetVertex(0)->Position, t.GetVertex(1)->Position,
                                             t.GetVertex(2)->Position);
}

// Takes a hole element from its vertex's account; the vertex points to another edge, if it pointed here.
void Forget(const GContElmChn& element, GEdge* otherEdge) {
    BlocInfoExtrSfr1* const block = element.Vertex->ExtractionBlock();
    if (!block) return;
    --block->HoleCount;
    if (block->Edge == &element) block->Edge = otherEdge;
}

}  // namespace

// ---- Edges ----

GEdge& GEdge::operator=(const GEdge& other) {
    if (other.Vertex) other.Vertex->Hold();
    if (Vertex) Vertex->LetGo();
    Vertex = other.Vertex;
    Twin = other.Twin;
    m_Parent = other.m_Parent;
    return *this;
}

GEdge* GEdge::TurnNextTri() const {
    return TurnAround([this](const GEdge& e) { return &e != this && e.IsTriangleEdge(); });
}
GContElmChn* GEdge::TurnNextHole() const {
    return static_cast<GContElmChn*>(TurnAround([this](const GEdge& e) { return &e != this && e.IsHoleEdge(); }));
}

double GEdge::GetAverageLength() const {
    double sum = 0.0;
    int count = 0;
    TurnAround([&](const GEdge& e) {
        sum += (e.Next()->Vertex->Position - e.Vertex->Position).SquareLength();
        ++count;
    });
    return sum / count;
}

double GEdge::GetAverageRadius() const {
    const GEdge* const start = TurnNextTri();
    if (!start) return 0.0;
    double sum = 0.0;
    int count = 0;
    start->TurnAround([&](const GEdge& e) {
        if (e.IsHoleEdge()) return;
        sum += SquareRadius(*e.GetParentTriangle());
        ++count;
    });
    return sum / count;
}

GContElmChn::GContElmChn(TetraVertex* v, GContElmChn* after) : GEdge(v, nullptr) {
    if (!after) return;
    m_Prev = after;
    m_Next = after->m_Next;
    m_Prev->m_Next = m_Next->m_Prev = this;
}

// A stop may leave a hole open: then the elements at its ends point to themselves.
GContElmChn::~GContElmChn() {
    if (m_Prev->m_Next == this) m_Prev->m_Next = m_Next == this ? m_Prev : m_Next;
    if (m_Next->m_Prev == this) m_Next->m_Prev = m_Prev == this ? m_Next : m_Prev;
}

unsigned GContElmChn::GetSize(unsigned max) const {
    unsigned size = 0;
    const GContElmChn* e = this;
    while (size < max) {
        ++size;
        e = e->m_Next;
        if (e == this) break;
    }
    return size;
}

void GContElmChn::UnlinkHole() {
    GEdge *const behind = Twin, *const behindNext = m_Next->Twin;
    const auto forget = [](const GContElmChn& element, GEdge* edgeBehind) {
        GEdge* const otherElement = element.TurnNextHole();
        Forget(element, otherElement ? otherElement : edgeBehind);
    };
    forget(*this, behindNext);
    forget(*m_Next, behind);
    behind->Link(behindNext);
}

void AdjacentEdges::MakeAdjacent() {
    AfterA = A->m_Next;
    BeforeB = B->m_Prev;
    AfterC = C->m_Next;
    if (AfterA == B) return;
    const auto join = [](GContElmChn* first, GContElmChn* second) {
        first->m_Next = second;
        second->m_Prev = first;
    };
    join(A, B);
    join(C, AfterA);
    join(BeforeB, AfterC);
}

// ---- Triangles ----

GContTri::GContTri(TetraVertex* a, TetraVertex* b, TetraVertex* c) : m_Edges{{a, this}, {b, this}, {c, this}} {}

GContTri::GContTri(const GTetFace& f) : Face(f.Face), Tetrah(f.Tetrah), m_Edges{GEdge(this), GEdge(this), GEdge(this)} {
    for (int i = 0; i < 3; ++i) {
        m_Edges[i].Vertex = f.GetVertex(i);
        std::atomic_ref(m_Edges[i].Vertex->HolderCount).fetch_add(1, std::memory_order_relaxed);
    }
}

GContTri::~GContTri() {
    for (GEdge& e : m_Edges) {
        if (BlocInfoExtrSfr1* const block = e.Vertex->ExtractionBlock()) {
            --block->TriangleCount;
            if (block->Edge == &e) block->Edge = nullptr;
        }
        if (!e.Twin) continue;
        e.Twin->Twin = nullptr;
        if (e.Twin->IsTriangleEdge()) continue;
        auto* const element = static_cast<GContElmChn*>(e.Twin);
        Forget(*element, nullptr);
        delete element;
    }
}

GContTri* GContTri::New(const GTetFace& f, Surface::GPolyCont& container) {
    GContTri* const t = New(container, f.GetVertex(0), f.GetVertex(1), f.GetVertex(2));
    if (t) {
        t->Tetrah = f.Tetrah;
        t->Face = f.Face;
    }
    return t;
}

GContTri* GContTri::New(Surface::GPolyCont& container, TetraVertex* a, TetraVertex* b, TetraVertex* c) {
    auto t = std::make_unique<GContTri>(a, b, c);
    AdjacentEdges moves[3];
    for (unsigned i = 0; i < 3; ++i) {
        moves[i] = t->FindAdjacentEdges(i);
        if (!moves[i].A || moves[i].C) continue;
        for (const GEdge& e : t->m_Edges)  // the destructor takes one away, but nobody has counted t
            if (BlocInfoExtrSfr1* const block = e.Vertex->ExtractionBlock()) ++block->TriangleCount;
        return nullptr;
    }
    container.Triangles.RecordNewElm(t.get());
    for (AdjacentEdges& move : moves)
        if (move.C) move.MakeAdjacent();
    const auto elements = t->GetEdges();
    t->AttachHole();
    t->LinkTriangle(elements);
    assert(std::ranges::all_of(t->m_Edges, [](const GEdge& e) { return e.Twin && e.Twin->Twin == &e; }));
    if (container.Observer) container.Observer->Inserted(*t);
    return t.release();
}

// The fans at the vertex follow each other in a round. The new triangle fits behind the fan that ends with B and before
// the one that starts with A, so these two must be neighbours: the fans between them move behind the second one. When
// both are the same fan, the triangle would close it, and there is no way on to the others.
AdjacentEdges GContTri::FindAdjacentEdges(unsigned corner) const {
    const BlocInfoExtrSfr1* const block = GetVertex(corner)->ExtractionBlock();
    if (!block || !block->Edge || block->HoleCount < 2) return {};
    AdjacentEdges found;
    block->Edge->TurnAround([&](GEdge& e) {
        if (e.IsTriangleEdge()) return;
        auto& element = static_cast<GContElmChn&>(e);
        if (element.Prev()->Vertex == GetVertex(PreviousCorner(corner))) found.A = element.Prev();
        if (element.Next()->Vertex == GetVertex(NextCorner(corner))) found.B = &element;
    });
    if (!found.A || !found.B || found.A->Next() == found.B) return {};
    GContElmChn* const afterFan = found.A->Next()->TurnNextHole();
    if (afterFan && afterFan != found.B) found.C = afterFan->Prev();
    return found;
}

std::array<GContElmChn*, 3> GContTri::GetEdges() const {
    std::array<GContElmChn*, 3> elements = {};
    for (unsigned i = 0; i < 3; ++i) {
        const BlocInfoExtrSfr1* const block = GetVertex(i)->ExtractionBlock();
        GContElmChn* const any = block ? block->GetChainElm() : nullptr;
        if (!any) continue;
        GEdge* const beside = any->TurnAround([&](const GEdge& e) {
            return e.IsHoleEdge() &&
                   (e.Next()->Vertex == GetVertex(NextCorner(i)) || e.Prev()->Vertex == GetVertex(PreviousCorner(i)));
        });
        elements[i] = beside ? static_cast<GContElmChn*>(beside) : any;
    }
    return elements;
}

void GContTri::AttachHole() {
    GContElmChn* element = nullptr;
    for (unsigned i = 3; i-- > 0;) {
        element = new GContElmChn(GetVertex(i), element);
        TetraVertex::SetEdge(GetVertex(i), element, 1);
        m_Edges[PreviousCorner(i)].Link(element);
    }
}

void GContTri::LinkTriangle(const std::array<GContElmChn*, 3>& elements) {
    for (unsigned i = 0; i < 3; ++i) {
        if (!elements[i]) continue;
        auto* const own = static_cast<GContElmChn*>(m_Edges[i].Twin->Next());
        GContHole::SwapContours(own, elements[i]);
        for (GContElmChn* element : {own, elements[i]}) {
            GContElmChn* const next = element->Next();
            if (next == element || next->Next() != element) continue;
            element->UnlinkHole();
            delete next;
            delete element;
        }
    }
}

void GContTri::DereferenceEdges() {
    for (const GEdge& e : m_Edges) {
        BlocInfoExtrSfr1* const block = e.Vertex->ExtractionBlock();
        if (!block || !block->Edge) continue;
        const GEdge* const edge = block->Edge;
        if (edge == &e)
            block->Edge = edge->TurnNextTri();
        else if (edge->IsHoleEdge() && edge->Twin && edge->Twin->GetParentTriangle() == this)
            block->Edge = edge->TurnNextHole();
    }
}

void GContTri::RestoreStateBeforeInsertion() {
    const double radius = std::sqrt(SquareRadius(*this));
    for (const GEdge& e : m_Edges) {
        BlocInfoExtrSfr1* const block = e.Vertex->ExtractionBlock();
        if (!block) continue;
        const int left = block->TriangleCount - 1;
        block->MeanRadius = left > 0 ? (block->MeanRadius * (left + 1) - radius) / left : 0.0;
        block->RecalculateSolidAngle();
        block->ClearListAround();
        block->IsProcessed = false;
    }
    if (!Tetrah) return;
    const auto release = [](GTetInfo& info) {
        info.Set(GTetInfo::Excluded, false);
        info.Set(GTetInfo::Covered, false);
    };
    release(Tetrah->Info[Face]);
    if (GTetrah* const neighbour = Tetrah->Neighbor[Face]) release(neighbour->Info[Tetrah->Info[Face].GetMatch()]);
    Tetrah->SetContTri(Face, nullptr);
}

GTetFace GContTri::GetFace() const { return GTetFace(Tetrah, Face); }

void GContTri::SaveToFile(const std::vector<GContTri*>& triangles, const std::string& path) {
    std::vector<std::unique_ptr<GTetFace>> faces;
    std::vector<GTetFace*> borrowed;
    for (const GContTri* t : triangles)
        borrowed.push_back(faces.emplace_back(std::make_unique<GTetFace>(t->GetFace())).get());
    Surface::FindSurface_internal::SaveToFile(borrowed, IO::FilePath(path));
}

}  // namespace kyl::Data::Primitive
