// Closes a hole of a mesh: as seen in its mean plane (FillHole2D.h), and when that fails in space (FillHole3D.h).
//
//     for (MeshHole& hole : MeshHole::AllOf(mesh)) FillHole::Compute({}, {&mesh, &hole});
//
// Around an island, which hangs on the mesh by one corner or none, a hole has two borders. Leave it to FillHoleVolumic:
// this would close each of them by itself, one over the other.
//
// The hole is empty afterwards, but for one of two edges, which are only linked. When both ways fail, nothing is left
// of the first; the triangles of the second stay, and the hole is what is still open.
//
// After stitching or healing, holes that touch in a point have one border, which passes that place twice, with a vertex
// each time. They are filled one by one, and the hole is then the longest that stays open. Where the surface closes
// around that point, one of the two vertices goes, and the mesh's last one takes its index. Where two borders touch
// each other in several points, the holes lie between them, and neither can be closed alone: merge their vertices
// first, by MergeDoubleVertices.
//
// With StopIfIntersection some holes with ragged borders stay open in part: the corner that fits best is cut off each
// time, and what is left may have no room for another triangle. The outline of a sheet stays open, too, if that is flat
// or nearly so: a patch would be its back. So does a solid that lacks its flat side, if it slopes there by less than 26
// degrees on average, as a lens. On other surfaces a patch may lie, so that parts that touch get one each where both
// have a hole; ComputeMeshDefects finds such pairs.
//
// Where a solid runs through its own opening, as a housing from which a shaft sticks out, no patch fits. Fill the hole
// without StopIfIntersection, and let HealMesh cut what crosses. That drops all that lies inside, so a sheet would lose
// surface.
//
// A tension bends the patch by the normals of the border's vertices. Compute them first: without, it bends too little
// or not at all. It stays flat where a part of a flat face is missing, up to a sharp edge; if these normals contradict
// each other; or if it would cut the mesh in more than a few places and StopIfIntersection is set. Mostly with even
// triangles all the same.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class TriangleSearch;
}

namespace kyl::Algo::Reconstruction {

class MeshHole;

class FillHole {
public:
    struct Input {
        // Of the sides of new triangles. They join the border's vertices, so a hole that is wider stays open.
        std::optional<double> MaxTriLength = {};
        // No triangle that cuts the mesh, or folds back onto the one beside it, and no second edge between two
        // vertices. The mesh may get a search octree.
        bool StopIfIntersection = false;
        // Other than 0: the patch becomes a smooth surface, as tight as that. At 1 it goes on where the mesh around it
        // ends, so the missing lid of a pipe becomes a dome. More bulges farther, till the patch stands upright; less
        // than 0 dents it, as far at most. But behind a ragged border, as scans have, a tension near 0 bulges it, too,
        // and it may take -1 to be level.
        double Tension = 0.0;
        General::Thermometer* ProgressBar = nullptr;
        // For callers that check the patch: admits triangles that fold back. Holes that touch stay one, and all
        // vertices keep their indices.
        bool MayFold = false;
    };
    struct InOut {  // both are required
        Data::Surface::Mesh* Mesh = nullptr;
        MeshHole* Hole = nullptr;
    };
    enum class ExitCode : std::uint32_t {  // of all ways
        Success = 0,
        InvalidMaxTriLength = 1,   // 0 or less
        InvalidHole = 2,           // of less than two edges, or of two that don't lie together
        IntersectionDetected = 3,  // what is left could only be closed by triangles that cut the mesh or fold back
        FillingFailed = 4,
        UnexpectedError = 5,
    };
    static ExitCode Compute(const Input& iParam, const InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
