// Removes the chunks of a mesh that repeat another one. Two chunks are doubles when their areas agree within 1 %, and
// the vertices of each lie on the other within the absolute accuracy, or a millionth of the mesh if that is less.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

struct SuppressDoubleChunk {
    struct Input {
        // Required; only read. Its ChunkIds count if every triangle has a record; else MeshTriangleAnalysis gives some.
        const kyl::Mesh* Mesh = nullptr;
        // Else the one with the smaller id stays. But both go that are a fold on a surface that goes on without them,
        // and both stay where two surfaces touch that go on all around.
        bool RemoveBothChunks = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        kyl::Mesh Mesh;  // a labelled copy, also when there was no double
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
