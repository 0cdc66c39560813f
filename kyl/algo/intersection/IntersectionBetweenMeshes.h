// The curves along which the surfaces of two meshes cross.
//
//     const auto [curves, code] = IntersectionBetweenMeshes::Compute({.MeshA = part, .MeshB = tool});
//
// Closed meshes in general position give closed polylines. Each stretch is listed once, also where it runs along edges
// of the meshes; single points of contact aren't listed. Triangles without area take no part. A surface that comes from
// outside and goes on in the plane of the other one counts as crossing it there. Which curves there are between flush
// faces depends on their triangles, unless IncludeTangentContacts is set.
//
// Edges and faces coincide when they do so but for the rounding of doubles. Those that noise has parted, even below the
// absolute accuracy, may cross each other anywhere, and the curves there may have loose ends.
//
// Both meshes get their search octree, and their triangles are marked: no other thread may use them meanwhile.
#pragma once

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Intersection {

struct IntersectionBetweenMeshes {
    struct Input {
        const Mesh& MeshA;
        const Mesh& MeshB;
        // Also the lines where the surfaces touch without crossing, and the outlines of areas where they lie on each
        // other.
        bool IncludeTangentContacts = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        std::vector<Multiline> Multilines;  // in no particular direction; none when the meshes don't meet
    };
    enum class ExitCode {
        Success = 0,
        EmptyMesh = 1,
        ExceptionCaught = 2,  // also a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Intersection
