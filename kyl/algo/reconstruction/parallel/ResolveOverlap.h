// Leaves each part of a surface to one of several meshes that overlap, as FuseParallelMeshingMeshes does before it
// joins them.
//
//     std::vector<Mesh> meshes{west, east};  // made of the points in each box
//     FuseParallelMeshingMeshesInternal::ResolveOverlap({boxOfWest, boxOfEast}, margin, meshes, progress);
//
// The meshes are edited in place, and so are all handles that share them. They must have the same vertices where they
// overlap, within the absolute accuracy. Gauges may be null; a stop throws E_Escape, and leaves the meshes partly
// edited.
#pragma once

#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {

// Crops each mesh to the triangles that lie wholly in its box less half the margin, turns overlapping pieces alike, and
// removes duplicates. Box k belongs to mesh k. The margin is by how much boxes reach beyond their share on each side.
void ResolveOverlap(const std::vector<GBBox>& boxes, double margin, std::vector<Mesh>& meshes, Thermometer* progress);

// Where two boxes overlap, the later mesh loses the triangles that the earlier one covers: all their corners are its
// vertices, or one of their edges or corners lies inside of it. Those that meet it along its border stay.
void RemoveDuplicatedTriangles(const std::vector<GBBox>& boxes, std::vector<Mesh>& meshes, Thermometer* progress);

// Deletes triangles of the mesh, each listed once, and the vertices that only they used. Every vertex that stays then
// has a TriUsing that stays too.
void RemoveTrianglesAndUpdateRelevantTriUsing(const std::vector<Triangle*>& triangles, Mesh& mesh);

}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal
