// Chooses which sheets to keep where several meet in non-manifold edges: as much area as it can find, with at most two
// of the merged chunks at each such edge, and only one where just two are there. Area alone decides. Of two solids that
// overlap a little, the outer faces win; of one that barely sticks out of another, its inner face.
#pragma once

#include <cstdint>
#include <set>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

struct SmartMergeChunks {
    struct Input {
        // Required; only read. Its MergedChunkIds count, and MeshTriangleAnalysis gives those that are missing.
        const kyl::Mesh* Mesh = nullptr;
        bool DeleteDroppedChunks = true;
        Thermometer* TheThermometer = nullptr;  // may be null
        // Limits of the search: its descents in all, and those in a row that find nothing better (0: any number). With
        // none, the chunks are simply taken from the largest on; the result is never worse than that.
        std::uint32_t IterationCount = 1000;
        std::uint32_t MaxIterationsWithoutImprovement = 10;
    };
    struct Output {
        kyl::Mesh Mesh;                      // a labelled copy
        std::set<std::uint32_t> KeptChunks;  // MergedChunkIds
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        Error = 2,  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
