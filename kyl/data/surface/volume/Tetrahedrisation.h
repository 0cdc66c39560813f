// Edges of a tetrahedrization that stand in the way of a surface: finding them, and taking them out.
#pragma once

#include <array>
#include <vector>

#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"

namespace kyl::Algo::Reconstruction::FindSurface {
class CurrentExtraction;
}

namespace kyl::Algo::Reconstruction::Tetrahedrisation {

using Data::Primitive::GTetFace;
using Data::Primitive::GTetNeighb;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

struct TetraEdge {
    TetraVertex *first, *second;  // either way round
};

// Vertices need the records of GPolyVolum::InitTables.
std::vector<GTetrah*> TetrasAroundEdge(TetraVertex* a, const TetraVertex* b);
// The edges with all their tetrahedra in the set, and no triangle of the surface on the faces between them.
std::vector<TetraEdge> FindContainedEdges(const std::vector<GTetrah*>& tetras);
// Those that pierce the triangle between two faces: vertices 1 and 0 of the first one, vertex 2 of the second.
std::vector<TetraEdge> FindIntersectingEdges(GPolyVolum& volume, const std::array<const GTetFace*, 2>& faces);
// Whether the surface can grow on both sides of its gap at a vertex: with a candidate, or at least with some face.
bool HasContinuation(const TetraVertex* v, const FindSurface::CurrentExtraction& extraction);

// Fills the room of the tetrahedra around an edge without that edge. The result's "failed": it can't be done, and
// nothing changed. Else the old tetrahedra stay in the table until the inserter's CleanUpCrossedFaces.
PolyVolumeTriangleInserter::Configuration RemoveEdge(TetraVertex* a, TetraVertex* b,
                                                     PolyVolumeTriangleInserter& inserter);
// All edges of a vertex that can be removed, but for those of the surface's triangles.
void RemoveEdges(TetraVertex* v, GPolyVolum& volume);
// Gives what a removed tetrahedron, on side A, noted about a face to the one that took its place.
void TranferInfo(const GTetNeighb& n);

}  // namespace kyl::Algo::Reconstruction::Tetrahedrisation
