// A lighter copy of a mesh, quickly: edges are collapsed on all cores, those first that change the shape least.
//
//     const auto [light, exitCode] = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = 100'000});
//
// The topology stays, and the vertices move to where they fit best. Where triangles would come to cross or lie on each
// other, as in thin walls, the mesh stays finer. More triangles are left then than were asked for, since the rest
// becomes no coarser for it. A model that is stored twice in the same place gets two copies that are alike; but one
// that is there three times, or single pieces that are there twice, may hardly get coarser: HealMesh takes the others
// away. The work ends at the first target that is met, or when none of the edges that are next can go: then a count
// isn't reached, as the result tells. Corners go late, but where a body is asked to have hardly more triangles than its
// shape needs, some do.
// Textures, colours and extra data are taken over from the surface under the new triangles. Seams of a texture keep
// their course as borders do. More vertices are left where the colours or values of vertices change unevenly, but not
// where they only scatter in a fine mesh: there a vertex gets the mean of the colours that it stands for, except in the
// second copy of a model that is stored twice. From more than some ten times as many triangles, painted patterns stay
// sharper in two calls, the first with about five times the target, but more noise stays, too. Vertices that no
// triangle uses stay, and count. For a bound on the distance, take ReduceDeviation.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Deformation {

class ReduceMesh {
public:
    struct Input {
        const Data::Surface::Mesh& Mesh;
        std::optional<std::uint64_t> TargetVertexCount = {};
        std::optional<std::uint64_t> TargetTriangleCount = {};
        // A length that limits the cost of a collapse, but not the distance between the meshes: the mean square
        // distance of a new vertex from the planes that it stands for, times their area, stays below (2 MaxError)^4.
        std::optional<double> MaxError = {};
        bool LockBorderVertices = false;  // they stay exactly; else borders are reduced too, and keep their shape
        bool Sequential = false;          // asks for the same bits in every run, which all runs give at present
        Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCode : std::uint32_t {  // with all but the first, the mesh is empty
        Success = 0,
        EmptyMesh = 1,
        NothingToReduce = 2,  // a target is met already; with only a MaxError, no edge may go
        NoTarget = 3,
        Failed = 4,  // also for a MaxError below 0, or one that isn't a number
    };

    // Throws E_Escape when a stop is requested.
    static Container::Result<Data::Surface::Mesh, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Deformation
