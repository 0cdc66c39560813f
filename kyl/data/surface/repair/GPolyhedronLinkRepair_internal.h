// GPolyhedron::BadLinkRepair as other repairs of the mesh use it.
#pragma once

#include <deque>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

enum RelinkOption : unsigned short {
    FeedFromMesh = 1,  // while edges still wait for a partner, goes on to further triangles of the mesh
    MatchFreeEdges = 2,
};

// GPolyhedron::BadLinkRepair for a mesh that nobody needs after a stop. Then it throws Exception::E_Escape, and leaves
// some of the links cut. Folds are pairs of triangles back to back that are linked across two edges, as at the corners
// of a sheet with two sides.
enum class Folds { Go, Stay };
unsigned RepairLinks(GPolyhedron& mesh, bool withFreeEdges, const Thermometer* onlyForStop, Folds folds = Folds::Go);

// Its second half. Cuts the wrong links of some triangles of a mesh, and of the neighbours that are concerned. Then
// links those that run through an edge in opposite directions. Gives the number of links that were cut or made. The
// queue is empty then.
unsigned RelinkOpenEdges(std::deque<Primitive::Triangle*>& queue, unsigned short options,
                         const Thermometer* onlyForStop = nullptr);

// Two triangles alone at an edge belong together, also where one is turned over and so was left without a link. Whether
// there were any.
bool LinkTurnedTriangles(GPolyhedron& mesh);

}  // namespace kyl::Data::Surface
