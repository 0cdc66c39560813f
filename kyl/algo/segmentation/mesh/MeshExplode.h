// The pieces of a mesh that hang together by their edges, each as a mesh of its own.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class MeshExplode {
public:
    struct Input {
        const Data::Surface::Mesh& Mesh;  // only read
    };
    struct Output {
        std::vector<Data::Surface::Mesh> Meshes;  // the largest first
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, Failure = 2 };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
