// One new mesh for each part: pieces that share a vertex, touch or cross stay together, see MeshTriangleAnalysis.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

struct ExplodeMeshByParts {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;        // required; its triangles get their part ids, though it is constant
        double Tolerance = 0.0;                 // for the analysis
        Thermometer* TheThermometer = nullptr;  // may be null
    };
    struct Output {
        std::vector<Mesh> Meshes;  // by part id, with textures and extra data
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
