// A first pass deletes triangles that can't have links, and picks those whose links are doubtful. Only these are taken
// apart: an edge without a link waits in a map, until a triangle comes that runs through it the other way.
#include <algorithm>
#include <bit>
#include <cstdint>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Containers.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

struct HalfEdge {
    Triangle* triangle;
    int edge;

    const MeshVertex* From() const { return triangle->Vertex[edge]; }
    const MeshVertex* To() const { return triangle->Vertex[NextCorner(edge)]; }
};

// Whether the neighbour across the edge runs through it the other way, and links back there.
bool IsSound(const HalfEdge& edge) {
    const Triangle& n = *edge.triangle->Neighbor[edge.edge];
    for (int k = 0; k < 3; ++k)
        if (n.Neighbor[k] == edge.triangle && n.Vertex[k] == edge.To() && n.Vertex[NextCorner(k)] == edge.From())
            return true;
    return false;
}

// A mark of one side is given to the other.
void Link(const HalfEdge& a, const HalfEdge& b) {
    a.triangle->Neighbor[a.edge] = b.triangle;
    b.triangle->Neighbor[b.edge] = a.triangle;
    if (a.triangle->GetAttribEdge(a.edge)) b.triangle->SetAttribEdge(b.edge, 1);
    if (b.triangle->GetAttribEdge(b.edge)) a.triangle->SetAttribEdge(a.edge, 1);
}

// Edges that wait for a partner, in a hash table by their ends. A joint between two borders has a million of them.
class OpenEdges {
public:
    bool IsEmpty() const { return m_WaitingCount == 0; }
    // Whether the edge found its partner, and both are linked now.
    bool LinkOrWait(const HalfEdge& edge) {
        if (2 * m_UsedCount >= m_Slots.size()) Grow();
        if (Slot& partner = Find(edge.To(), edge.From()); partner.Edge.triangle) {
            Link(edge, partner.Edge);
            partner.Edge.triangle = nullptr;  // the slot stays in use, or those behind it would be lost
            --m_WaitingCount;
            return true;
        }
        Slot& own = Find(edge.From(), edge.To());
        if (own.Edge.triangle) return false;  // the first one waits for both
        m_UsedCount += own.IsUnused();
        ++m_WaitingCount;
        own = {edge.From(), edge.To(), edge};
        return false;
    }

private:
    struct Slot {
        const MeshVertex *From = nullptr, *To = nullptr;
        HalfEdge Edge = {nullptr, -1};  // without a triangle once it is linked

        bool IsUnused() const { return Edge.edge < 0; }
    };

    // The slot of these ends, or the unused one where they would be.
    Slot& Find(const MeshVertex* from, const MeshVertex* to) {
        const std::size_t last = m_Slots.size() - 1;
        const auto ends = std::minmax(from, to, std::less());  // an edge and its partner stand side by side
        std::size_t i = PairHash()(std::pair(ends.first, ends.second)) * 0x9e3779b97f4a7c15u >> 32 & last;
        while (!m_Slots[i].IsUnused() && (m_Slots[i].From != from || m_Slots[i].To != to)) i = (i + 1) & last;
        return m_Slots[i];
    }
    void Grow() {
        const std::vector<Slot> former = std::exchange(m_Slots, {});
        m_Slots.resize(std::bit_ceil(std::max<std::size_t>(64, 4 * m_WaitingCount)));
        m_UsedCount = m_WaitingCount;
        for (const Slot& slot : former)
            if (slot.Edge.triangle) Find(slot.From, slot.To) = slot;
    }

    std::vector<Slot> m_Slots;  // a power of two
    std::size_t m_UsedCount = 0, m_WaitingCount = 0;
};

}  // namespace

unsigned RelinkOpenEdges(std::deque<Triangle*>& queue, unsigned short options, const Thermometer* onlyForStop) {
    constexpr std::size_t MostFed = 2048;  // triangles that wait at a time
    if (queue.empty()) return 0;
    const GPolyhedron* const mesh = queue.front()->Owner;
    const std::uint32_t stamp = Triangle::SearchNumInit();
    for (Triangle* const t : queue) t->SearchNumber = stamp;
    const auto enqueue = [&](Triangle* t) {
        if (t->SearchNumber == stamp) return;
        t->SearchNumber = stamp;
        queue.push_back(t);
    };

    unsigned count = 0;
    OpenEdges open;
    std::vector<HalfEdge> free;  // of one triangle
    std::uint32_t fed = 0;       // triangles of the mesh looked at
    while (!queue.empty()) {
        ThrowIfStopped(onlyForStop);
        Triangle& t = *queue.front();
        queue.pop_front();

        free.clear();
        for (int e = 0; e < 3; ++e) {
            Triangle* const n = t.Neighbor[e];
            if (!n) {
                if (options & MatchFreeEdges) free.push_back({&t, e});
                continue;
            }
            if (IsSound({&t, e})) continue;

            t.Neighbor[e] = nullptr;
            free.push_back({&t, e});
            bool isCutOff = false;
            for (int k = 0; k < 3; ++k) {
                if (n->Neighbor[k] != &t || IsSound({n, k})) continue;  // they may well share another edge
                n->Neighbor[k] = nullptr;
                free.push_back({n, k});
                isCutOff = true;
            }
            count += isCutOff ? 2 : 1;
            if (!isCutOff && (!mesh || !mesh->Triangles.IsPresent(n))) continue;
            enqueue(n);
        }
        for (const HalfEdge& edge : free) count += open.LinkOrWait(edge);

        if (!(options & FeedFromMesh) || !queue.empty() || open.IsEmpty() || !mesh) continue;
        for (; fed < mesh->Triangles.size() && queue.size() < MostFed; ++fed)
            if (mesh->Triangles[fed]) enqueue(mesh->Triangles[fed]);
    }
    return count;
}

namespace {

enum class Fold { Stays, LosesFirst, GoesWhole };

// Triangles a and b lie back to back: b is a's neighbour across edge e and the next one, and runs through both the
// other way. What lies behind their third edges is linked, so that nothing hangs on them any more: a single one left
// behind would be a third triangle at that edge. Two that have only each other are a closed piece.
Fold Unfold(Triangle& a, int e, Triangle& b) {
    const MeshVertex *const start = a.Vertex[e], *const middle = a.Vertex[NextCorner(e)];
    const MeshVertex* const end = a.Vertex[PreviousCorner(e)];
    const int edge = b.GetEdge(middle, end);
    if (edge < 0 || b.Vertex[edge] != end) return Fold::Stays;

    Triangle*& behindA = a.Neighbor[PreviousCorner(e)];
    Triangle*& behindB = b.Neighbor[PreviousCorner(edge)];
    if (behindA == &b && behindB == &a) return Fold::Stays;
    if (!behindA || behindA == &b) return Fold::LosesFirst;
    if (!behindB || behindB == &a) return Fold::Stays;  // till it is b's turn
    const HalfEdge p{behindA, behindA->GetEdge(start, end)}, q{behindB, behindB->GetEdge(start, end)};
    if (p.edge < 0 || q.edge < 0 || p.From() != q.To()) return Fold::LosesFirst;
    Link(p, q);
    behindA = behindB = nullptr;
    return Fold::GoesWhole;
}

// Gives vertices that name a triangle outside the mesh another one.
void RelinkVertices(const GPolyhedron& mesh) {
    for (MeshVertex* const v : mesh.Vertices)
        if (v && !mesh.Triangles.IsPresent(v->TriUsing)) v->TriUsing = nullptr;
    for (Triangle* const t : mesh.Triangles)
        for (int i = 0; t && i < 3; ++i)
            if (t->Vertex[i] && !t->Vertex[i]->TriUsing) t->Vertex[i]->TriUsing = t;
}

// Whether any two free edges run the same way between the same vertices.
bool HasTwinBorders(const GPolyhedron& mesh) {
    std::vector<std::pair<const MeshVertex*, const MeshVertex*>> borders;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (t && !t->Neighbor[k]) borders.emplace_back(t->Vertex[k], t->Vertex[NextCorner(k)]);
    std::ranges::sort(borders);
    return std::ranges::adjacent_find(borders) != borders.end();
}

}  // namespace

bool LinkTurnedTriangles(GPolyhedron& mesh) {
    if (!HasTwinBorders(mesh)) return false;
    bool isAnyLinked = false;
    Details::EdgeTable(Details::MeshShape(mesh)).ForEachEdge([&](std::uint32_t low, Details::EdgeTable::Sides sides) {
        if (sides.size() != 2 || sides[0].High == low || sides[0].Rises != sides[1].Rises) return;
        Triangle &t = *mesh.Triangles[sides[0].Owner], &u = *mesh.Triangles[sides[1].Owner];
        const int k = sides[0].Edge, j = sides[1].Edge;
        const bool areDoubles = t.Vertex[PreviousCorner(k)] == u.Vertex[PreviousCorner(j)];
        if (t.Neighbor[k] || u.Neighbor[j] || areDoubles) return;
        t.Neighbor[k] = &u;
        u.Neighbor[j] = &t;
        isAnyLinked = true;
    });
    return isAnyLinked;
}

unsigned RepairLinks(GPolyhedron& mesh, bool withFreeEdges, const Thermometer* onlyForStop, Folds folds) {
    auto& triangles = mesh.Triangles;
    std::deque<Triangle*> doubtful;
    const auto doubt = [&doubtful](Triangle& t) {
        if (doubtful.empty() || doubtful.back() != &t) doubtful.push_back(&t);
    };
    Triangle* twin = nullptr;  // that has to go with it
    // Whether the triangle may stay.
    const auto check = [&](Triangle& t) {
        for (int e = 0; e < 3; ++e) {
            const MeshVertex *const a = t.Vertex[e], *const b = t.Vertex[NextCorner(e)];
            if (!a || a == b) return false;
            Triangle* const n = t.Neighbor[e];
            if (!n) {
                if (withFreeEdges) doubt(t);
                continue;
            }
            const int k = n->GetEdge(a, b);
            if (k < 0 || n->Vertex[k] != b) {
                doubt(t);
            } else if (const Fold fold =
                           folds == Folds::Go && n == t.Neighbor[NextCorner(e)] ? Unfold(t, e, *n) : Fold::Stays;
                       fold != Fold::Stays) {
                twin = fold == Fold::GoesWhole && triangles.IsPresent(n) ? n : nullptr;
                return false;
            } else if (n->Neighbor[k] != &t) {
                doubt(t);
            } else if (t.GetAttribEdge(e) != n->GetAttribEdge(k)) {
                t.SetAttribEdge(e, 0);
                n->SetAttribEdge(k, 0);
            }
        }
        return true;
    };

    // Triangles that go are deleted in the end: until then others may have links to them that lead one way only.
    std::vector<std::unique_ptr<Triangle>> gone;
    std::uint32_t i = triangles.size();
    const auto remove = [&](Triangle* t) {
        mesh.RemoveTriFromTable(t);
        gone.emplace_back(t);
        for (Triangle*& n : t->Neighbor) {
            // Neighbours that have been seen didn't have a free edge here.
            if (withFreeEdges && triangles.IsPresent(n) && n->TableIndex >= i) doubt(*n);
            if (n) std::replace(n->Neighbor, n->Neighbor + 3, t, static_cast<Triangle*>(nullptr));
            n = nullptr;
        }
    };
    while (i > 0) {  // a triangle that moves into a gap has been seen already
        Triangle* const t = triangles[--i];
        if (!t || check(*t)) continue;
        remove(t);
        if (twin) remove(std::exchange(twin, nullptr));
        i = std::min(i, triangles.size());
    }
    if (!gone.empty()) std::erase_if(doubtful, [&](const Triangle* t) { return !triangles.IsPresent(t); });

    // While others may have links to them, they can't be left behind.
    const unsigned relinked =
        RelinkOpenEdges(doubtful, withFreeEdges ? MatchFreeEdges : 0, gone.empty() ? onlyForStop : nullptr);
    if (withFreeEdges) mesh.ResetNumberOfPieces();
    if (!gone.empty()) RelinkVertices(mesh);
    return unsigned(gone.size()) + relinked;
}

unsigned GPolyhedron::BadLinkRepair(bool withFreeEdges) { return RepairLinks(*this, withFreeEdges, nullptr); }

}  // namespace kyl::Data::Surface
