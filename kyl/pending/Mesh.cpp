#include "kyl/data/surface/Mesh.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Surface {

// Makes the mesh as CreateMesh does, merges vertices if asked, turns it outwards, and repairs what isn't manifold.
Mesh::Mesh(const std::vector<GPointDouble>&, const std::vector<unsigned>&, bool, bool) {
    NotBuiltYet("mesh from points and triangles");
}

}  // namespace kyl::Data::Surface
