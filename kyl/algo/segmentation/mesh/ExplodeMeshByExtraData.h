// Cuts a mesh into one piece for each value of an extra data of its triangles.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class ExplodeMeshByExtraData {
public:
    struct Input {
        const Data::Surface::Mesh& Mesh;  // only read
        // The type id. A triangle without such a datum is in no piece; one with several is in the piece of each.
        int ExtraDataID = -1;
        std::function<std::uint64_t(const Data::ExtraData::MeshExtraDataBase&)> ExtraDataToKey;  // on this thread
        General::Thermometer* ProgressBar = nullptr;                                             // isn't moved
    };
    struct AssignedMesh {
        std::uint64_t Key = 0;
        Data::Surface::Mesh Mesh;  // new, with textures and extra data; it needn't hang together
    };
    struct Output {
        std::vector<AssignedMesh> AssignedMeshes;  // by ascending key; none is empty
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoKeyFunction = 2,
        NoExtraData = 3,  // on any triangle
        Failure = 4,      // also when a piece can't be copied
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
