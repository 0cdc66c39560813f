// The triangles of each texture of a mesh, as a mesh of their own.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class ExplodeMeshByTexture {
public:
    struct Input {
        const Data::Surface::Mesh& Mesh;              // only read
        General::Thermometer* ProgressBar = nullptr;  // isn't moved
        bool AddLegacyTriangleID = false;             // triangles know their index in the mesh: see GetLegacyID
    };
    struct Output {
        // First the triangles without texture, then those of each one, which becomes static. None is empty.
        std::vector<Data::Surface::Mesh> Meshes;
    };
    enum class ExitCode : std::uint32_t { Success = 0, NoTexture = 1, Failure = 2, EmptyMesh = 3 };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
