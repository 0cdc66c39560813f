// Makes one vertex of those at the same place, such as are left when triangles of several meshes come together. Where
// the normals differ they stay apart, so that sharp edges stay sharp.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion {

class RemoveDuplicatedVertex {
public:
    struct Input {
        double LimitAngle = 0.0;  // between normals that still go together, in radians
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;  // on a mesh that shows values, vertices of different values stay apart too
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, BadLimitAngle = 2, WeldFailed = 3 };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Fusion
