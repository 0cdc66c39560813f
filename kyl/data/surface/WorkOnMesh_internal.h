// The frame for work that changes a mesh in its place. It does what all such work needs, from the outside in:
//
//   1. Pieces that a model has twice in the same place are worked on once, and come out alike; see
//   DoubledMesh_internal.h.
//   2. What the mesh carries is taken over to its new triangles at the end; see KeepCarriedData.
//   3. Work that fails, throws, is stopped or lacks memory in one of its steps leaves the mesh as it was.
//
//     const bool isDone = WorkOn(mesh, {.Carried = DuringWork::SetAside}, [&](Mesh& part) { return Reduce(part); });
#pragma once

#include <functional>
#include <optional>

#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface::Details {

struct WorkNeeds {
    bool AreCopiesAlike = true;
    std::optional<DuringWork> Carried = {};  // null where the edits of the work see to it
};

// The work gets the mesh, or one without its second copies, and returns whether it has succeeded. It may be called
// again for the whole mesh, when it isn't clear afterwards which piece has become what.
bool WorkOn(Mesh& mesh, const WorkNeeds& needs, const std::function<bool(Mesh& part)>& work);

}  // namespace kyl::Data::Surface::Details
