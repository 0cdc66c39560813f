// A new mesh of some triangles of another. They keep their order if the indices ascend.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshToolbox {

class GetSubMesh {
public:
    struct Input {
        const Data::Surface::Mesh& OriginalMesh;
        const std::vector<unsigned>& TrianglesToUse;  // indices, at most as many as there are triangles
        bool KeepTextures = true;  // and all other extra data of triangles. That of vertices, and values, always stay
    };
    struct Output {
        Data::Surface::Mesh ExtractedMesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        TooManyTriangles = 1,
        EmptyMesh = 2,
        NoTriangleToUse = 3,
        CopyFailed = 4,  // also for an index beyond the triangles
        ExceptionCaught = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshToolbox
