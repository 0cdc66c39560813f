// The vertex of a mesh that lies highest along a direction; of equally high ones, the first. Vertices without
// triangles, as deleted parts leave them, don't count.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractMeshHighestVertex {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Math::Algebra::GVector3& Direction;  // upwards, of any length
    };
    struct Output {
        std::uint32_t VertexIndex = 0xFFFFFFFF;  // so it stays after a failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidDirection = 2,
        VertexNotFound = 3,  // all heights are NaN or at most -1e100; also after an exception
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
