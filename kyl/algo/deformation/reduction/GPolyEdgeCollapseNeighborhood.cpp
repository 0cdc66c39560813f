// Gathers the triangles around an edge that is to collapse, and checks that their links allow it.
//
// The wings of a triangle that vanishes are its neighbours across the two edges that fall together: they become
// neighbours of each other.
#include <algorithm>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;

namespace {

void AddOnce(TriangleList& list, Triangle* t) {
    if (t && std::ranges::find(list, t) == list.end()) list.push_back(t);
}

bool LinksTo(const Triangle& t, const Triangle* other) { return std::ranges::count(t.Neighbor, other) != 0; }

// The far ends of a triangle's free edges at a corner; null where the edge has a neighbour.
MeshVertex* BorderAfter(const Triangle& t, int corner) {
    // Edge k leaves Vertex[k] and has Neighbor[k] across it, so the edge that arrives at a corner
    // has the index before it.
    return t.Neighbor[corner] ? nullptr : t.Vertex[NextCorner(corner)];
}
MeshVertex* BorderBefore(const Triangle& t, int corner) {
    return t.Neighbor[PreviousCorner(corner)] ? nullptr : t.Vertex[PreviousCorner(corner)];
}

// Adds the pairs of triangles whose free edges, one at a and one at b, fall together.
bool AddMeetingBorders(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, TriangleList& neighbors) {
    for (Triangle* const t : around) {
        const int i = t->FindVertexIndex(a);
        if (i < 0 || Holds(t, b)) continue;
        const MeshVertex *const after = BorderAfter(*t, i), *const before = BorderBefore(*t, i);
        if (!after && !before) continue;
        for (Triangle* const u : around) {
            const int j = u->FindVertexIndex(b);
            if (j < 0 || Holds(u, a)) continue;
            // The edges fit if they run opposite ways once a and b are one: a to x here, x to b
            // there. Around a hole 0 1 2 whose vertex 0 goes to 1, triangle 2 4 0 has the free
            // edge 0 to 2 and triangle 1 3 2 has 2 to 1, so they meet.
            if (!(after && after == BorderBefore(*u, j)) && !(before && before == BorderAfter(*u, j))) continue;
            AddOnce(neighbors, t);
            AddOnce(neighbors, u);
            // Neighbours across another edge would then share two edges, and lie folded on each
            // other.
            if (LinksTo(*t, u)) return false;
        }
    }
    return true;
}

}  // namespace

bool IsSound(const Triangle& t) {
    for (int k = 0; k < 3; ++k) {
        if (t.Vertex[k] == t.Vertex[NextCorner(k)]) return false;
        const int back = EdgeBack(t, k);
        // The neighbour has to link back and run along the edge the other way; starting at the
        // same vertex, it would be wound against t.
        if (t.Neighbor[k] && (back < 0 || t.Neighbor[k]->Vertex[back] == t.Vertex[k])) return false;
    }
    return true;
}

// True means failure: the links broke on the way. Triangles are appended, and those met before the
// break stay in the list.
bool CollectTrianglesAroundVertex(const FanCursor& start, TriangleList& fan) {
    const Triangle* const t = start.GetTriangle();
    const MeshVertex* const v = t && start.GetCorner() >= 0 ? t->Vertex[start.GetCorner()] : nullptr;
    return WalkFan(t, v, [&fan](Triangle& each, int) { fan.push_back(&each); }) == FanCursor::State::Broken;
}

// Appends the fan of the vertex that goes, then that of the destination, without looking for
// repeats: an inner edge between vertices of six triangles each gives 12 entries for 10 triangles.
// After false, the list may be filled in part.
bool EdgeCollapseGetTrianglesConcerned(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                                       Triangle& ioTriangleToSuppress, TriangleList& oConcernedTriangles) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, ioTriangleToSuppress, oConcernedTriangles);
    Triangle* const t = &ioTriangleToSuppress;
    if (CollectTrianglesAroundVertex({t, iVertexToSuppress}, oConcernedTriangles)) return false;
    const int edge = t->GetEdge(iVertexToSuppress, iVertexDestination);
    if (edge < 0) return false;
    Triangle* const across = t->Neighbor[edge];
    if (CollectTrianglesAroundVertex({across ? across : t, iVertexDestination}, oConcernedTriangles)) return false;
    // On a free edge, t stands in for the missing triangle across, and is entered a third time.
    if (!across) oConcernedTriangles.push_back(t);
    return true;
}

// Uses the triangles stored with a vertex where there are any, instead of walking over links. The
// list is cleared first, and triangles at both ends are taken from the first vertex alone.
void EdgeCollapseReduceGetNeighborhood(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                                       TriangleList& oConcernedTriangle) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, oConcernedTriangle);
    TriangleList& around = oConcernedTriangle;
    around.clear();
    if (const ReduceVertexED* const data = ReduceDataOf(iVertexToSuppress)) around = data->Triangles;
    const auto add = [&](Triangle& t, int = 0) {
        if (!Holds(&t, iVertexToSuppress)) around.push_back(&t);
    };
    if (const ReduceVertexED* const data = ReduceDataOf(iVertexDestination)) {
        for (Triangle* const t : data->Triangles) add(*t);
        return;
    }
    // A walk needs a triangle to start from; if none in the list holds the destination, the list
    // stays as it is.
    const auto start = std::ranges::find_if(around, [&](const Triangle* t) { return Holds(t, iVertexDestination); });
    if (start != around.end()) WalkFan(*start, iVertexDestination, add);
}

// Changes no triangle. False means that the collapse would fold the surface; the two output lists,
// which are not cleared here, may then be incomplete.
bool EdgeCollapseFillInformation(const MeshVertex* iVertexToSuppress, const MeshVertex* iVertexDestination,
                                 const Triangle& iTriangleToSuppress, const TriangleList& iConcernedTriangles,
                                 TriangleList& oNeighborsTriangles, TriangleList& oSuppressedTriangles) {
    KYL_TRACE(iVertexToSuppress, iVertexDestination, iTriangleToSuppress, iConcernedTriangles, oNeighborsTriangles,
              oSuppressedTriangles);
    for (Triangle* const t : iConcernedTriangles) {
        const int edge = t->GetEdge(iVertexToSuppress, iVertexDestination);
        if (edge < 0) continue;
        AddOnce(oSuppressedTriangles, t);
        Triangle *const wing1 = t->Neighbor[NextCorner(edge)], *const wing2 = t->Neighbor[PreviousCorner(edge)];
        AddOnce(oNeighborsTriangles, wing1);
        AddOnce(oNeighborsTriangles, wing2);
        // In a tetrahedron, triangle 0 1 2 on the edge 0 1 has the wings 1 2 3 and 0 2 3, which
        // already share the edge 2 3. A missing wing leaves nothing to link twice.
        if (wing1 && wing2 && (wing1 == wing2 || LinksTo(*wing1, wing2))) return false;
    }
    return AddMeetingBorders(iVertexToSuppress, iVertexDestination, iConcernedTriangles, oNeighborsTriangles);
}

// Asks the stored attribute of the far end as well as the links, so the attributes have to be up
// to date.
MeshVertex* FindOtherFreeEdgeNeighbor(const MeshVertex* a, const MeshVertex* b, const TriangleList& around) {
    for (const Triangle* const t : around) {
        const int corner = t->FindVertexIndex(a);
        if (corner < 0) continue;
        for (MeshVertex* const end : {BorderAfter(*t, corner), BorderBefore(*t, corner)})
            if (end && end != b && end->GetAttribFreeEdge()) return end;
    }
    return nullptr;
}

}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse
