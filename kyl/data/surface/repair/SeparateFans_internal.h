// Vertices at which several fans of triangles meet.
#pragma once

#include <cstdint>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::Details {

// Which triangles at a vertex are one fan.
enum class FanOf {
    Links,        // those that are linked, one to the next
    CommonEdges,  // those that share edges, so also all sheets that meet in one
};

// By the links. Corner k of triangle t has the number 3 t + k. The corners of each fan are a set.
Collection::DisjointSets FindLinkedFans(const MeshCore& mesh);

// Whether at each vertex, all triangles are linked to one fan. A look that costs little: most meshes have no others.
bool HasOnlyWholeFans(const MeshCore& mesh);

// Gives each fan a vertex of its own, in the same place and with the same attributes; the first one keeps the old. No
// triangle goes. Returns the number of new vertices, which come last in the table. All corners must be vertices of the
// mesh, and the caller sees to its octree.
std::uint32_t SeparateFans(MeshCore& mesh, FanOf kind);

}  // namespace kyl::Data::Surface::Details
