// For algorithms that read the normals of vertices, which a mesh from a file may lack.
#pragma once

#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface {

// The mesh itself when all its vertices have normals, and else a copy to which they were added.
Mesh WithNormals(const Mesh& mesh);

}  // namespace kyl::Data::Surface
