// Holds a mesh whose vertices have moved to the surface from which it came.
#pragma once

#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// For a mesh whose vertices have moved, from these places by their table indices. Each may be near the surface that it
// came from, and yet the triangles between them cut a corner off. Moves vertices back, at first halfway, until no
// triangle is farther than the distance from the surface, and no place of the former triangles from the mesh.
//
// The surface has a search octree. One that isn't the former mesh may lie anywhere: then triangles only mustn't go
// farther from it than they were. Throws Exception::E_Escape after a stop.
void TakeBackDepartures(MeshCore& mesh, const std::vector<GPointDouble>& formerPlaces, const Mesh& surface,
                        bool isFormerMesh, double distance, Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
