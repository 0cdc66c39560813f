// Makes one vertex of those that lie close together, and leaves out the triangles that lose a corner by it. Textures,
// colours, values and extra data are kept.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshRepair::Details {

struct MergeDoubleVertices {
    struct Input {
        const Data::Surface::Mesh* Mesh = nullptr;
        double Tolerance = 0.0;  // SQUARED distances below it are close
        // By vertex, if any: two with the same number never become one, unless it is Any.
        const std::vector<std::uint32_t>* Sheets = nullptr;
        static constexpr std::uint32_t Any = ~0u;
        static constexpr std::uint32_t Alone = Any - 1;  // it joins no other vertex
    };
    struct Output {
        Data::Surface::Mesh Mesh;  // the input itself when nothing was close; else a new one
        double FoldedArea = 0.0;   // of triangles that were turned over
    };
    enum class ExitCode { EmptyMesh = 0, Success = 1, UnexpectedError = 2 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshRepair::Details
