// Makes the segment between two vertices of a tetrahedrization one of its edges, by flips.
//
//     PolyVolumeEdgeInserter inserter(volume, true);
//     for (const auto& edge : edges)
//         if (!inserter.InsertSuccesiveEdge(edge).success) ...
//
// It fails where the segment runs exactly through a vertex, and where the flips find no way. The tetrahedrization is
// sound afterwards in any case, though it may have changed. Flips pay no heed to forced faces, so edges come before
// triangles, and before the tables of a surface extraction.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GTetFace.h"

namespace kyl::Data::Surface {
class GPolyVolum;
}

namespace kyl::Algo::Reconstruction {

enum class EdgeState {
    NotForced = 0,
    InProgress = 1,  // isn't started again
    Forced = 2,
    Failed = 3,  // isn't tried again
};

// The states of edges, by the positions of their ends in the table of vertices, either way round.
class EdgeMap {
public:
    void SetEdgeAsNotForced(int i, int j) { Set(i, j, EdgeState::NotForced); }
    void SetEdgeAsInProgress(int i, int j) { Set(i, j, EdgeState::InProgress); }
    void SetEdgeAsForced(int i, int j) { Set(i, j, EdgeState::Forced); }
    void SetEdgeAsFailed(int i, int j) { Set(i, j, EdgeState::Failed); }
    bool IsInProgressEdge(int i, int j) const { return Get(i, j) == EdgeState::InProgress; }
    bool IsForcedEdge(int i, int j) const { return Get(i, j) == EdgeState::Forced; }
    bool IsFailedEdge(int i, int j) const { return Get(i, j) == EdgeState::Failed; }
    void ClearEdgeList();  // forgets all but the forced ones

private:
    using Key = std::array<int, 2>;  // the smaller first
    void Set(int i, int j, EdgeState state);
    EdgeState Get(int i, int j) const;

    std::map<Key, EdgeState> m_States;
    std::vector<Key> m_Recent;  // set since the last clearing, which so needn't look at all forced edges
};

namespace EdgeInsertionHelpers {

using Data::Primitive::GTetNeighb;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Edge = std::pair<TetraVertex*, TetraVertex*>;  // nulls: none

Edge FindMissingEdge(const GTetrah* t1, const GTetrah* t2);  // of neighbours: the vertex that each has for itself
Edge FindEdgeToAvoid(const GTetrah* t1, const GTetrah* t2, const GTetrah* t3);  // that t1 shares with two neighbours
Edge GetOppositeEdge(const GTetrah* t, const Edge& e);
// Appends the faces around a set, with the set on side A.
void FindExternalSurface(const std::vector<GTetrah*>& tetras, std::vector<GTetNeighb>& out);
// Links a new tetrahedron with what lies on side B of those faces that it has too.
void UpdateFaces(const std::vector<GTetNeighb>& boundary, GTetrah* t);

}  // namespace EdgeInsertionHelpers

class PolyVolumeEdgeInserter {
public:
    using Edge = EdgeInsertionHelpers::Edge;
    using GPolyVolum = Data::Surface::GPolyVolum;
    using GTetrah = Data::Primitive::GTetrah;

    struct Configuration {
        std::vector<GTetrah*> tetras;  // that the last flip made, where it tells them
        bool success = false;
    };

    GPolyVolum* volume;
    bool protectForcedEdges;  // else they give way, but only to an edge that finds no other room
    int depth = 0;            // attempts for the edge at work; there are at most 100
    EdgeMap edgeMap;

    PolyVolumeEdgeInserter(GPolyVolum& tetrahedrization, bool protect)
        : volume(&tetrahedrization), protectForcedEdges(protect) {}

    Configuration InsertSuccesiveEdge(const Edge& e);  // on success the edge exists, and counts as forced

    // ---- Steps
    Configuration InsertEdge(const Edge& e);                      // flips from both ends, until it exists
    Configuration InsertEdge(const Edge& e, Configuration& cfg);  // one step, at its first end

    // These fail, and change nothing, unless the new tetrahedra fill just the room of the old ones.
    Configuration Flip2To3(GTetrah* t1, GTetrah* t2);
    Configuration Flip3To2(GTetrah* t1, GTetrah* t2, GTetrah* t3);
    // With the two tetrahedra that touch both sets from outside, and their neighbour in the second.
    Configuration Flip3To2Extended(const std::vector<GTetrah*>& pair, const std::vector<GTetrah*>& around);

    // Removes an edge around which the first end of the wanted one stands; if the other end does too, the wanted edge
    // takes its place. With mayClear, edges beside it may go for that, even when it fails in the end.
    Configuration ReplaceEdge(const Edge& edge, const Edge& wanted, bool mayClear);
    Configuration ReplaceCrossedEdge(const Edge& e);  // the first one that e runs through
};

}  // namespace kyl::Algo::Reconstruction
