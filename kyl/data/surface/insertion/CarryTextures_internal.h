// Textures for the triangles that an operation has made.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface {

bool HasTextureCoordinates(const GPolyhedron& mesh);

// The target is the source, meshed anew in places. Each triangle that is new or has changed gets texture and extra data
// of the one under its centre. Its texture coordinates are those under its corners; where it reaches across a seam, or
// beyond the border, the piece under its centre is continued. The source gets its search octree.
void CarryTextures(const Mesh& source, GPolyhedron& target);

// For operations that mesh a mesh anew in its place: at the end of the scope its textures are carried over from how it
// was, also when a stop or an error ends the work early. Declare it before what the work attaches to the mesh.
ScopeBase KeepTextures(Mesh& mesh);

}  // namespace kyl::Data::Surface
