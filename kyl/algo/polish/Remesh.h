// A new mesh of even triangles over the surface of another: small where it bends, and large where it is flat.
//
// It is the adaptive Deformation::Remesh of the whole mesh, borders included; creases and corners are rounded off a
// little, and where that would take more than twice the error, most of them stay as they are. The sizes are aims: edges
// come out between about 4/5 and 4/3 of them. Textures, colours and extra data follow.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Polish {

struct Remesh {
    struct Input {
        const Mesh& MeshToBeRemeshed;
        double MinumumEdgeSize = 0.0;  // above 0
        double MaximumEdgeSize = 0.0;  // above the minimum
        double TargetError = 0.0;      // between the triangles and the curved surface; above 0
        std::uint32_t Iterations = 10;
        bool IsProjectionNeeded = true;  // the vertices lie on the input
    };
    struct Output {
        Mesh RemeshedMesh;  // empty after a failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,  // the parameters are checked first
        InvalidMinimumEdgeSize = 2,
        InvalidMaximumEdgeSize = 3,
        MinimumNotBelowMaximum = 4,
        InvalidTargetError = 5,
        UnexpectedError = 6,  // also for a negative number of iterations that became unsigned
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Polish
