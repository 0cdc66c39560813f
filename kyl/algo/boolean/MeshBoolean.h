// Union, intersection and difference of two solids, and the parts of one's surface inside and outside the other.
//
//     const auto [output, code] = MeshSubtract::Compute({.MeshA = part, .MeshB = drill});
//
// Both meshes must be closed, and must not cross themselves. Each may face inwards or outwards, but not its parts
// differently; triangles that are turned against their neighbours are turned back. The results face as MeshA does. They
// hold places and links only: no colours, normals, textures or extra data. The given meshes are only read.
//
// The surfaces must meet. Solids that are apart, or one within the other, give BooleanFailed, even for their union.
// Where they do meet, further shells of either mesh, such as cavities, are kept or dropped as the operation asks.
// To take a part out of a block that holds it whole, turn a clone of it inside out by Mesh::FlipTriangleRotation, and
// add that to the block by AddMesh.
//
// Faces may lie in common planes; where they face the same way, that part of A belongs to both MeshCutIn and
// MeshCutOut. Faces that coincide only nearly, as after rounding to floats, may leave thin sheets. Where no curve can
// be found between them, A counts as larger by up to 4e-7 of the solids' size, and details about as small go; the
// result has more triangles along the cut then, and in rare cases a few that cross by as little. Equal solids and an
// empty result always fail. Details below the absolute accuracy may be lost at the cut.
//
// A result of the first three operations is always closed. Where it touches itself along a line, four triangles may
// share an edge, and a further operation across that line may fail.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Boolean {

struct MeshBooleanInput {
    const Mesh& MeshA;
    const Mesh& MeshB;
    Thermometer* ProgressBar = nullptr;  // may be null
};

struct MeshBooleanOutput {
    // One for each piece that hangs together by edges, the largest first; the wall of a cavity is one of its own.
    std::vector<Mesh> Meshes;
};

enum class MeshBooleanExitCode : std::uint32_t {
    Success = 0,
    MeshAEmpty = 1,
    MeshBEmpty = 2,
    MeshANotClosed = 3,
    MeshBNotClosed = 4,
    BooleanFailed = 5,    // the surfaces don't meet, or their pieces don't fit together
    ExceptionCaught = 6,  // a requested stop gives this or BooleanFailed
};

using MeshBooleanResult = Container::Result<MeshBooleanOutput, MeshBooleanExitCode>;

struct MeshUnion {  // what is in A or in B
    static MeshBooleanResult Compute(const MeshBooleanInput& iParam);
};

struct MeshIntersect {  // what is in both
    static MeshBooleanResult Compute(const MeshBooleanInput& iParam);
};

struct MeshSubtract {  // what is in A but not in B
    static MeshBooleanResult Compute(const MeshBooleanInput& iParam);
};

struct MeshCutIn {  // the surface of A inside B, open at the cut
    static MeshBooleanResult Compute(const MeshBooleanInput& iParam);
};

struct MeshCutOut {  // the surface of A outside B, open at the cut
    static MeshBooleanResult Compute(const MeshBooleanInput& iParam);
};

}  // namespace kyl::Algo::Boolean
