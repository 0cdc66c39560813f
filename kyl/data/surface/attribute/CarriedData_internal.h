// What a mesh carries beside its shape, taken over to another one: textures and their coordinates, values or colours,
// classes and other extra data of triangles and vertices. Extra data that files don't hold are records of algorithms,
// and stay behind.
//
//     const ScopeBase carried = KeepCarriedData(mesh);  // then mesh it anew, as you like
//
// Small edits see to it themselves: see LocalEdits_internal.h.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface {

bool HasCarriedData(const GPolyhedron& mesh);

// Where the texture of a mesh is cut, and into which pieces, for those who need it several times. The mesh must outlive
// it unchanged.
class SeamTable;
std::shared_ptr<const SeamTable> FindSeams(const GPolyhedron& mesh);

// For operations that mesh a mesh anew in its place: at the end of the scope it gets what it carried before, also when
// a stop or an error ends the work early. Declare it before what the work attaches to the mesh. Nested scopes of one
// mesh give the same as the outermost, but take their time; none may stand within one that is OnlyMoved. A mesh that
// carries nothing isn't copied.
//
// Work that changes most triangles many times needn't move their data along each time: set aside, they leave the mesh
// for its time. Where a texture is cut they stay nevertheless, since edits look out for its seams.
//
// Work that only moves vertices takes a small part of the time, since the mesh needn't be copied nor searched: they
// find what lies under them next to where they were. No triangle may then come, go or get another corner.
//
// Work that raises the surface on purpose, as where it makes a rounded edge sharp again, has what is carried go on by
// its slope: the new place of a vertex counts, and not its foot. Seams of a texture would hold vertices back there, so
// it is set aside in any case.
enum class DuringWork { Carried, SetAside, OnlyMoved, Raised };
ScopeBase KeepCarriedData(GPolyhedron& mesh, DuringWork during = DuringWork::Carried);
// For such work on a copy, which CarryOver then loads: its triangles have nothing, unless a texture is cut.
GPolyhedron UnloadedCopy(const GPolyhedron& mesh);

// The target shows the source's surface, or a part of it, in other triangles. Those that stand where they stood, at the
// same index, keep what they have, as after an edit. Any other triangle gets the texture and extra data of the one
// under its centre, and any other vertex the mix of the corners around it; where colours would get duller by that, some
// more of the strongest. Nothing comes from the back of a thin wall, or from across a seam of the texture: where a
// triangle reaches beyond one, the piece under its centre is continued.
// It takes less time with one of the source's triangles near each of the target's, by their indices, and with the seams
// of the source, if they are known.
void CarryOver(const GPolyhedron& source, GPolyhedron& target, const std::vector<Primitive::Triangle*>& near = {},
               const SeamTable* seams = nullptr);

// The same without a search, for a new mesh that was built from parts of others: for each of its triangles, the old one
// that it was, lies on, or lies next to. Null: it gets nothing; no list at all: nothing does. Where the old meshes show
// different kinds of values, the first one's counts, and vertices from the others have none.
void CarryOver(const std::vector<const Primitive::Triangle*>& origins, GPolyhedron& target);

// After CarryOver, for vertices that lie above the former surface: see DuringWork::Raised. (RaisedData.cpp)
void CarryUpwards(const GPolyhedron& former, GPolyhedron& mesh);

bool HasSeams(const GPolyhedron& mesh);  // edges where a texture is cut

// These edges, each once, by the indices of their vertices.
std::vector<std::array<std::uint32_t, 2>> SeamsOf(const GPolyhedron& mesh);
std::vector<std::array<std::uint32_t, 2>> SeamsOf(const SeamTable& table);
// The same for operations that take away no vertex on them. None where every fifth edge or more is one, for then hardly
// anything could go.
std::vector<std::array<std::uint32_t, 2>> SeamsToKeep(const GPolyhedron& mesh);

// For new triangles that fill a hole of the mesh, and lie on nothing: they continue textures and extra data of its rim,
// and their vertices the values. (PatchData.cpp)
void ContinueIntoPatch(const MeshCore& mesh, const std::vector<Primitive::Triangle*>& triangles);

}  // namespace kyl::Data::Surface
