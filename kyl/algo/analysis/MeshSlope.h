// The slope of a mesh at each vertex: radians between the z axis and the line of its normal, from 0 on level ground to
// π/2 on a wall.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct MeshSlope {
    struct Input {
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Its normals are updated. The slopes become its float values, in place of any colours, and their span its
        // gradient range. A vertex without a normal, or without a triangle that has an area, gets ColorValue::NoValue.
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoValidNormal = 2,    // all values are NoValue then; type and range stay
        UnexpectedError = 3,  // also when the user stops it; the values are as before
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
