// Vertices count as one if they lie in exactly the same place. Then the edges at which either mesh ends are sorted by
// their ends, and each must have its partner, be an outline of both meshes, or lie apart from the other one.
#include "kyl/algo/fusion/stitch/CommonEdges_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <unordered_map>
#include <utility>

#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;

namespace {

constexpr double Alongside = 0.1;  // of an edge: where the same border goes on in the other mesh, that is farther

using Place = std::array<double, 3>;
Place PlaceOf(const GPointDouble& p) { return {p.x + 0.0, p.y + 0.0, p.z + 0.0}; }  // + 0.0 makes -0.0 a 0.0

// The ends are kept in sorted order, so two triangles that run along an edge in opposite
// directions still get the same key. Rises keeps the direction that this loses: neighbours that
// face the same way differ in it, triangles lying on each other agree.
struct End {  // where a mesh ends, or goes on with what the other one has, too
    std::pair<Place, Place> Ends;
    enum Kind { OfBase, OfCommonPart, OfRest } Of;
    bool Rises, NeedsPartner;
    Triangle* Face;
    int Edge;
};

std::vector<End> FindEnds(const GPolyhedron& base, const GPolyhedron& overlap, const Coverage& coverage) {
    std::vector<End> ends;
    const auto add = [&](Triangle* t, int edge, End::Kind kind, bool needsPartner) {
        // The pair that minmax returns only refers to these two locals; it is copied into the End
        // before they go.
        const Place from = PlaceOf(t->Corner(edge)), to = PlaceOf(t->Corner(NextCorner(edge)));
        ends.push_back({std::minmax(from, to), kind, from < to, needsPartner, t, edge});
    };
    const auto isCommon = [&](const Triangle* t) { return coverage.OfTriangle[t->TableIndex] == Coverage::InBoth; };
    for (Triangle* const t : base.Triangles)
        for (const int edge : {0, 1, 2})
            if (!t->Neighbor[edge]) add(t, edge, End::OfBase, false);
    for (Triangle* const t : overlap.Triangles)
        for (const int edge : {0, 1, 2}) {
            // An edge between the common part and the rest is recorded once, from the side of the
            // rest. It needs a partner there, because the rest is about to lose its neighbour; a
            // free edge of the rest may stay free.
            const Triangle* const beyond = t->Neighbor[edge];
            if (isCommon(t)) {
                if (!beyond) add(t, edge, End::OfCommonPart, false);
            } else if (!beyond || isCommon(beyond)) {
                add(t, edge, End::OfRest, beyond != nullptr);
            }
        }
    // Stable, and the base's edges were added first: so within a group of equal ends, an edge of
    // the base precedes those of the overlapping mesh.
    std::ranges::stable_sort(ends, {}, &End::Ends);
    return ends;
}

// What lies on the base with a corner that isn't one of the base's lies there in another way.
bool TouchesOnlyAtVertices(const GPolyhedron& base, const GPolyhedron& overlap, const Coverage& coverage) {
    std::vector<Place> places;
    for (const MeshVertex* const v : base.Vertices) places.push_back(PlaceOf(v->Position));
    std::ranges::sort(places);
    return std::ranges::all_of(overlap.Vertices, [&](const MeshVertex* v) {
        // A vertex without coverage passes unseen. For the others the comparison is exact, without
        // any tolerance.
        return !coverage.OfVertex[v->TableIndex] || std::ranges::binary_search(places, PlaceOf(v->Position));
    });
}

}  // namespace

std::vector<CommonEdge> FindCommonEdges(const Mesh& base, const Mesh& overlapping, const Coverage& coverage,
                                        const Reach& reach) {
    const GPolyhedron &ofBase = base.Convert(), &ofOverlap = overlapping.Convert();
    if (!TouchesOnlyAtVertices(ofBase, ofOverlap, coverage)) return {};
    const std::vector<End> ends = FindEnds(ofBase, ofOverlap, coverage);
    std::vector<CommonEdge> edges;
    std::unordered_map<const MeshVertex*, const MeshVertex*> inBase;
    // The first partner found for a vertex stays its only one. If a later edge pairs it with
    // another base vertex in the same place, the search fails, as one vertex can't be replaced by
    // two.
    const auto areSame = [&](const MeshVertex* own, const MeshVertex* other) {
        return inBase.try_emplace(own, other).first->second == other;
    };
    for (auto first = ends.begin(), last = first; first != ends.end(); first = last) {
        // Each round takes one group of edges with equal ends, and its size decides what is
        // allowed.
        last = std::find_if(first, ends.end(), [&](const End& end) { return end.Ends != first->Ends; });
        const auto count = last - first;
        if (count == 1) {
            if (first->NeedsPartner) return {};
            if (first->Of == End::OfCommonPart) continue;
            const Mesh& other = first->Of == End::OfBase ? overlapping : base;
            const GPointDouble &a = first->Face->Corner(first->Edge), &b = first->Face->Corner(NextCorner(first->Edge));
            // An edge without a partner must lie apart from the other mesh, which is probed at its
            // middle. With a length of 20 and a reach of 5, the radius is min(5, 0.1 * 20) = 2.
            if (NearestPoint(other, a + (b - a) / 2.0, {}, {std::min(reach.MaxDistance, Alongside * (b - a).Length())}))
                return {};
            continue;
        }
        const End &one = *first, &other = *(first + 1);
        if (count > 2) return {};
        if (one.Of == End::OfBase && other.Of == End::OfCommonPart && one.Rises == other.Rises) continue;  // an outline
        // What is left must be an edge of the base, then one of the rest running the other way.
        // Two edges of the base in one place end the search, and so does an edge without length,
        // since neither of its sides rises.
        if (one.Of != End::OfBase || other.Of != End::OfRest || one.Rises == other.Rises) return {};
        const MeshVertex *const *const v = one.Face->Vertex, *const *const w = other.Face->Vertex;
        // The directions are opposite, so the start of one edge meets the end of the other.
        if (!areSame(w[other.Edge], v[NextCorner(one.Edge)]) || !areSame(w[NextCorner(other.Edge)], v[one.Edge]))
            return {};
        edges.push_back({one.Face, other.Face, one.Edge, other.Edge});
    }
    return edges;
}

void SewAlong(GPolyhedron& base, const std::vector<CommonEdge>& edges) {
    std::unordered_map<MeshVertex*, MeshVertex*> inBase;
    for (const auto& [t, other, edge, otherEdge] : edges) {
        inBase.emplace(other->Vertex[otherEdge], t->Vertex[NextCorner(edge)]);
        inBase.emplace(other->Vertex[NextCorner(otherEdge)], t->Vertex[edge]);
    }
    // This goes over all triangles, since some touch the seam with just a corner and have no edge
    // in the list.
    for (Triangle* const t : base.Triangles)
        for (MeshVertex*& v : t->Vertex)
            if (const auto found = inBase.find(v); found != inBase.end()) v = found->second;
    for (const auto& [t, other, edge, otherEdge] : edges) Data::Surface::Link(t, edge, other, otherEdge);
    base.UpdateTriUsing();
    std::vector<MeshVertex*> seam;
    for (const auto& [own, v] : inBase) seam.push_back(v);
    // Several vertices of the overlapping mesh may have the same one in the base. Sorting brings
    // such duplicates together for unique, and makes the order independent of the hash map's.
    std::ranges::sort(seam, {}, &MeshVertex::TableIndex);
    seam.erase(std::unique(seam.begin(), seam.end()), seam.end());
    SplitPinchedVertices(base, seam);
    for (MeshVertex* const v : seam) v->ResetCompressedNormal();
    base.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace kyl::Algo::Fusion::Stitch
