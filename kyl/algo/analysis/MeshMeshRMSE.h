// One number for how far a mesh lies from a reference: the root mean square of the distances from its vertices to the
// reference's surface. It looks one way only, and each vertex counts once, whatever the area around it.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Analysis {

struct MeshMeshRMSE {
    struct Input {
        const Mesh& MeasureMesh;    // vertices without a triangle count too; those that aren't finite don't
        const Mesh& ReferenceMesh;  // gets a search octree, if it has none
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        double RMSE = 0.0;
    };
    enum class ExitCode : std::int32_t {
        Success = 0,
        EmptyMesh = 1,
        InternalError = 2,  // also when no vertex could be measured, and when the user stops it
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
