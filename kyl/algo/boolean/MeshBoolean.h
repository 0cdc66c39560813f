// Union, intersection and difference of two solids, and the parts of one's surface inside and outside the other.
//
//     const auto [output, code] = MeshSubtract::Compute({.MeshA = part, .MeshB = drill});
//
// Both meshes must be closed. Each may face inwards or outwards, but not its parts differently; triangles that are
// turned against their neighbours are turned back. The results face as MeshA does. Their surface keeps the textures,
// colours and extra data that it had in its mesh; where these show different kinds of values, those of the one that
// comes first in the result count. The given meshes are only read.
//
// The surfaces must meet, if only in a point and but for the noise below. Solids that are apart, or one within the
// other, give BooleanFailed, even for their union, and so does an empty result. Where they do meet, further shells of
// either mesh, such as cavities, are kept or dropped as the operation asks.
//
// Parts of one mesh that overlap, touch or lie within each other count as one solid, without the walls between them,
// and so does a part that runs through itself. Only MeshCutIn and MeshCutOut cut each part of MeshA by itself, and keep
// these walls. To take a part out of a block that holds it whole, turn a clone of it inside out by
// Mesh::FlipTriangleRotation, and add that to the block by AddMesh.
//
// Faces may lie in common planes; where they face the same way, that part of A belongs to both MeshCutIn and
// MeshCutOut. Faces that nearly coincide, as after rounding to floats, count as one if they part by no more than 2e-7
// of the solids' size; and where a file keeps a solid as floats far from the origin, by up to two steps of these,
// unless that were more than a ten-thousandth of the size. Along the cut, details as small go. Faces farther apart
// leave thin sheets.
//
// A result of the first three operations is always closed. It may cross itself by less than HasSelfIntersection finds.
// Solids that touch in an edge or a point alone come out as one mesh each.
//
// Triangles that the other surface cuts take most of the time. In a disc of thousands of slivers these are nearly all:
// with 6,000 it takes about a second, ten times as long as with a fine mesh of as many triangles.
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
    // The surfaces don't meet, nothing is left, or one that is flat should be cut; rarely also where the result would
    // cross itself.
    BooleanFailed = 5,
    ExceptionCaught = 6,  // also after a requested stop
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
