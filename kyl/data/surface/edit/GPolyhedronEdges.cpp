// Edge flips, the removal of triangles, and the turn around a vertex from one free edge to the next, which mends the
// damaged links that it meets.
//
// Marks belong to edges, not to the place of an edge in its triangle: when triangles are changed, they move along.
#include <algorithm>
#include <cassert>
#include <optional>
#include <tuple>
#include <utility>

#include "kyl/data/primitive/JoinedVertices_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::TriangleFanCursor;
using Primitive::WalkFan;

namespace {

constexpr int LargeFan = 256;  // triangles: a flip leaves a border where it was, and doesn't look for it there

// Where the neighbour across an edge keeps its link back. The same triangle may lie across other edges too.
Triangle** LinkBack(const Triangle& t, int edge) {
    Triangle* const n = t.Neighbor[edge];
    for (int k = 0; n && k < 3; ++k)
        if (n->Neighbor[k] == &t && n->Vertex[k] == t.Vertex[NextCorner(edge)]) return &n->Neighbor[k];
    return nullptr;
}

int EdgeTo(const Triangle& from, const Triangle& to) {  // -1 when they aren't neighbours
    const auto* const found = std::find(from.Neighbor, from.Neighbor + 3, &to);
    return found == from.Neighbor + 3 ? -1 : int(found - from.Neighbor);
}

bool HaveCommonEdge(const Triangle& t1, int edge1, const Triangle& t2, int edge2) {
    if (edge1 < 0 || edge1 > 2 || edge2 < 0 || edge2 > 2 || &t1 == &t2) return false;
    return t1.Vertex[NextCorner(edge1)] == t2.Vertex[edge2] && t2.Vertex[NextCorner(edge2)] == t1.Vertex[edge1];
}

// Also tells the triangles around.
void Turn(Triangle& t1, int edge1, Triangle& t2, int edge2) {
    assert(HaveCommonEdge(t1, edge1, t2, edge2));
    Triangle **const back1 = LinkBack(t1, NextCorner(edge1)), **const back2 = LinkBack(t2, NextCorner(edge2));
    TurnEdge(t1, edge1, t2, edge2);
    if (back2) *back2 = &t1;
    if (back1) *back1 = &t2;
}

}  // namespace

void MeshCore::RemoveTriFromPoly(std::vector<Triangle*>& triangles) {
    // Each triangle of this mesh once.
    const std::uint32_t going = Triangle::SearchNumInit();
    std::erase_if(triangles, [&](Triangle* t) {
        return !Triangles.IsPresent(t) || std::exchange(t->SearchNumber, going) == going;
    });
    if (triangles.empty()) return;
    if (Inserted) std::erase_if(*Inserted, [going](const Triangle* t) { return t->SearchNumber == going; });
    const bool isRelinked = RelinkVerticesBeforeRemoval(triangles);
    ResetNumberOfPieces();
    OptimStructUpdate(nullptr, &triangles, false);

    // First all links, because those of a damaged mesh may lead one way only.
    for (Triangle* const t : triangles)
        for (Triangle* const n : t->Neighbor)
            if (n) std::replace(n->Neighbor, n->Neighbor + 3, t, static_cast<Triangle*>(nullptr));
    for (Triangle* const t : triangles) {
        std::fill_n(t->Neighbor, 3, nullptr);
        Triangles.RemoveElm(t, 0);
    }
    for (Triangle* const t : triangles) delete t;
    triangles.clear();
    if (!isRelinked) UpdateTriUsing();
}

bool MeshCore::RelinkVerticesBeforeRemoval(const std::vector<Triangle*>& triangles) {
    const std::uint32_t going = Triangle::SearchNumInit();
    for (Triangle* const t : triangles) t->SearchNumber = going;

    for (Triangle* const t : triangles) {
        for (MeshVertex* const v : t->Vertex) {
            if (!v || v->TriUsing != t) continue;
            Triangle* staying = nullptr;
            WalkFan(t, v, [&](Triangle& other, int) {
                if (other.SearchNumber != going) staying = &other;
                return staying != nullptr;
            });
            if (!staying) return false;
            v->TriUsing = staying;
        }
    }
    return true;
}

bool MeshCore::FlipEdge(Triangle& t1, int edge1, Triangle& t2, int edge2) {
    if (!HaveCommonEdge(t1, edge1, t2, edge2) || t1.Vertex[PreviousCorner(edge1)] == t2.Vertex[PreviousCorner(edge2)])
        return false;
    Triangle *const outer1 = t1.Neighbor[NextCorner(edge1)], *const outer2 = t2.Neighbor[NextCorner(edge2)];
    const short mark1 = t1.GetAttribEdge(NextCorner(edge1)), mark2 = t2.GetAttribEdge(NextCorner(edge2));
    Triangle* const changed[] = {&t1, &t2};
    const MeshEdit edit(*this, {changed, 2});

    Turn(t1, edge1, t2, edge2);
    RefreshFreeEdge(t1, edge1);
    RefreshFreeEdge(t2, edge2);
    if (outer2) t1.SetAttribEdge(edge1, mark2);
    if (outer1) t2.SetAttribEdge(edge2, mark1);
    return true;
}

bool MeshCore::FlipEdge(Triangle& t1, Triangle& t2) { return FlipEdge(t1, EdgeTo(t1, t2), t2, EdgeTo(t2, t1)); }

bool MeshCore::FlipEdge(Triangle& t, int edge) {
    Triangle* const other = edge < 0 || edge > 2 ? nullptr : t.Neighbor[edge];
    return other && FlipEdge(t, edge, *other, other->FindVertexIndex(t.Vertex[NextCorner(edge)]));
}

void MeshCore::RefreshFreeEdge(Triangle& t, int edge) {
    if (edge < 0 || edge > 2) return;
    t.SetAttribEdge(NextCorner(edge), 0);
    t.SetAttribEdge(edge, !t.Neighbor[edge]);
    t.Vertex[edge]->TriUsing = &t;
    for (int k : {edge, NextCorner(edge)}) {
        MeshVertex* const v = t.Vertex[k];
        int triangles = 0;
        const auto state = WalkFan(&t, v, [&triangles](Triangle&, int) { return ++triangles == LargeFan; });
        if (triangles < LargeFan) v->SetAttribFreeEdge(state == TriangleFanCursor::State::Border);
    }
}

int GPolyhedron2::SwitchEdge(Triangle* t1, Triangle* t2, unsigned short flags) {
    constexpr double SmallestSine = double(0.0001f);  // below, the new triangle would be flat
    if (!t1 || !t2) return SwitchResult::NoNeighbours;
    const int edge1 = EdgeTo(*t1, *t2), edge2 = EdgeTo(*t2, *t1);
    if (!HaveCommonEdge(*t1, edge1, *t2, edge2)) return SwitchResult::NoNeighbours;
    if (t1->GetAttribEdge(edge1) || t2->GetAttribEdge(edge2)) return SwitchResult::Forbidden;

    const MeshVertex *const c = t1->Vertex[PreviousCorner(edge1)], *const d = t2->Vertex[PreviousCorner(edge2)];
    const Primitive::Joined joined = FindCommonEdge(*t1, c, *t2, d);
    if (joined == Primitive::Joined::Unknown) return SwitchResult::BrokenLinks;
    if (joined == Primitive::Joined::Yes) return SwitchResult::Forbidden;
    const GVector3 diagonal = c->Position - d->Position;
    for (const GVector3& side : {d->Position - t1->Corner(edge1), c->Position - t2->Corner(edge2)})
        if (GVector3().VectProdParal(side, diagonal, SmallestSine)) return SwitchResult::Flat;

    GPolyhedron* const mesh = t1->Owner;
    // Asked for even if it isn't kept in step: a build in the background has to end before corners change.
    auto* const octree = mesh ? mesh->OptimStruct(MeshCore::Operation::Get, MeshCore::WaitMode::Wait) : nullptr;
    const auto isInOctree = [&](const Triangle* t) {
        return octree && flags & SwitchFlag::KeepOctree && !(flags & SwitchFlag::UnlessWithScratch && t->Scratch);
    };
    for (Triangle* const t : {t1, t2})
        if (isInOctree(t)) octree->RemoveTriangle(t);
    Turn(*t1, edge1, *t2, edge2);
    std::vector<Triangle*>* const list = mesh && flags & SwitchFlag::ListAsInserted ? mesh->Inserted : nullptr;
    for (Triangle* const t : {t1, t2}) {
        if (isInOctree(t)) octree->InsertTriangle(t);
        if (list && std::find(list->begin(), list->end(), t) == list->end()) list->push_back(t);
    }
    return SwitchResult::Done;
}

// ---- Along borders ----

namespace GPolyhedron2 {
namespace {

constexpr int LongestBorder = 10'000;  // edges, of triangles that belong to no mesh

// The edge at a corner by which a turn around it goes on, when it came by the other one; -1 when that isn't at it.
int OtherEdgeAt(int corner, int edge) {
    return edge == corner ? PreviousCorner(corner) : NextCorner(edge) == corner ? corner : -1;
}

// Lets a vertex take the place of another one at the same spot, in all triangles around. The other one stays in the
// mesh, mostly unused: triangles that have both vertices keep them.
void UnifyVertices(Triangle& near, MeshVertex* kept, MeshVertex* replaced) {
    std::vector<Triangle*> users;
    replaced->TriUsing = nullptr;
    const auto look = [&](Triangle* t) {
        if (!t || t->FindVertexIndex(replaced) < 0) return;
        if (t->FindVertexIndex(kept) < 0)
            users.push_back(t);
        else
            replaced->TriUsing = t;
    };
    if (near.Owner)
        for (Triangle* const t : near.Owner->Triangles) look(t);
    else
        look(&near);
    // Both stand a little apart, which may take a triangle to other cells of the octree.
    std::optional<MeshEdit> edit;
    if (near.Owner) edit.emplace(*near.Owner, users);
    for (Triangle* const t : users) std::replace(t->Vertex, t->Vertex + 3, replaced, kept);
    if (!kept->TriUsing) kept->TriUsing = &near;
}

// The edge of the neighbour by which it hangs on an edge of t, both being linked to each other; else -1.
// The corners choose the edge, since two triangles may share two. On a sound mesh no other link is read: threads that
// flip edges beyond the neighbour may be writing those.
int EdgeBack(const Triangle& t, int edge, const Triangle& neighbour) {
    for (int k = 2; k >= 0; --k)
        if (neighbour.Vertex[k] == t.Vertex[NextCorner(edge)] && neighbour.Neighbor[k] == &t) return k;
    for (int k = 0; k < 3; ++k)
        if (neighbour.Neighbor[k] == &t) return k;
    return -1;
}

// Mends the link across an edge, where vertices are double or the neighbour doesn't link back. Gives the neighbour's
// edge, or -1 when the link was cut.
int MendLink(Triangle& t, int edge, short mode, bool& isCompleted) {
    Triangle& n = *t.Neighbor[edge];
    MeshVertex* const ends[] = {t.Vertex[edge], t.Vertex[NextCorner(edge)]};
    int corners[2];
    for (int i = 0; i < 2; ++i) {
        corners[i] = n.FindVertexIndex(ends[i]);
        if (corners[i] < 0) corners[i] = n.FindVertexIndexAt(ends[i]->Position);
    }
    const int back = corners[1];
    if (corners[0] >= 0 && back >= 0 && NextCorner(back) == corners[0]) {
        for (int i = 0; i < 2; ++i)
            if (n.Vertex[corners[i]] != ends[i]) UnifyVertices(n, ends[i], n.Vertex[corners[i]]);
        if (n.Neighbor[back] == &t) return back;
        if (!n.Neighbor[back] && mode == BorderWalkMode::CompleteLinks) {
            n.Neighbor[back] = &t;
            isCompleted = true;
            return back;
        }
    }
    std::replace(n.Neighbor, n.Neighbor + 3, &t, static_cast<Triangle*>(nullptr));
    t.Neighbor[edge] = nullptr;
    return -1;
}

}  // namespace

short NextFacetOnContour(const Triangle* start, short edge, short vertex, Triangle*& nextTriangle,
                         signed char& nextEdge, signed char& nextVertex, Collection::TableSimpleOf<Triangle>* passed,
                         short mode) {
    if (!start || vertex < 0 || vertex > 2 || edge < 0 || edge > 2) return BorderWalkResult::Unfit;
    auto* t = const_cast<Triangle*>(start);
    int corner = vertex, crossing = OtherEdgeAt(corner, edge);
    if (crossing < 0) return BorderWalkResult::Unfit;

    // Damaged links may lead into a loop that misses the start. Brent's cycle detection notices that: it compares each
    // place with a mark, which moves up whenever the number of steps is a power of two.
    std::tuple mark(static_cast<const Triangle*>(start), corner, crossing);
    std::size_t nextMark = 1;
    bool isCompleted = false;
    for (std::size_t steps = 0; t->Neighbor[crossing]; ++steps) {
        const std::tuple place(static_cast<const Triangle*>(t), corner, crossing);
        if (steps > 0 && (place == mark || (t == start && corner == vertex)))
            return isCompleted ? BorderWalkResult::NoBorderButMended : BorderWalkResult::NoBorder;
        if (steps == nextMark) mark = place, nextMark *= 2;
        if (steps > 0 && passed) passed->Add(t);

        const MeshVertex* const pivot = t->Vertex[corner];
        Triangle* const n = t->Neighbor[crossing];
        int back = EdgeBack(*t, crossing, *n), there = n->FindVertexIndex(pivot);
        const bool runsOn = there >= 0 && back >= 0 && OtherEdgeAt(there, back) >= 0;
        if (mode == BorderWalkMode::AcceptNoDamage) {
            if (!runsOn || n->Vertex[back] != t->Vertex[NextCorner(crossing)] ||
                n->Vertex[NextCorner(back)] != t->Vertex[crossing])
                return BorderWalkResult::Unfit;
        } else if (!runsOn) {
            back = MendLink(*t, crossing, mode, isCompleted);
            if (back < 0) break;
            there = n->FindVertexIndex(pivot);
            assert(OtherEdgeAt(there, back) >= 0);
        }
        t = n;
        corner = there;
        crossing = OtherEdgeAt(corner, back);
    }
    assert(!t->Neighbor[crossing]);
    nextTriangle = t;
    nextEdge = static_cast<signed char>(crossing);
    nextVertex = static_cast<signed char>(crossing == corner ? NextCorner(crossing) : crossing);
    return BorderWalkResult::Found;
}

int ContourComesBackOverTriangle(const Triangle& t, int vertex, double distance) {
    const MeshVertex* const start = t.Vertex[vertex];
    Triangle* at = const_cast<Triangle*>(&t);
    auto edge = static_cast<signed char>(vertex), corner = static_cast<signed char>(NextCorner(vertex));
    // A border that was mended on the way may never come back to its start.
    for (std::size_t steps = t.Owner ? 3 * std::size_t{t.Owner->Triangles.size()} : LongestBorder; steps > 0; --steps) {
        if (NextFacetOnContour(at, edge, corner, at, edge, corner, nullptr, BorderWalkMode::CutLinks) !=
            BorderWalkResult::Found)
            return 0;
        const MeshVertex* const v = at->Vertex[corner];
        if (v == start) return 0;
        if (at == &t) continue;
        signed char where = Triangle::Location::Nowhere;
        Math::Algebra::GVector3 normal;
        const double square = t.SquareDistPtTri(v->Position, where, normal, NoLimit);
        if (where == -1 && square < distance * distance) return 1;
    }
    return 0;
}

}  // namespace GPolyhedron2

}  // namespace kyl::Data::Surface
