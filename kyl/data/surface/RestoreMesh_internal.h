// The way back for work on a mesh that failed, was stopped, or did harm.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface::Details {

// Gives a mesh back the elements of an earlier copy of it, whose search octree isn't needed. It stays the same object,
// with its name and hidden parts. Where the work in between has only moved vertices and flipped edges, its vertices and
// triangles stay the same objects, too: whoever started the work may hold some.
void RestoreMesh(GPolyhedron& mesh, const GPolyhedron& former);
// The same in no time, for a copy that isn't needed any longer: after a stop somebody waits. What the mesh had
// meanwhile is deleted in the background.
void RestoreMesh(GPolyhedron& mesh, GPolyhedron&& former);

// For work on a mesh that may break off half-way: unless it is dropped, the mesh becomes at its end what it was at its
// start. The octree may follow in the background.
class WayBack {
public:
    explicit WayBack(Mesh& mesh);

    // At the end of the work. Throws E_NotEnoughMemory when that went on after a step without enough of it.
    void Drop();

private:
    StepsInMemory m_InMemory;
    ScopeBase m_Restore;
};

}  // namespace kyl::Data::Surface::Details
