// The edges that remeshing splits at most, so that the surface stays what it is.
#pragma once

#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/remesh/Remesh.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Deformation::RemeshInternal {

struct KeptEdges {
    std::vector<std::pair<MeshVertex*, MeshVertex*>> All = {};
    std::unordered_set<const MeshVertex*> StayingVertices = {};  // the ends of all that aren't mere creases
};

// Sharp edges, if the caller wants that; seams of textures; edges along which sheets touch, which both need there; and
// creases: where new edges would take much of the thickness of a wall, or an adaptive mesh would clearly miss its
// tolerance. The length is the wanted one, unless the mesh is adaptive: then each vertex has its own.
KeptEdges FindKeptEdges(const Mesh& mesh, const Remesh::Input& iParam, double length, Thermometer* gauge);

// Of the surface across the edge between two triangles.
double CurvatureAcross(const Triangle& t, int edge);

}  // namespace kyl::Algo::Deformation::RemeshInternal
