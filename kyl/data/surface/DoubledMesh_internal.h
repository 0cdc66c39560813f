// Models are often stored twice in the same place: by mistake, or so that both sides of a sheet are seen. Work that
// changes the two copies apart makes them cross each other everywhere.
//
//     if (const auto copies = SplitCopies(mesh)) return JoinCopies(Work(copies->First), *copies);
#pragma once

#include <functional>
#include <optional>

#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface::Details {

struct MeshCopies {
    Mesh First, Second;
    bool IsTurned;  // the second faces the other way
};

// Null unless each triangle of the mesh is there twice, and no edge joins the copies.
std::optional<MeshCopies> SplitCopies(const Mesh& mesh);

// The first one as it was changed, twice. Each copy carries what was on its own.
Mesh JoinCopies(const Mesh& changed, const MeshCopies& copies);

// For work that changes a mesh in its place: does it with the first copy, and then gives the mesh both. False, and
// nothing is done, unless it is there twice. The mesh stays as it was when the work returns false.
bool ChangeAlike(Mesh& mesh, const std::function<bool(Mesh& first)>& work);
// The same also if only some pieces are there several times, as parts of an assembly may be. The work may call this
// again, for the third copies. False also when it isn't clear afterwards which piece has become what, as after work
// that moves them far; then the mesh stays as it was.
bool ChangePiecesAlike(Mesh& mesh, const std::function<bool(Mesh& first)>& work);

}  // namespace kyl::Data::Surface::Details
