// The triangles of a mesh that face a direction: floors, ceilings, undercuts.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesAlongDirection {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Math::Algebra::GVector3& Direction;  // of any length
        double MaxAngle = 0.0;        // to the normal, in radians; a triangle without area stands at a right angle
        bool BothDirections = false;  // the opposite one counts too
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, ascending
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NullDirection = 2,
        NegativeAngle = 3,
        UnexpectedError = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
