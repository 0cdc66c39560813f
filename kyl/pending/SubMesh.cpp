#include "kyl/data/surface/SubMesh.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Surface {

// By MeshToolbox::GetSubMesh, without textures. Empty when the triangles aren't all of one mesh.
Mesh SubMesh::ToMesh() const { NotBuiltYet("mesh of its own from triangles of another"); }

}  // namespace kyl::Data::Surface
