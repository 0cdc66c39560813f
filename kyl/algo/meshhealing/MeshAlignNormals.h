// Orients the triangles of a mesh alike. The first triangle of each chunk stays as it is, and so does the first of each
// sheet that has none of those; from there the orientation spreads across the edges that exactly two triangles share.
// Nothing here knows inside from outside. A one-sided surface keeps a seam: the one it has, unless another is shorter.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct MeshAlignNormals {
    struct Input {
        bool UseMergedChunkId = false;          // which chunks are meant, see MeshTriangleAnalysis
        Thermometer* TheThermometer = nullptr;  // may be null
    };
    struct InOut {
        // Required. It also gets new chunk ids, links and normals, and loses its part ids and search octree.
        kyl::Mesh* Mesh = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop, which leaves all triangles as they were turned
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
