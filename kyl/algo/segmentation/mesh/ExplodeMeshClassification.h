// Cuts a mesh into one piece for each class of its triangles: see MeshClassificationExtraData.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class ExplodeMeshClassification {
public:
    struct Input {
        const Data::Surface::Mesh& Mesh;              // only read
        General::Thermometer* ProgressBar = nullptr;  // isn't moved
    };
    struct ClassifiedMesh {
        std::uint8_t Class = 0;
        Data::Surface::Mesh Mesh;  // new, with textures and extra data
    };
    struct Output {
        std::vector<ClassifiedMesh> ClassifiedMeshes;  // by ascending class
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        MissingClassification = 2,  // on some triangle; the output is a copy of the whole mesh, as class 0
        Failure = 3,
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
