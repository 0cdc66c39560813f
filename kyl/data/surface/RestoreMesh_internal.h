// The way back for work on a mesh that failed, was stopped, or did harm.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Gives a mesh back the elements of an earlier copy of it, whose search octree isn't needed. It stays the same object,
// with its name and hidden parts. Where the work in between has only moved vertices and flipped edges, its vertices and
// triangles stay the same objects, too: whoever started the work may hold some.
void RestoreMesh(GPolyhedron& mesh, const GPolyhedron& former);
// The same in no time, for a copy that isn't needed any longer: after a stop somebody waits. What the mesh had
// meanwhile is deleted in the background.
void RestoreMesh(GPolyhedron& mesh, GPolyhedron&& former);

}  // namespace kyl::Data::Surface::Details
