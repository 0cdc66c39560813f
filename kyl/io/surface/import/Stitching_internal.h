// Sews a mesh together along borders that lie within a tolerance of each other.
#pragma once

#include <memory>

#include "kyl/io/surface/import/PolyLoadHelper.h"

namespace kyl::IO::MeshImport {

// Merges the vertices of free edges, links these edges, and takes out triangles that lose a corner by it, and those
// without area that join no others. The loaded mesh comes with its records. Adds the triangles that are left out to its
// code, and reports the flat ones.
//
// Selected triangles are then those that may be reduced, if markSeams: none around a merged vertex.
void Stitch(Data::Surface::Helper::PolyLoadHelper::LoadResult& loaded, double accuracy, bool markSeams,
            MeshReport& report, General::Thermometer* progress);

}  // namespace kyl::IO::MeshImport
