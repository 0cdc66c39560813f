// The frame for work that changes a mesh in its place.
//
//     const bool isDone = WorkOn(mesh, {.Carried = DuringWork::SetAside}, [&](Mesh& part) { return Reduce(part); });
//
// Work that fails, throws, is stopped or lacks memory in one of its steps leaves the mesh as it was. Taking over what
// the mesh carries comes last, and has no way back.
#pragma once

#include <functional>
#include <optional>

#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface::Details {

// From the outside in.
struct WorkNeeds {
    // Pieces that are there twice in the same place are worked on once, and come out alike; see DoubledMesh_internal.h.
    bool AreCopiesAlike = false;
    // What the mesh carries is taken over to its new triangles at the end. Null where the edits of the work see to it.
    std::optional<DuringWork> Carried = {};
};

// The work gets the mesh, or one without its second copies, and returns whether it has succeeded. It may be called
// again for the whole mesh, when it isn't clear afterwards which piece has become what.
bool WorkOn(Mesh& mesh, const WorkNeeds& needs, const std::function<bool(Mesh& part)>& work);

}  // namespace kyl::Data::Surface::Details
