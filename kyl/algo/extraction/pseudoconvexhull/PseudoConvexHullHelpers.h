// A tetrahedrization that is divided into internal (kept) and external (carved) tetrahedra: the marks, tests for places
// where the surface between the two touches itself, and their local repairs.
//
// A missing neighbour is neither internal nor external. Lists are appended to. The walks leave marks in the tetrahedra
// while they run, so one thread at a time works on a tetrahedrization.
#pragma once

#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GTetrah.h"

namespace kyl::Algo::Extraction::PseudoConvexHullHelpers {

using Data::Primitive::GTetInfo;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Edge = std::pair<TetraVertex*, TetraVertex*>;  // of the tetrahedrization

// The mark is a flag of face 0. A new tetrahedron is external.
inline bool IsTetraInternal(const GTetrah* t) { return t->Info[0].Has(GTetInfo::Visited); }
inline bool IsTetraExternal(const GTetrah* t) { return !IsTetraInternal(t); }
inline void SetTetraInternal(GTetrah* t) { t->Info[0].Set(GTetInfo::Visited); }
inline void SetTetraExternal(GTetrah* t) { t->Info[0].Set(GTetInfo::Visited, false); }

int CountInternalNeighbours(const GTetrah* t);
bool HasVertexAmong(const GTetrah* t, const std::vector<TetraVertex*>& vertices);

// Flips the mark of a tetrahedron that shares it with none of its neighbours, and tells whether it did.
bool DetectAndRemoveIsolatedTetras(GTetrah* t);

// Whether the internal tetrahedra around an edge form one run at most. The ring gets all that lie around it; but an
// edge whose first face found is on the outer boundary counts as manifold, with an empty ring.
bool IsEdgeManifold(const Edge& edge, std::vector<GTetrah*>& ring);
// True when the edge is pinched. Then the external tetrahedra around it that have two internal neighbours or more, and
// none of the initial vertices, become internal.
bool DetectAndRepairNonManifoldEdge(const Edge& edge, const std::vector<TetraVertex*>& initialVertices,
                                    std::vector<GTetrah*>& changed);

// Whether no tetrahedron around w but t is external. The internal ones go to "others".
bool IsExternalVertexManifold(TetraVertex* w, const GTetrah* t, std::vector<GTetrah*>& others);
// Whether no tetrahedron around w but t is internal. The external ones go to "others".
bool IsInternaVertexManifold(TetraVertex* w, GTetrah* t, std::vector<GTetrah*>& others);
// Both of the following give false when they find a pinch.
// An external tetrahedron that opens by one face only, and whose tip touches other carved space, is filled.
bool DetectAndRepairExternalNonManifoldVertex(GTetrah* t, std::vector<GTetrah*>& changed);
// Where the tip of an internal tetrahedron that hangs by one face touches another, external ones around it are filled.
bool DetectAndRepairInternalNonManifoldVertex(GTetrah* t, std::vector<GTetrah*>& changed);

// The test for every kind of pinch, given all tetrahedra around a vertex: the internal ones hang together by their
// faces, and so do the external ones, with what lies beyond the outer boundary.
bool IsStarManifold(const TetraVertex* w, const std::vector<GTetrah*>& star);

}  // namespace kyl::Algo::Extraction::PseudoConvexHullHelpers
