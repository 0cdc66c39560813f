// The face of a mesh that a triangle belongs to: all that can be reached from it across edges, through triangles whose
// normals stay within an angle of its own.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesByAngle {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        std::uint32_t SeedIndex = 0;
        double MaxAngle = 0.0;  // in radians; a triangle without area stands at a right angle to all others
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index: the seed, then the others as met, depth first
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NegativeAngle = 2,  // or not a number
        InvalidSeedIndex = 3,
        UnexpectedError = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
