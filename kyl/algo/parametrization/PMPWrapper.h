// Converts meshes to the half-edge mesh and back. Beside positions and corners, these properties make the trip:
//
//     "v:tex"  pmp::TexCoord  the TriangleUVCoords: one for each vertex, that of its last triangle; else (0, 0)
//     "f:fid"  uint32         the newest of a triangle's TriangleLayeredIndices; else 0
//     "o:sId"  uint32         a number for the whole mesh
//
// Positions become floats, so move a mesh to the origin on the way there, and back again: the translation is added in
// both directions. A triangle without area in floats is dropped.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/algo/parametrization/SurfaceMesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::PMPWrapper {

// Adds to what the target holds. Triangles that it refuses are dropped; or, with a list, make further meshes, one for
// each piece, each followed by those of the triangles that it refuses in turn.
void Mesh2Pmp(const Mesh& mesh, pmp::SurfaceMesh& target, const GVector3& translation, bool withTriangleIds,
              std::optional<std::uint32_t> stateId, std::vector<pmp::SurfaceMesh>* rejected);

// The handle gets a new mesh. With "f:fid" each triangle has one layer of indices.
void Pmp2Mesh(const pmp::SurfaceMesh& source, Mesh& mesh, const GVector3& translation);

// There and back, about the centroid, with the refused triangles as pieces of their own. Textures, colours and extra
// data are taken over from the input.
void RoundTrip(const Mesh& input, Mesh& output, bool withTriangleIds);
// Appends each result, with the position of its source among the inputs.
void RoundTrip(const std::vector<Mesh>& inputs, std::vector<std::pair<Mesh, std::uint32_t>>& outputs);

}  // namespace kyl::Algo::PMPWrapper
