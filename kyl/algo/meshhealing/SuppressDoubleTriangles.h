// Leaves out the triangles that have the same three vertices as an earlier one.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

struct SuppressDoubleTriangles {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;   // required; only read
        bool ConsiderOrientation = false;  // triangles that face opposite ways are no doubles
        bool ReturnRemovedTriangles = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        // A new one: all vertices in their order, and the triangles sorted by theirs, with textures, colours and the
        // like.
        kyl::Mesh Mesh;
        std::vector<std::uint32_t> RemovedTriangles;  // their indices in the input, ascending; only on request
    };
    enum class ExitCode : std::uint32_t {
        EmptyMesh = 0,
        Success = 1,
        NoDoubleTriangleFound = 2,  // the output has its mesh all the same
        Error = 3,                  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
